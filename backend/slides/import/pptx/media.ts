import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { ASSET_PREFIX } from "#protocol/docs/nodes.ts";
import type { Parts } from "./parts.ts";

/** A file that was in the presentation, beside its pages until it is stored. */
export interface KeptFile {
  /** The file's name in the folder, and behind `ASSET_PREFIX` in the pages. */
  id: string;
  /** The file's name as people would call it. */
  name: string;
  content_type: string;
}

export interface Medium {
  src: string;
  kind: "image" | "video" | "audio";
  /** "png" */
  ending: string;
}

/** Pictures, films and sounds, each once however many pages show it. */
export class Media {
  readonly files: KeptFile[] = [];
  private readonly parts: Parts;
  private readonly folder: string;
  private readonly known = new Map<string, Promise<Medium | undefined>>();

  constructor(parts: Parts, folder: string) {
    this.parts = parts;
    this.folder = folder;
  }

  /**
   * Keeps a film, sound or picture; undefined for what isn't there and for kinds that no browser shows: the bytes say
   * what it is, not the name.
   */
  keep(path: string): Promise<Medium | undefined> {
    const known = this.known.get(path) ?? this.take(path);
    this.known.set(path, known);
    return known;
  }

  private async take(path: string): Promise<Medium | undefined> {
    const stored = await this.parts.bytes(path);
    const bytes = stored && ((await asPng(stored)) ?? stored);
    const content_type = bytes && mediaTypeOfBytes(bytes);
    if (!content_type) return undefined;
    const [kind, subtype = ""] = content_type.split("/") as [Medium["kind"], string];
    const ending = ENDINGS[content_type] ?? subtype;
    const id = `file-${this.files.length}`;
    this.files.push({ id, name: `${/([^/]*?)(?:\.\w*)?$/.exec(path)![1]}.${ending}`, content_type });
    await writeFile(join(this.folder, id), bytes);
    return { src: ASSET_PREFIX + id, kind, ending };
  }
}

/** Draws a picture of a kind that programs for paper like, and no browser shows. */
async function asPng(bytes: Uint8Array): Promise<Uint8Array | undefined> {
  if (!/^(?:II\*\0|MM\0\*)/.test(Buffer.from(bytes.subarray(0, 4)).toString("latin1"))) return undefined;
  const { default: sharp } = await import("sharp");
  return sharp(bytes)
    .png()
    .toBuffer()
    .catch(() => undefined);
}

const ENDINGS: Readonly<Record<string, string>> = {
  "image/jpeg": "jpg",
  "image/svg+xml": "svg",
  "audio/mpeg": "mp3",
  "audio/mp4": "m4a",
};

/** The type of a file that browsers show or play, by its bytes. */
function mediaTypeOfBytes(bytes: Uint8Array): string | undefined {
  const start = Buffer.from(bytes.buffer, bytes.byteOffset, Math.min(bytes.length, 1024)).toString("latin1");
  const known = SIGNATURES.find(([signature]) => signature.test(start));
  return known?.[1];
}

const SIGNATURES: readonly [RegExp, string][] = [
  [/^\x89PNG\r\n/, "image/png"],
  [/^\xff\xd8\xff/, "image/jpeg"],
  [/^GIF8/, "image/gif"],
  [/^RIFF.{4}WEBP/s, "image/webp"],
  [/^BM.{4}\0{4}/s, "image/bmp"],
  [/^.{4}ftypavi[fs]/s, "image/avif"],
  [
    /^(?:\xef\xbb\xbf)?\s*(?:<\?xml[^>]*>\s*)?(?:<!--.*?-->\s*|<!DOCTYPE svg[^>]*>\s*)*<svg[\s>]/s,
    "image/svg+xml",
  ],
  [/^.{4}ftypM4A/s, "audio/mp4"],
  [/^.{4}ftyp/s, "video/mp4"],
  [/^.E\xdf\xa3/s, "video/webm"],
  [/^RIFF.{4}WAVE/s, "audio/wav"],
  [/^OggS/, "audio/ogg"],
  [/^fLaC/, "audio/flac"],
  [/^(?:ID3|\xff[\xe2-\xff])/, "audio/mpeg"],
];

import type { EmbeddedFont } from "#protocol/api/slide.ts";
import type { Part, Parts } from "./parts.ts";
import { child, children, textOf } from "./xml.ts";

export interface ReadFont extends Pick<EmbeddedFont, "name" | "style" | "format"> {
  bytes: Uint8Array;
}

const STYLES = { regular: "regular", bold: "bold", italic: "italic", boldItalic: "bolditalic" } as const;

/** The fonts that a presentation brings along. Those that only office programs can unpack go back into files as they came. */
export async function readFonts(presentation: Part, parts: Parts): Promise<ReadFont[]> {
  const fonts: ReadFont[] = [];
  for (const font of children(child(presentation.xml, "embeddedFontLst"), "embeddedFont")) {
    const name = textOf(child(font, "font"), "typeface")?.trim();
    for (const [kind, style] of Object.entries(STYLES)) {
      const id = textOf(child(font, kind), "r:id");
      const path = id && presentation.relationships.get(id)?.target;
      const stored = path ? await parts.bytes(path) : null;
      if (!name || !stored) continue;
      const bytes = openFont(stored, path!);
      const format = bytes ? (isCompact(bytes) ? "opentype" : "truetype") : "eot";
      fonts.push({ name, style, format, bytes: bytes ?? stored });
    }
  }
  return fonts;
}

const isCompact = (bytes: Uint8Array) => startOf(bytes) === "OTTO";
const startOf = (bytes: Uint8Array) => Buffer.from(bytes.subarray(0, 4)).toString("latin1");
const isFont = (bytes: Uint8Array) => ["\0\x01\0\0", "OTTO", "true"].includes(startOf(bytes));

const MAGIC = 0x504c;
const COMPRESSED = 0x4;
const MASKED = 0x10000000;
const MASK = 0x50;

/**
 * Opens an embedded font so that browsers can read it; undefined for one that is compressed in a way that they don't
 * know.
 */
export function openFont(stored: Uint8Array, path: string): Uint8Array | undefined {
  if (isFont(stored)) return stored;
  const view = new DataView(stored.buffer, stored.byteOffset, stored.byteLength);
  if (stored.length > 36 && view.getUint16(34, true) === MAGIC) {
    const [size, flags] = [view.getUint32(4, true), view.getUint32(12, true)];
    if (flags & COMPRESSED || size > stored.length) return undefined;
    const font = stored.slice(stored.length - size);
    const opened = flags & MASKED ? font.map((byte) => byte ^ MASK) : font;
    return isFont(opened) ? opened : undefined;
  }
  return unmasked(stored, path);
}

/** Some programs hide the beginning behind the number that the file is named by. */
function unmasked(stored: Uint8Array, path: string): Uint8Array | undefined {
  const digits = /\{?([\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12})\}?[^/]*$/i
    .exec(path)?.[1]
    ?.replaceAll("-", "");
  if (!digits) return undefined;
  const written = Buffer.from(digits, "hex");
  // as the number is written from its end, or as computers keep it
  const kept = Buffer.from([
    ...written.subarray(0, 4).toReversed(),
    ...written.subarray(4, 6).toReversed(),
    ...written.subarray(6, 8).toReversed(),
    ...written.subarray(8),
  ]);
  for (const key of [Buffer.from(written.toReversed()), kept]) {
    const font = stored.map((byte, at) => (at < 32 ? byte ^ key[at % 16]! : byte));
    if (isFont(font)) return font;
  }
  return undefined;
}

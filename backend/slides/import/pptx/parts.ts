import { posix } from "node:path";
import type { Archive } from "#machine/archive.ts";
import { children, parseXml, textOf, type XmlNode } from "./xml.ts";

interface Relationship {
  /** The last word of the relationship's type: "image", "slideLayout". */
  type: string;
  /** A part of the file, or an address outside. */
  target: string;
  isExternal: boolean;
}

/** One of the files within an office file, with what it refers to. */
export interface Part {
  path: string;
  xml: XmlNode;
  relationships: ReadonlyMap<string, Relationship>;
}

/** The parts of an office file. Those that many pages share are read once. */
export class Parts {
  readonly names: readonly string[];
  /** The parts that were read without their end. */
  readonly cutOff = new Set<string>();
  private readonly archive: Archive;
  private readonly kept = new Map<string, Promise<Part | undefined>>();

  constructor(archive: Archive) {
    this.archive = archive;
    this.names = archive.names;
  }

  /** Reads a part; undefined when there is none, or when it can't be read. */
  async read(path: string): Promise<Part | undefined> {
    const bytes = await this.archive.read(path);
    if (!bytes) return undefined;
    const folder = posix.dirname(path);
    const about = await this.archive.read(posix.join(folder, "_rels", `${posix.basename(path)}.rels`));
    try {
      const xml = parseXml(decode(bytes), () => this.cutOff.add(path));
      return {
        path,
        xml,
        relationships: about ? relationshipsIn(parseXml(decode(about)), folder) : new Map(),
      };
    } catch {
      return undefined;
    }
  }

  readShared(path: string): Promise<Part | undefined> {
    const known = this.kept.get(path) ?? this.read(path);
    this.kept.set(path, known);
    return known;
  }

  bytes = (path: string): Promise<Uint8Array | null> => this.archive.read(path);
}

/** The path of the one other part of this kind to which a part refers. */
export const targetOf = (part: Part | undefined, type: string): string | undefined =>
  part && [...part.relationships.values()].find((each) => each.type === type && !each.isExternal)?.target;

function relationshipsIn(xml: XmlNode, folder: string): Map<string, Relationship> {
  return new Map(
    children(xml, "Relationship").map((each) => {
      const target = textOf(each, "Target") ?? "";
      const isExternal = textOf(each, "TargetMode") === "External";
      const type = /[^/]*$/.exec(textOf(each, "Type") ?? "")![0];
      return [
        textOf(each, "Id") ?? "",
        { type, target: isExternal ? target : placeOf(target, folder), isExternal },
      ];
    }),
  );
}

/** The name of an entry of the archive; it never becomes a path of this computer. */
const placeOf = (target: string, folder: string): string =>
  target.startsWith("/") ? target.slice(1) : posix.join(folder, target);

function decode(bytes: Uint8Array): string {
  const isUtf16 = (bytes[0] === 0xff && bytes[1] === 0xfe) || (bytes[0] === 0xfe && bytes[1] === 0xff);
  const encoding = !isUtf16 ? "utf-8" : bytes[0] === 0xff ? "utf-16le" : "utf-16be";
  return new TextDecoder(encoding).decode(bytes);
}

/*
 * Opens, changes and packs the zip of parts that an office file is. Parts lie as bytes by name in
 * one map; XML is parsed on reading and becomes bytes again on writing, so a change to a tree
 * counts only once it is written back. The functions after the class change such trees in place,
 * and their callers have to write them.
 */
import { type ZippableFile, strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { PPTX_TYPE } from "#protocol/mediaTypes.ts";
import { holdWithinLimits } from "./limits.ts";
import { parseXml, writeXml, xml, type XmlElement } from "./xml.ts";

export const OFFICE = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const RELATIONSHIPS = "http://schemas.openxmlformats.org/package/2006/relationships";
/** Files that are packed already, by their endings. */
const PACKED = /\.(?:png|jpe?g|gif|mp4|m4[av]|mov|webm|mp3|ogg|xlsx)$/i;

/** A file of parts, as office programs keep theirs. */
export class OfficePackage {
  readonly files: Map<string, Uint8Array>;
  constructor(files: Iterable<[string, Uint8Array]> = []) {
    // Copies the entries into a map of its own, but the byte arrays in it stay those that were
    // given.
    this.files = new Map(files);
  }

  static async open(file: Blob): Promise<OfficePackage> {
    return new OfficePackage(Object.entries(unzipSync(new Uint8Array(await file.arrayBuffer()))));
  }

  /**
   * Gives undefined for a part that the package doesn't have.
   */
  read(part: string): XmlElement | undefined {
    const bytes = this.files.get(part);
    return bytes && parseXml(strFromU8(bytes));
  }

  /**
   * Changes the tree it is given: numbers beyond the format's limits are clamped and rounded in it
   * first. An older part of the same name is replaced.
   */
  write(part: string, root: XmlElement): void {
    holdWithinLimits(root);
    this.files.set(part, strToU8(writeXml(root)));
  }

  pack(level: 0 | 6): Blob {
    // Packing media again takes time and saves next to nothing, so they are stored as they are,
    // whatever level is asked for.
    const entries = [...this.files].map(([name, bytes]): [string, ZippableFile] => [
      name,
      [bytes, { level: PACKED.test(name) ? 0 : level }],
    ]);
    return new Blob([zipSync(Object.fromEntries(entries))], { type: PPTX_TYPE });
  }
}

// ---- What a part refers to

/** The file that says to what a part refers: "ppt/slides/_rels/slide1.xml.rels". */
export const relationshipsOf = (part: string): string => part.replace(/([^/]+)$/, "_rels/$1.rels");

export const emptyRelationships = (): XmlElement => xml("Relationships", { xmlns: RELATIONSHIPS });

export function addRelationship(
  relationships: XmlElement,
  type: string,
  target: string,
  isExternal = false,
): string {
  // Has to be taken before the new entry joins the list. A type with a slash in it is used whole
  // below; a short one such as "image" gets the OFFICE prefix.
  const id = `rId${nextRelationshipId(relationships)}`;
  const mode = isExternal && "External";
  relationships.children.push(
    xml("Relationship", {
      Id: id,
      Type: type.includes("/") ? type : `${OFFICE}/${type}`,
      Target: target,
      TargetMode: mode,
    }),
  );
  return id;
}

function nextRelationshipId(relationships: XmlElement): number {
  // Counts on from the highest number and fills no gaps: rId1 and rId3 lead to rId4. Ids of
  // another form count as 0, and an empty list leads to rId1.
  const numbers = relationships.children.map((each) =>
    typeof each === "object" ? Number(/^rId(\d+)$/i.exec(each.attributes["Id"] ?? "")?.[1] ?? 0) : 0,
  );
  return Math.max(0, ...numbers) + 1;
}

/** Says what parts with this ending are. Answers whether nobody had. */
export function ensureContentTypeDefault(types: XmlElement, extension: string, contentType: string): boolean {
  const elements = types.children.filter((each) => typeof each === "object");
  // "PNG" and "png" are the same ending here. An entry that exists stays, even if it names another
  // content type.
  const isSaid = elements.some(
    ({ name, attributes }) =>
      name === "Default" && attributes["Extension"]?.toLowerCase() === extension.toLowerCase(),
  );
  if (isSaid) return false;
  const at = elements.findIndex(({ name }) => name === "Override");
  const said = xml("Default", { Extension: extension, ContentType: contentType });
  types.children.splice(at < 0 ? types.children.length : at, 0, said);
  return true;
}

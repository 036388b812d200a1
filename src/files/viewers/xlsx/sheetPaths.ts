/*
 * Joins two XML texts of the archive: the relationships lead from ids to files, and the workbook
 * leads from sheet names to ids. A sheet without a name or a known target is left out.
 */
import { unescapeXml } from "#protocol/unescapeXml.ts";

/** The files of the archive in which the sheets lie, by the sheets' names. */
export function mapSheetPathsByName(workbook: string, relationships: string): Map<string, string> {
  const targets = new Map(
    [...relationships.matchAll(/<(?:\w+:)?Relationship(?=\s)([^>]*)>/g)].map(([, attributes = ""]) => {
      // `worksheets/s0.xml` becomes `xl/worksheets/s0.xml`; a target beginning with a slash counts
      // from the archive's root and only loses the slash.
      const target = attribute(attributes, "Target") ?? "";
      return [attribute(attributes, "Id"), target.startsWith("/") ? target.slice(1) : `xl/${target}`];
    }),
  );
  // The lookahead for a space keeps the enclosing `<sheets>` from matching.
  const sheets = [...workbook.matchAll(/<(?:\w+:)?sheet(?=\s)([^>]*)>/g)].flatMap(([, attributes = ""]) => {
    const [name, id] = [attribute(attributes, "name"), attribute(attributes, "r:id")];
    const path = id && targets.get(id);
    return name && path ? [[unescapeXml(name), path] as const] : [];
  });
  return new Map(sheets);
}

const attribute = (attributes: string, name: string) =>
  new RegExp(`(?:^|\\s)${name}="([^"]*)"`).exec(attributes)?.[1];

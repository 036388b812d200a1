import { isSame } from "./same.ts";

type Fields = Readonly<Record<string, unknown>>;

/** What was made of a field of an element, or says more of it: nothing of that holds for another value. */
const MADE_OF: Fields & Readonly<Record<string, readonly string[]>> = {
  latex: ["svg", "path", "viewBox", "rasterSrc"],
  src: ["clip", "altText", "offlinePendingUpload", "poster", "ext"],
  pathFormula: ["keypoints", "pptxShapeType"],
  path: ["pathFormula", "keypoints", "pptxShapeType"],
  data: ["allData"],
  color: ["colorThemeKey", "themeKey", "rasterSrc"],
  defaultColor: ["defaultColorThemeKey"],
  bgColor: ["bgColorThemeKey"],
  fill: ["fillThemeKey", "fillThemeTransforms"],
  themeColors: ["themeColorKeys"],
};

/** Fields that are drawn in the place of others. */
const OVER: typeof MADE_OF = { fill: ["gradient", "pattern"], gradient: ["pattern"] };

/** The names of fields that go with these changes, unless the changes say them as well. */
export function fieldsLeftBy(changes: Fields, thing: Fields): string[] {
  const left = Object.keys(changes).flatMap((name) => [
    ...(OVER[name] ?? []),
    ...(isSame(changes[name], thing[name]) ? [] : [...(MADE_OF[name] ?? []), ...measuresOf(name)]),
  ]);
  return left.filter((name) => name in thing && !(name in changes));

  /** The measures of a table that has more or fewer rows or columns now. */
  function measuresOf(name: string): string[] {
    const [before, after] = [thing[name], changes[name]].map((value) => (Array.isArray(value) ? value : []));
    if (name !== "data" || before!.length === 0) return [];
    const columns = ([row]: readonly unknown[]) => (Array.isArray(row) ? row.length : 0);
    return [
      ...(columns(before!) === columns(after!) ? [] : ["colWidths"]),
      ...(before!.length === after!.length ? [] : ["rowHeights"]),
    ];
  }
}

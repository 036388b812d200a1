import { normalizeRoundRectRadii, presetShapeFormulas } from "./formulas.ts";

/**
 * The names of our shapes for those of an office file that have another one, or become the nearest one that is there.
 */
const FORMULA_OF: Readonly<Record<string, string>> = {
  round1Rect: "roundRect",
  round2SameRect: "roundRect",
  round2DiagRect: "roundRect",
  snipRoundRect: "cutRect",
  snip2DiagRect: "cutRect",
  rightTriangle: "rtTriangle",
  star6Point: "star6",
  plus: "cross",
};
/** Shapes whose names are our own. */
const OWN = ["roundRectSingle", "cutRect"];

const OOXML_OF: Readonly<Record<string, string>> = {
  roundRectSingle: "round1Rect",
  cutRect: "snip2DiagRect",
  cross: "plus",
};

/** Which corners of a rectangle are round. */
const CORNERS: Readonly<Record<string, readonly number[]>> = {
  roundrect: [0.1, 0.1, 0.1, 0.1],
  round1rect: [0.2, 0, 0, 0],
  round2samerect: [0.1, 0, 0, 0.1],
  round2diagrect: [0.1, 0, 0.1, 0],
};

/**
 * Our shape for one of an office file; nothing for shapes that have no formula: they keep the path that they came with.
 */
export function presetFromOoxmlShape(
  name: string | undefined,
): { pathFormula: string; keypoints?: number[] } | undefined {
  const trimmed = name?.trim();
  if (!trimmed) return undefined;
  const camel = camelCase(trimmed);
  const pathFormula = formulaOf(camel) ?? formulaOf(trimmed);
  if (!pathFormula) return undefined;
  if (pathFormula === "roundRect") {
    const corners = CORNERS[camel.toLowerCase()] ?? CORNERS[trimmed.toLowerCase()];
    return { pathFormula, keypoints: normalizeRoundRectRadii(corners) };
  }
  const { defaultValue } = presetShapeFormulas[pathFormula]!;
  return { pathFormula, ...(defaultValue.length > 0 && { keypoints: [...defaultValue] }) };
}

/** What people and agents call shapes that have another name here. */
const OTHER_NAMES: ReadonlyMap<string, string> = new Map(
  Object.entries({
    rectangle: "rect",
    roundedrectangle: "roundRect",
    circle: "ellipse",
    oval: "ellipse",
    arrow: "rightArrow",
    star: "star5",
    lightning: "lightningBolt",
    callout: "callout1",
    roundcallout: "callout2",
  }),
);

/** The formula that somebody means by a name that none has. */
export const formulaNamedLike = (name: string): string | undefined =>
  OTHER_NAMES.get(name.toLowerCase()) ?? presetFromOoxmlShape(name)?.pathFormula;

function formulaOf(name: string): string | undefined {
  if (Object.hasOwn(FORMULA_OF, name)) return FORMULA_OF[name];
  return Object.hasOwn(presetShapeFormulas, name) && !OWN.includes(name) ? name : undefined;
}

function camelCase(name: string): string {
  const joined = name.includes("_")
    ? name.toLowerCase().replace(/_([a-z\d])/g, (_, letter: string) => letter.toUpperCase())
    : name;
  return joined.charAt(0).toLowerCase() + joined.slice(1);
}

/** The shape's name in office files; nothing for one that only its path describes. */
export function ooxmlShapeFromPreset(pathFormula: string | undefined): string | undefined {
  if (!pathFormula || !Object.hasOwn(presetShapeFormulas, pathFormula)) return undefined;
  return OOXML_OF[pathFormula] ?? pathFormula;
}

import { descendantsOf, firstIn, type XmlElement } from "../xml.ts";
import type { ShapeBox, ShapePatch } from "./patches.ts";

const SHAPES = ["p:sp", "p:pic", "p:graphicFrame", "p:cxnSp"];
/** How much places may differ, in the file's measure: half a pixel, which rounding may cost. */
const TOLERANCE = 5_000;

export const nameOf = (shape: XmlElement): XmlElement | undefined => firstIn(shape, "p:cNvPr");

/** Where a shape lies; nothing for one that doesn't say it. */
export function readShapeBox(shape: XmlElement): ShapeBox | undefined {
  const transform = firstIn(shape, "a:xfrm") ?? firstIn(shape, "p:xfrm");
  const [offset, extent] = [firstIn(transform, "a:off"), firstIn(transform, "a:ext")];
  if (!offset || !extent) return undefined;
  const read = (element: XmlElement, name: string) => parseInt(element.attributes[name] ?? "0", 10) || 0;
  return { x: read(offset, "x"), y: read(offset, "y"), w: read(extent, "cx"), h: read(extent, "cy") };
}

const isSameBox = (one: ShapeBox, other: ShapeBox): boolean =>
  (["x", "y", "w", "h"] as const).every((key) => Math.abs(one[key] - other[key]) < TOLERANCE);

/** A page is asked many times, and nothing in it gets another name on the way. */
const known = new WeakMap<XmlElement, Map<string, XmlElement>>();

function byName(slide: XmlElement): Map<string, XmlElement> {
  const before = known.get(slide);
  if (before) return before;
  const shapes = [...descendantsOf(slide, ...SHAPES)];
  const named = new Map(shapes.map((shape) => [nameOf(shape)?.attributes["name"] ?? "", shape]));
  known.set(slide, named);
  return named;
}

/** The object of an element: by its name, also within a group, else the first one of these kinds in the same place. */
export function findShape(slide: XmlElement, patch: ShapePatch, ...kinds: string[]): XmlElement | undefined {
  const named = byName(slide).get(patch.id);
  if (named) return kinds.length === 0 || kinds.includes(named.name) ? named : undefined;
  for (const shape of descendantsOf(slide, ...(kinds.length > 0 ? kinds : SHAPES))) {
    const box = readShapeBox(shape);
    if (box && isSameBox(box, patch)) return shape;
  }
  return undefined;
}

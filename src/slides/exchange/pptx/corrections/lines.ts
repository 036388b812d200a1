/*
 * Sets the sizes of arrowheads and turns lines into connectors that hold on to shapes, editing the
 * parsed page in place. For a connector, connection finds the shape at an end by its element id,
 * measures the end against the middles of the four sides and names the nearest.
 * applyLineConnectors renames the p:sp to p:cxnSp without replacing the object, so the lookup by
 * name still finds it; applyArrowSizes accepts both kinds for that reason.
 */
import { childOf, descendantsOf, firstIn, xml, type XmlElement } from "../xml.ts";
import type { LineEnd, PptxPatchSet, ShapeBox } from "./patches.ts";
import { findShape, nameOf, readShapeBox } from "./shapeTree.ts";

const SIZES = /^(?:sm|med|lg)$/;

export function applyArrowSizes(slide: XmlElement, entries: PptxPatchSet["lineArrowPatches"]): void {
  for (const entry of entries) {
    const line = childOf(childOf(findShape(slide, entry, "p:sp", "p:cxnSp"), "p:spPr"), "a:ln");
    for (const [name, size] of [
      ["a:headEnd", entry.headSize],
      ["a:tailEnd", entry.tailSize],
    ] as const)
      for (const side of ["w", "len"] as const) {
        const value = size?.[side];
        const end = childOf(line, name);
        // Sizes go on an arrowhead that is already there; a value other than sm, med or lg leaves
        // it as written.
        if (end && value && SIZES.test(value)) end.attributes[side] = value;
      }
  }
}

/** The points of shapes by number, in the order: top, left, bottom, right. Other shapes have theirs elsewhere. */
const SITES: Readonly<Record<string, readonly number[]>> = {
  rect: [0, 1, 2, 3],
  roundRect: [0, 1, 2, 3],
  diamond: [0, 1, 2, 3],
  ellipse: [0, 2, 4, 6],
};

/** Shapes that begin and end in one sweep: one of any other outline can't be a connector. */
const CONNECTORS = /^(?:line|(?:bent|curved)Connector\d)$/;

/** Lines that hold on to a shape do so in office programs, too: they follow when it is moved. */
export function applyLineConnectors(slide: XmlElement, entries: PptxPatchSet["lineConnectors"]): void {
  for (const entry of entries) {
    const line = findShape(slide, entry, "p:sp");
    if (!line || !CONNECTORS.test(firstIn(line, "a:prstGeom")?.attributes["prst"] ?? "")) continue;
    const ends = [connection(slide, "a:stCxn", entry.from), connection(slide, "a:endCxn", entry.to)].filter(
      (each) => each !== undefined,
    );
    // With neither end found, the line stays a plain shape.
    if (ends.length === 0) continue;
    line.name = "p:cxnSp";
    const properties = childOf(line, "p:nvSpPr")!;
    properties.name = "p:nvCxnSpPr";
    // The old p:cNvSpPr gives way together with its contents. The start stands before the end, as
    // the schema orders them.
    properties.children = properties.children.map((child) =>
      typeof child === "object" && child.name === "p:cNvSpPr" ? xml("p:cNvCxnSpPr", {}, ends) : child,
    );
  }
}

function connection(slide: XmlElement, name: string, end: LineEnd | undefined): XmlElement | undefined {
  if (!end) return undefined;
  let shape: XmlElement | undefined;
  for (const each of descendantsOf(slide, "p:sp", "p:pic"))
    if (nameOf(each)?.attributes["name"] === end.elementId) shape = each;
  const box = shape && readShapeBox(shape);
  const sites = SITES[firstIn(shape, "a:prstGeom")?.attributes["prst"] ?? "rect"];
  // An outline that SITES lacks, such as a triangle, leaves this end loose, while the other end
  // may still hold.
  if (!shape || !box || !sites) return undefined;
  const distances = placesOf(box).map(({ x, y }) => Math.hypot(x - end.x, y - end.y));
  // For an ellipse of 100 by 50 at 0,0 and an end at 100,25, the fourth place is nearest, so idx
  // becomes 6. On a tie the earlier place wins.
  const nearest = distances.indexOf(Math.min(...distances));
  return xml(name, { id: nameOf(shape)!.attributes["id"], idx: sites[nearest] });
}

const placesOf = ({ x, y, w, h }: ShapeBox) => [
  { x: x + w / 2, y },
  { x, y: y + h / 2 },
  { x: x + w / 2, y: y + h },
  { x: x + w, y: y + h / 2 },
];

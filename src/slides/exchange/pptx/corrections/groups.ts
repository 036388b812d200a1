/*
 * Turns table and chart frames and wraps elements that belong together in a group shape, editing
 * the parsed page in place. applyGroups looks up the members with findShape, works out which
 * stretch of the shape tree they take up, and swaps that stretch for one new p:grpSp. The same
 * element objects move into the group, so later steps that look them up by name still reach them.
 * Names must still be element ids here, since the parts of an element are known by the prefix of
 * their name.
 */
import { firstIn, xml, type XmlElement } from "../xml.ts";
import type { PptxPatchSet, ShapeBox } from "./patches.ts";
import { findShape, nameOf } from "./shapeTree.ts";

const LEAST_TURN = 0.01;

export function applyTableRotations(slide: XmlElement, entries: PptxPatchSet["tableRotations"]): void {
  for (const entry of entries) {
    const transform = firstIn(findShape(slide, entry, "p:graphicFrame"), "p:xfrm", "a:xfrm");
    // The file counts turns in 60,000ths of a degree, so 45 becomes 2,700,000.
    if (transform) transform.attributes["rot"] = String(Math.round(entry.rotate * 60_000));
  }
}

/** Puts the objects of a group together, where nothing else lies between them: it would change its place. */
export function applyGroups(slide: XmlElement, entries: PptxPatchSet["groups"]): void {
  const tree = firstIn(slide, "p:spTree");
  if (!tree) return;
  let nextId = highestId(slide) + 1;
  for (const { name, elements } of entries) {
    const members = elements.flatMap((element) => findShape(slide, element) ?? []);
    const places = members.map((member) => tree.children.indexOf(member));
    // A member that already sits inside another group is no direct child of the tree and gives -1,
    // which isWhole turns down below. Without members this is Infinity, and the run comes out
    // empty.
    const first = Math.min(...places);
    // what belongs to an element lies right behind it, such as the colour over a picture
    const last = lastOf(tree, Math.max(...places));
    const run = tree.children.slice(first, last + 1);
    const isWhole = members.length === elements.length && members.length > 1 && first >= 0;
    const isTogether = run.every(
      (child) => typeof child === "object" && (members.includes(child) || isPartOf(child, elements)),
    );
    if (!isWhole || !isTogether) continue;
    const { x, y, w, h } = boxAround(elements);
    // The number moves on just when a group is made, so skipped entries use up no id.
    const group = createGroupShape(x, y, w, h, nextId++, name || "Group");
    // The run is in tree order, which is also the order of painting, so the stacking stays as it
    // was.
    group.children.push(...run);
    tree.children.splice(first, run.length, group);
  }
}

const nameIn = (shape: XmlElement | string | undefined) =>
  typeof shape === "object" ? (nameOf(shape)?.attributes["name"] ?? "") : "";

const isPartOf = (shape: XmlElement, elements: readonly { id: string }[]) =>
  elements.some(({ id }) => nameIn(shape).startsWith(`${id}-`));

function lastOf(tree: XmlElement, place: number): number {
  const name = nameIn(tree.children[place]);
  const others = tree.children.slice(place + 1);
  // Counts followers up to the first foreign one: behind "a", the names "a-1", "a-2", "b" give 2.
  // A shape without a name has no followers.
  const end = others.findIndex((child) => !name || !nameIn(child).startsWith(`${name}-`));
  return place + (end < 0 ? others.length : end);
}

function highestId(slide: XmlElement): number {
  let highest = 1;
  const visit = (element: XmlElement) => {
    if (element.name === "p:cNvPr") highest = Math.max(highest, Number(element.attributes["id"]));
    for (const child of element.children) if (typeof child === "object") visit(child);
  };
  visit(slide);
  return highest;
}

/** What turned boxes cover, in whole numbers. */
function boxAround(boxes: readonly (ShapeBox & { rotate: number })[]): ShapeBox {
  const bounds = boxes.map(({ x, y, w, h, rotate }) => {
    if (Math.abs(rotate) < LEAST_TURN) return { left: x, top: y, right: x + w, bottom: y + h };
    const angle = (rotate * Math.PI) / 180;
    const [sin, cos] = [Math.abs(Math.sin(angle)), Math.abs(Math.cos(angle))];
    // Half the sides of the upright box around the turned one: 200 by 100, turned by 90 degrees,
    // gives 50 across and 100 down.
    const [across, down] = [(w * cos + h * sin) / 2, (w * sin + h * cos) / 2];
    const [middleX, middleY] = [x + w / 2, y + h / 2];
    return { left: middleX - across, top: middleY - down, right: middleX + across, bottom: middleY + down };
  });
  const [left, top] = [
    Math.min(...bounds.map((each) => each.left)),
    Math.min(...bounds.map((each) => each.top)),
  ];
  const right = Math.max(...bounds.map((each) => each.right));
  const bottom = Math.max(...bounds.map((each) => each.bottom));
  return {
    x: Math.round(left),
    y: Math.round(top),
    w: Math.max(1, Math.round(right - left)),
    h: Math.max(1, Math.round(bottom - top)),
  };
}

/** Makes a group, whose objects keep their places on the page. */
function createGroupShape(
  x: number,
  y: number,
  cx: number,
  cy: number,
  id: number,
  name = "Group",
): XmlElement {
  // The child space equals the group's own box, so members are neither shifted nor scaled.
  const transform = xml(
    "a:xfrm",
    {},
    xml("a:off", { x, y }),
    xml("a:ext", { cx, cy }),
    xml("a:chOff", { x, y }),
    xml("a:chExt", { cx, cy }),
  );
  return xml(
    "p:grpSp",
    {},
    xml("p:nvGrpSpPr", {}, xml("p:cNvPr", { id, name }), xml("p:cNvGrpSpPr"), xml("p:nvPr")),
    xml("p:grpSpPr", {}, transform),
  );
}

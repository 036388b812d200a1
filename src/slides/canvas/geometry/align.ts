import { getLineCanvasBounds } from "#protocol/slides/lines.ts";
import type { SlideElement } from "#protocol/slides/model.ts";
import { type Box, boxOf, type Point, union } from "#protocol/slides/boxes.ts";

export type AlignCommand =
  | "left"
  | "right"
  | "top"
  | "bottom"
  | "horizontalCenter"
  | "verticalCenter"
  | "distributeH"
  | "distributeV"
  | "tidyUp"
  | "canvasCenter"
  | "canvasHCenter"
  | "canvasVCenter";

interface AlignBox extends Box {
  /** How far the box lies from the element's own place: a line may lie anywhere in its frame. */
  offsetX: number;
  offsetY: number;
}

/** What moves as one: an element, or a group. */
export interface AlignUnit {
  members: { element: SlideElement; box: AlignBox }[];
  bounds: Box;
  /** The place of the unit's first member, among those that are aligned. */
  firstIndex: number;
}

/** Where an element comes to lie. */
export interface Alignment extends Point {
  id: string;
}

const TIDY_GAP = 20;

function getAlignBox(element: SlideElement): AlignBox {
  if (element.type !== "line") return { ...boxOf(element), offsetX: 0, offsetY: 0 };
  const { x, y, width, height, minX, minY } = getLineCanvasBounds(element);
  const least = (size: number) => (Number.isFinite(size) ? Math.max(1, size) : 1);
  return {
    x,
    y,
    width: Math.max(width, least(element.width)),
    height: Math.max(height, least(element.height)),
    offsetX: minX,
    offsetY: minY,
  };
}

/**
 * The units to align. What is locked stays out, and so does a group with anything locked in it. Lines that are
 * connected with what is aligned follow by themselves.
 */
export function buildAlignUnits(elements: readonly SlideElement[]): AlignUnit[] {
  const units = new Map<string, AlignUnit["members"]>();
  const ids = new Set(elements.map(({ id }) => id));
  const follows = (element: SlideElement) =>
    element.type === "line" && [element.fromId, element.toId].some((id) => id !== undefined && ids.has(id));
  for (const element of elements) {
    if (follows(element)) continue;
    const key = element.groupId ? `group ${element.groupId}` : `element ${element.id}`;
    units.set(key, [...(units.get(key) ?? []), { element, box: getAlignBox(element) }]);
  }
  // a map keeps the order in which its first members came
  return [...units.values()]
    .filter((members) => !members.some(({ element }) => element.locked))
    .map((members) => ({
      members,
      bounds: union(members.map(({ box }) => box)),
      firstIndex: elements.indexOf(members[0]!.element),
    }));
}

/** The new places of all that has to move. */
export function computeAlignment(
  command: AlignCommand,
  elements: readonly SlideElement[],
  canvasWidth: number,
  canvasHeight: number,
): Alignment[] {
  switch (command) {
    case "canvasCenter":
      return centerOnCanvas(elements, canvasWidth, canvasHeight);
    case "canvasHCenter":
      return centerOnCanvasHorizontally(elements, canvasWidth);
    case "canvasVCenter":
      return centerOnCanvasVertically(elements, canvasHeight);
    case "distributeH":
      return distributeHorizontally(elements);
    case "distributeV":
      return distributeVertically(elements);
    case "tidyUp":
      return tidyUpUnits(elements);
    default:
      return alignEdges(command, elements, { x: 0, y: 0, width: canvasWidth, height: canvasHeight });
  }
}

/** Aligns elements with each other; a single one with the page. */
function alignEdges(command: AlignCommand, elements: readonly SlideElement[], page: Box): Alignment[] {
  const units = buildAlignUnits(elements);
  if (units.length === 0) return [];
  const frame = units.length === 1 ? page : unionOf(units);
  const placeOf: Partial<Record<AlignCommand, (bounds: Box) => Partial<Point>>> = {
    left: () => ({ x: frame.x }),
    right: ({ width }) => ({ x: frame.x + frame.width - width }),
    horizontalCenter: ({ width }) => ({ x: frame.x + (frame.width - width) / 2 }),
    top: () => ({ y: frame.y }),
    bottom: ({ height }) => ({ y: frame.y + frame.height - height }),
    verticalCenter: ({ height }) => ({ y: frame.y + (frame.height - height) / 2 }),
  };
  const place = placeOf[command];
  return place ? units.flatMap((unit) => moveUnit(unit, place(unit.bounds))) : [];
}

/** Moves elements to the middle of the page, all together, so that their arrangement stays. */
function centerOnCanvas(
  elements: readonly SlideElement[],
  canvasWidth: number,
  canvasHeight: number,
): Alignment[] {
  return centerAll(elements, ({ width, height }) => ({
    x: (canvasWidth - width) / 2,
    y: (canvasHeight - height) / 2,
  }));
}

const centerOnCanvasHorizontally = (elements: readonly SlideElement[], canvasWidth: number) =>
  centerAll(elements, ({ width }) => ({ x: (canvasWidth - width) / 2 }));

const centerOnCanvasVertically = (elements: readonly SlideElement[], canvasHeight: number) =>
  centerAll(elements, ({ height }) => ({ y: (canvasHeight - height) / 2 }));

function centerAll(elements: readonly SlideElement[], placeOf: (all: Box) => Partial<Point>): Alignment[] {
  const units = buildAlignUnits(elements);
  if (units.length === 0) return [];
  const all = unionOf(units);
  const { x = all.x, y = all.y } = placeOf(all);
  return units.flatMap((unit) =>
    moveUnit(unit, { x: unit.bounds.x + x - all.x, y: unit.bounds.y + y - all.y }),
  );
}

const distributeHorizontally = (elements: readonly SlideElement[]): Alignment[] =>
  distribute(elements, "x", "width");

const distributeVertically = (elements: readonly SlideElement[]): Alignment[] =>
  distribute(elements, "y", "height");

/** Makes the gaps between elements equal; the first and the last element stay. */
function distribute(elements: readonly SlideElement[], axis: "x" | "y", size: "width" | "height") {
  const units = buildAlignUnits(elements).sort((a, b) => a.bounds[axis] - b.bounds[axis]);
  if (units.length < 3) return [];
  const [first, last] = [units[0]!.bounds, units.at(-1)!.bounds];
  const filled = units.reduce((sum, { bounds }) => sum + bounds[size], 0);
  const gap = (last[axis] + last[size] - first[axis] - filled) / (units.length - 1);
  let next = first[axis];
  return units.flatMap((unit) => {
    const place = next;
    next += unit.bounds[size] + gap;
    return moveUnit(unit, { [axis]: place });
  });
}

/** Orders elements in rows and columns, roughly where they lie already. */
function tidyUpUnits(elements: readonly SlideElement[]): Alignment[] {
  const units = buildAlignUnits(elements);
  if (units.length < 2) return [];
  const all = unionOf(units);
  const columnWidth = Math.max(...units.map(({ bounds }) => bounds.width)) + TIDY_GAP;
  const rowHeight = Math.max(...units.map(({ bounds }) => bounds.height)) + TIDY_GAP;
  const columns = Math.max(1, Math.round(all.width / columnWidth));
  const rowOf = ({ bounds }: AlignUnit) => Math.round(bounds.y / rowHeight);
  return units
    .sort((a, b) => rowOf(a) - rowOf(b) || a.bounds.x - b.bounds.x)
    .flatMap((unit, at) =>
      moveUnit(unit, {
        x: all.x + (at % columns) * columnWidth + (columnWidth - TIDY_GAP - unit.bounds.width) / 2,
        y: all.y + Math.floor(at / columns) * rowHeight + (rowHeight - TIDY_GAP - unit.bounds.height) / 2,
      }),
    );
}

const unionOf = (units: readonly AlignUnit[]): Box => union(units.map(({ bounds }) => bounds));

const moveUnit = ({ members, bounds }: AlignUnit, { x = bounds.x, y = bounds.y }: Partial<Point>) =>
  members.map(({ element }): Alignment => ({
    id: element.id,
    x: element.x + x - bounds.x,
    y: element.y + y - bounds.y,
  }));

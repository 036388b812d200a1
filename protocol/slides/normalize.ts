import { createElementId } from "./ids.ts";
import { normalizeLineBox } from "./lines.ts";
import { fieldsLeftBy } from "./madeOf.ts";
import type {
  SlideElement,
  SlideElementUpdate,
  SlidePageLayout,
  SlideShapeElement,
  SlideTableCell,
  SlideTurningMode,
} from "./model.ts";
import { TURNING_MODES } from "./model.ts";
import { withOwnIds } from "./records/loose.ts";
import { getPresetShapePath } from "./shapes/shapes.ts";
import { roundTo } from "./units.ts";

/** More than anybody could see of it, and far beyond what a screen can draw. */
const MAX_LENGTH = 100_000;

const place = (value: number) => Math.min(MAX_LENGTH, Math.max(-MAX_LENGTH, roundTo(value)));
const size = (value: number, least: number) => Math.max(least, place(value));
const share = (value: number) => Math.min(1, Math.max(0, roundTo(value)));

/** An element as it stands in a page, wherever it comes from. */
export function normalizeSlideElement<Element extends SlideElement>(element: Element): Element;
export function normalizeSlideElement(element: SlideElement): SlideElement {
  const common = {
    rotate: roundTo(element.rotate),
    opacity: share(element.opacity ?? 1),
  };
  if (element.type === "line") {
    const line = normalizeLineBox(element, { minWidth: 1, minHeight: 1 });
    return { ...line, ...common, x: place(line.x), y: place(line.y) };
  }
  const sized = {
    ...element,
    ...common,
    x: place(element.x),
    y: place(element.y),
    width: size(element.width, 1),
    height: size(element.height, 1),
  };
  if (sized.type === "table") return { ...sized, data: withOwnCells(sized.data) };
  return sized.type === "shape" ? { ...sized, path: pathOf(sized) } : sized;
}

/** People edit a table's cells one by one, each by its id. */
function withOwnCells(data: readonly SlideTableCell[][]): SlideTableCell[][] {
  const cells = withOwnIds(data.flat(), createElementId).values();
  return data.map((row) => row.map(() => cells.next().value!));
}

/** The drawn path of a shape follows its size. */
const pathOf = ({ pathFormula, path, width, height, keypoints }: SlideShapeElement): string =>
  getPresetShapePath(pathFormula, path, width, height, keypoints);

/** What is written into an element; only where it lies and how large it is needs care. */
export function normalizeElementUpdate(
  updates: SlideElementUpdate,
  type: SlideElement["type"],
): SlideElementUpdate {
  const { x, y, width, height, rotate, opacity } = updates;
  const least = type === "line" ? 0 : 1;
  return {
    ...updates,
    ...(x !== undefined && { x: place(x) }),
    ...(y !== undefined && { y: place(y) }),
    ...(width !== undefined && { width: size(width, least) }),
    ...(height !== undefined && { height: size(height, least) }),
    ...(rotate !== undefined && { rotate: roundTo(rotate) }),
    ...(opacity !== undefined && { opacity: share(opacity) }),
  };
}

/**
 * The element with an update in it: a shape's path follows its new size, what was made of the former values goes with them,
 * and so does what is undefined.
 */
export function updatedElement<Element extends SlideElement>(
  element: Element,
  updates: SlideElementUpdate,
): Element {
  const merged = { ...element, ...normalizeElementUpdate(updates, element.type) } as Element;
  for (const key of Object.keys(updates))
    if (merged[key as keyof Element] === undefined) delete merged[key as keyof Element];
  for (const key of fieldsLeftBy(updates, { ...element })) delete merged[key as keyof Element];
  const isRedrawn = ["width", "height", "keypoints", "pathFormula"].some((key) => key in updates);
  return merged.type === "shape" && merged.pathFormula && isRedrawn
    ? { ...merged, path: pathOf(merged) }
    : merged;
}

/** The size of an element of which one side gets another length: the other side goes along where it keeps its shape. */
export function sizeWith(element: SlideElement, side: "width" | "height", length: number) {
  const { width, height } = element;
  const isEven = "fixedRatio" in element && element.fixedRatio;
  const scale = isEven && element[side] > 0 ? length / element[side] : 1;
  return { width: width * scale, height: height * scale, [side]: length };
}

/** Reads a page's layout; nothing when none of it can be used. */
export function normalizeSlideLayout(layout: unknown): SlidePageLayout | undefined {
  if (typeof layout !== "object" || layout === null) return undefined;
  const { name, index, partName, masterName, masterPartName } = layout as Record<string, unknown>;
  const found: SlidePageLayout = {};
  for (const [key, value] of Object.entries({ name, partName, masterName, masterPartName }))
    if (typeof value === "string" && value.trim()) found[key as "name"] = value.trim();
  const place = typeof index === "string" && index.trim() ? Number(index) : index;
  if (typeof place === "number" && Number.isFinite(place) && place >= 0) found.index = Math.trunc(place);
  return Object.keys(found).length > 0 ? found : undefined;
}

/** "no" and what nobody knows is none. */
export const normalizeTurningMode = (mode: unknown): SlideTurningMode | undefined =>
  TURNING_MODES.find((known) => known === mode);

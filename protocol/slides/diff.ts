import type { SlideElement, SlideElementUpdate, SlidePage } from "./model.ts";
import { isSame } from "./same.ts";

/** All that a page holds beside its id and its elements, with what is written where a page has none. */
const EMPTY_PAGE_FIELDS = {
  background: null,
  remark: "",
  turningMode: "",
  animations: [],
  masterElements: [],
  layout: null,
  notes: [],
  sectionTag: null,
  slideType: null,
} as const;

export type SlidePageField = keyof typeof EMPTY_PAGE_FIELDS;
export const PAGE_FIELDS = Object.keys(EMPTY_PAGE_FIELDS) as SlidePageField[];

/** Where edits of pages go, each the smallest that says what has changed, so that those of others stay. */
export interface SlidePageEdits {
  updatePageField(pageId: string, field: SlidePageField, value: unknown): void;
  insertElement(pageId: string, element: SlideElement, afterElementId: string | null): void;
  removeElement(pageId: string, elementId: string): void;
  /** A field that is undefined goes away. */
  updateElement(pageId: string, elementId: string, updates: SlideElementUpdate): void;
  reorderElements(pageId: string, newElementOrder: readonly string[]): void;
}

export interface SlidePagesDiff {
  added: SlidePage[];
  removed: string[];
  changed: SlidePage[];
  orderChanged: boolean;
}

/** A page that is the same object has not changed, which costs nothing to see. */
export function diffPages(previous: readonly SlidePage[], next: readonly SlidePage[]): SlidePagesDiff {
  if (previous === next) return { added: [], removed: [], changed: [], orderChanged: false };
  const before = new Map(previous.map((page) => [page.id, page]));
  const after = new Set(next.map(({ id }) => id));
  return {
    added: next.filter(({ id }) => !before.has(id)),
    removed: previous.filter(({ id }) => !after.has(id)).map(({ id }) => id),
    changed: next.filter((page) => before.has(page.id) && !isSame(before.get(page.id), page)),
    orderChanged: !isSameOrder(previous, next),
  };
}

/** Says what was done to the elements of a page: removed, added, changed, and moved where that doesn't explain it. */
export function pushElementChanges(
  edits: SlidePageEdits,
  pageId: string,
  previous: readonly SlideElement[],
  next: readonly SlideElement[],
): void {
  if (previous === next) return;
  const before = new Map(previous.map((element) => [element.id, element]));
  const after = new Set(next.map(({ id }) => id));
  const order = previous.map(({ id }) => id).filter((id) => after.has(id));
  for (const { id } of previous) if (!after.has(id)) edits.removeElement(pageId, id);

  let behind: string | null = null;
  for (const element of next) {
    if (!before.has(element.id)) {
      edits.insertElement(pageId, element, behind);
      order.splice(behind === null ? 0 : order.indexOf(behind) + 1, 0, element.id);
    }
    behind = element.id;
  }
  for (const element of next) {
    const updates = changedFields(before.get(element.id), element);
    if (updates) edits.updateElement(pageId, element.id, updates);
  }
  const wanted = next.map(({ id }) => id);
  if (order.some((id, at) => id !== wanted[at])) edits.reorderElements(pageId, wanted);
}

/** What an update has to say to make the one of the other; nothing when they are alike. */
export function changedFields(
  before: SlideElement | undefined,
  after: SlideElement,
): SlideElementUpdate | undefined {
  if (!before || before === after) return undefined;
  const [old, now] = [before, after] as unknown as [Record<string, unknown>, Record<string, unknown>];
  const names = new Set([...Object.keys(old), ...Object.keys(now)]);
  const changed = [...names].filter((name) => name !== "id" && !isSame(old[name], now[name]));
  return changed.length > 0 ? Object.fromEntries(changed.map((name) => [name, now[name]])) : undefined;
}

export function pushPageFieldChanges(edits: SlidePageEdits, next: SlidePage, previous: SlidePage): void {
  for (const field of PAGE_FIELDS)
    if (!isSame(next[field], previous[field]))
      edits.updatePageField(next.id, field, next[field] ?? EMPTY_PAGE_FIELDS[field]);
}

export interface SingleMove {
  itemId: string;
  /** Now before and after it; null at the ends. */
  beforeId: string | null;
  afterId: string | null;
}

/** The one that was moved, when that alone makes the second list of the first. */
export function detectSingleMove(before: readonly string[], after: readonly string[]): SingleMove | null {
  if (before.length !== after.length) return null;
  const first = after.findIndex((id, at) => id !== before[at]);
  const last = after.findLastIndex((id, at) => id !== before[at]);
  if (first < 0) return null;
  // between its old and its new place all others have made room by one
  const candidates = [
    { at: first, shifted: -1, from: last },
    { at: last, shifted: 1, from: first },
  ];
  const found = candidates.find(
    ({ at, shifted, from }) =>
      after[at] === before[from] &&
      after.slice(first, last + 1).every((id, offset) => {
        const place = first + offset;
        return place === at || id === before[place + shifted];
      }),
  );
  if (!found) return null;
  const { at } = found;
  return { itemId: after[at]!, beforeId: after[at - 1] ?? null, afterId: after[at + 1] ?? null };
}

const isSameOrder = (one: readonly { id: string }[], other: readonly { id: string }[]) =>
  one.length === other.length && one.every(({ id }, at) => id === other[at]!.id);

import * as Y from "yjs";
import {
  detectSingleMove,
  PAGE_FIELDS,
  pushElementChanges,
  pushPageFieldChanges,
  type SlidePageEdits,
} from "./diff.ts";
import type {
  Presentation,
  SlideElement,
  SlideFonts,
  SlidePage,
  SlideTableCell,
  SlideTheme,
} from "./model.ts";
import { isKnownElementType, withKnownFields } from "./elementFields.ts";
import { isRecord } from "../values.ts";
import { isSame } from "./same.ts";

/**
 * How a deck stands in the document in which people edit it together (`sharedName(organization, "slide", id)`):
 *
 * - "pages": by id a map of each page, with `elements` (by id a map of each element's fields), `order` (their ids) and the
 *   page's own fields, as far as it has them;
 * - "pageOrder": the ids of the pages;
 * - "files": by the address that the pages have of a file, the one under which it is stored by now;
 * - "meta": `name`, `theme`, `canvas`, `fonts` and `version`.
 *
 * Records within an element or a page are maps again, so that two people can change different fields; lists are single
 * values. Only tables keep their cells one by one. Kinds and fields that this version doesn't know stay as they are. The
 * backend reads and writes the very same way.
 */
export function slideDocument(document: Y.Doc) {
  return {
    pages: document.getMap<SharedPage>("pages"),
    pageOrder: document.getArray<string>("pageOrder"),
    files: document.getMap<string>("files"),
    meta: document.getMap("meta"),
  };
}

type SharedMap = Y.Map<unknown>;
export type SharedPage = SharedMap;

export interface SlideDocumentMeta {
  name?: string;
  theme?: SlideTheme;
  canvas?: { width: number; height: number; preset: Presentation["preset"] };
  fonts?: SlideFonts;
  version?: number;
}

// ---- Reading

/**
 * The order that all windows see. When two people move the same thing at once, its id stands there twice: the first one
 * counts. What was deleted is passed over, and what stands nowhere comes last.
 */
export function readOrder(ids: Iterable<string>, known: Iterable<string>): string[] {
  const missing = new Set(known);
  const order = [...ids].filter((id) => missing.delete(id));
  return [...order, ...[...missing].toSorted()];
}

export const readPageOrder = (document: Y.Doc): string[] => {
  const { pages, pageOrder } = slideDocument(document);
  return readOrder(pageOrder, pages.keys());
};

export const readPages = (document: Y.Doc): SlidePage[] => {
  const { pages } = slideDocument(document);
  return readPageOrder(document).map((id) => readPage(id, pages.get(id)!));
};

/** `known` answers the elements that are as they were, for whoever has them already. */
export function readPage(
  id: string,
  shared: SharedPage,
  known?: (elementId: string) => SlideElement | undefined,
): SlidePage {
  const elements = shared.get("elements") as Y.Map<SharedMap> | undefined;
  const order = shared.get("order") as Y.Array<string> | undefined;
  const page: Record<string, unknown> = {
    id,
    elements: readOrder(order ?? [], elements?.keys() ?? []).map(
      (each) => known?.(each) ?? readElement(elements!.get(each)!),
    ),
  };
  for (const field of PAGE_FIELDS) {
    const value = withFiles(shared, plain(shared.get(field)));
    const isEmpty = !value || (Array.isArray(value) && value.length === 0);
    if (!isEmpty) page[field] = value;
  }
  return page as unknown as SlidePage;
}

function readElement(shared: SharedMap): SlideElement {
  const element = withFiles(shared, shared.toJSON()) as SlideElement;
  if (element.type !== "table") return element;
  const { rows, cells, ...fields } = element as typeof element & { rows?: unknown; cells?: unknown };
  return { ...fields, data: readCells(rows, cells) };
}

/**
 * The cells of a stored table. Where one person adds a row while another adds a column, the one in which both meet is
 * missing.
 */
function readCells(rows: unknown, cells: unknown): SlideTableCell[][] {
  const left = new Map(Object.entries(isRecord(cells) ? (cells as Record<string, SlideTableCell>) : {}));
  const read = (Array.isArray(rows) ? (rows as string[][]) : []).map((ids) =>
    ids.flatMap((id) => {
      const cell = left.get(id);
      left.delete(id);
      return cell ? [cell] : [];
    }),
  );
  const filled = read.filter((row) => row.length > 0);
  const width = Math.max(0, ...filled.map((row) => row.length));
  return filled.map((row) => [
    ...row,
    // the same ids in every window, which may write there at once
    ...Array.from({ length: width - row.length }, (_, at) => ({ id: `${row[0]!.id}-${at + 1}`, text: "" })),
  ]);
}

const withFiles = (part: SharedMap, value: unknown): unknown =>
  part.doc ? withStoredFiles(part.doc, value) : value;

/** Pages, or parts of them, with their files where they are stored by now. */
export function withStoredFiles<Value>(document: Y.Doc, value: Value): Value;
export function withStoredFiles(document: Y.Doc, value: unknown): unknown {
  const { files } = slideDocument(document);
  if (files.size === 0) return value;
  const stored = (each: unknown): unknown => {
    if (typeof each === "string") return files.get(each) ?? each;
    if (Array.isArray(each)) return each.map(stored);
    if (!isRecord(each)) return each;
    return Object.fromEntries(Object.entries(each).map(([name, field]) => [name, stored(field)]));
  };
  return stored(value);
}

export const readMeta = (document: Y.Doc): SlideDocumentMeta =>
  withStoredFiles(document, slideDocument(document).meta.toJSON());

const plain = (value: unknown): unknown => (value instanceof Y.AbstractType ? value.toJSON() : value);

// ---- Writing: within a transaction, whose origin is its writer's

export interface SlideDocumentEdits extends SlidePageEdits {
  /** Adds a page after the given one; first without. One that is there stays. */
  addPage(page: SlidePage, afterPageId: string | null): void;
  deletePage(pageId: string): void;
  reorderPages(newOrder: readonly string[]): void;
  /** Changes what is known of the deck. What is missing stays as it is. */
  updateMeta(changes: SlideDocumentMeta): void;
}

export function editSlideDocument(document: Y.Doc): SlideDocumentEdits {
  const { pages, pageOrder, meta } = slideDocument(document);
  const elementsOf = (pageId: string) => pages.get(pageId)?.get("elements") as Y.Map<SharedMap> | undefined;
  const orderOf = (pageId: string) => pages.get(pageId)?.get("order") as Y.Array<string> | undefined;

  return {
    addPage(page, afterPageId) {
      if (pages.has(page.id)) return;
      settleOrder(pageOrder, pages.keys());
      pages.set(page.id, createPageCollabMap(page));
      insertAfter(pageOrder, page.id, afterPageId);
    },
    deletePage(pageId) {
      pages.delete(pageId);
      removeFrom(pageOrder, pageId);
    },
    reorderPages: (newOrder) => reorder(pageOrder, newOrder),

    updatePageField(pageId, field, value) {
      const page = pages.get(pageId);
      if (page) writeField(page, field, value);
    },
    insertElement(pageId, element, afterElementId) {
      const [elements, order] = [elementsOf(pageId), orderOf(pageId)];
      if (!elements || !order || elements.has(element.id)) return;
      settleOrder(order, elements.keys());
      elements.set(element.id, createElementCollabMap(element));
      insertAfter(order, element.id, afterElementId);
    },
    removeElement(pageId, elementId) {
      elementsOf(pageId)?.delete(elementId);
      const order = orderOf(pageId);
      if (order) removeFrom(order, elementId);
    },
    updateElement(pageId, elementId, updates) {
      const elements = elementsOf(pageId);
      const element = elements?.get(elementId);
      if (!element) return;
      // as another kind it has other fields
      if ("type" in updates)
        elements!.set(
          elementId,
          createElementCollabMap({ ...readElement(element), ...updates } as SlideElement),
        );
      else writeElement(element, updates);
    },
    reorderElements(pageId, newElementOrder) {
      const order = orderOf(pageId);
      if (order) reorder(order, newElementOrder);
    },

    updateMeta(changes) {
      for (const [name, value] of Object.entries(changes))
        if (value !== undefined) writeField(meta, name, value);
    },
  };
}

export interface SlidePagesChange {
  changed: readonly SlidePage[];
  deleted?: readonly string[];
  /** All pages; new ones come last without it. */
  order?: readonly string[] | undefined;
}

/**
 * For whoever has whole pages, such as a save beside the live connection, an import or an older version: only what differs
 * is written, so that what others are doing elsewhere stays. Whoever has whole pages may not know all that newer versions
 * put into them, which stays, too.
 */
export function writePages(document: Y.Doc, { changed, deleted = [], order }: SlidePagesChange): void {
  const edits = editSlideDocument(document);
  const { pages } = slideDocument(document);
  for (const id of deleted) edits.deletePage(id);
  for (const page of changed) {
    const shared = pages.get(page.id);
    if (!shared) {
      edits.addPage(page, readPageOrder(document).at(-1) ?? null);
      continue;
    }
    const before = readPage(page.id, shared);
    const elements = withUnknownKinds(page.elements, before.elements);
    const asTheyWere = new Set(elements);
    const known = before.elements.map((each) => (asTheyWere.has(each) ? each : withKnownFields(each)));
    pushElementChanges(edits, page.id, known, elements);
    pushPageFieldChanges(edits, page, before);
  }
  if (order) edits.reorderPages(readOrder(order, pages.keys()));
}

/** Adds elements of newer versions, which stay above what they stood above. */
function withUnknownKinds(
  elements: readonly SlideElement[],
  before: readonly SlideElement[],
): readonly SlideElement[] {
  const all = [...elements];
  const placeOf = (id: string) => all.findIndex((each) => each.id === id);
  for (const [at, element] of before.entries()) {
    if (isKnownElementType(element.type) || placeOf(element.id) >= 0) continue;
    const beneath = before.slice(0, at).findLast(({ id }) => placeOf(id) >= 0);
    all.splice(beneath ? placeOf(beneath.id) + 1 : 0, 0, element);
  }
  return all;
}

/** Every field that isn't a record itself. */
export function* fieldsBelow(map: SharedMap): Generator<[key: string, value: unknown]> {
  for (const [key, value] of map)
    if (value instanceof Y.Map) yield* fieldsBelow(value as SharedMap);
    else yield [key, value];
}

/**
 * A picture or film lies elsewhere now, wherever the deck shows it. The pages stay as people left them: else this
 * would lie between them and what they want to take back.
 */
export function replaceAddress(document: Y.Doc, address: string, next: string): void {
  const { files } = slideDocument(document);
  const stored = files.get(next) ?? next;
  document.transact(() => {
    for (const [from, to] of files) if (to === address) files.set(from, stored);
    files.set(address, stored);
  });
}

/** The elements that name one of these files, by the ids of their pages. */
export function placesOfFiles(document: Y.Doc, addresses: Iterable<string>): Map<string, string[]> {
  const names = new Set(addresses);
  const isNamedIn = (value: unknown): boolean => {
    if (typeof value === "string") return names.has(value);
    if (value instanceof Y.Map) return [...value.values()].some(isNamedIn);
    // orders, which hold ids alone
    if (value instanceof Y.AbstractType) return false;
    if (Array.isArray(value)) return value.some(isNamedIn);
    return isRecord(value) && Object.values(value).some(isNamedIn);
  };
  const places = new Map<string, string[]>();
  for (const [id, page] of slideDocument(document).pages) {
    const elements = [...((page.get("elements") as Y.Map<SharedMap> | undefined) ?? [])];
    const found = elements.filter(([, element]) => isNamedIn(element)).map(([elementId]) => elementId);
    if (found.length > 0 || PAGE_FIELDS.some((field) => isNamedIn(page.get(field)))) places.set(id, found);
  }
  return places;
}

function createPageCollabMap(page: SlidePage): SharedPage {
  const shared: SharedPage = new Y.Map();
  const elements = new Map(page.elements.map((element) => [element.id, element]));
  shared.set("elements", new Y.Map([...elements].map(([id, each]) => [id, createElementCollabMap(each)])));
  shared.set("order", Y.Array.from([...elements.keys()]));
  for (const field of PAGE_FIELDS) if (page[field] !== undefined) shared.set(field, shareable(page[field]));
  return shared;
}

function createElementCollabMap(element: SlideElement): SharedMap {
  if (element.type !== "table") return shareable(element) as SharedMap;
  const { data: _inCells, ...fields } = element;
  const shared = shareable(fields) as SharedMap;
  const cells = element.data.flat().map((cell): [string, unknown] => [cell.id, shareable(cell)]);
  shared.set("rows", Y.Array.from(element.data.map(sharedRow)));
  shared.set("cells", new Y.Map(cells));
  return shared;
}

const sharedRow = (cells: readonly SlideTableCell[]) => Y.Array.from(cells.map(({ id }) => id));

function writeElement(shared: SharedMap, updates: object): void {
  for (const [name, value] of Object.entries(updates))
    if (name === "data" && shared.get("type") === "table") writeCells(shared, value as SlideTableCell[][]);
    else writeField(shared, name, value);
}

function writeCells(shared: SharedMap, data: readonly (readonly SlideTableCell[])[]): void {
  const cells = Object.fromEntries(data.flat().map((cell) => [cell.id, cell]));
  syncCollabMapFromObject(shared.get("cells") as SharedMap, cells, { pruneMissingKeys: true });
  syncRows(
    shared.get("rows") as Y.Array<Y.Array<string>>,
    data.map((row) => row.map(({ id }) => id)),
  );
}

/** A row is the one with which it shares a cell, so that rows and columns which two people add at once are all there. */
function syncRows(rows: Y.Array<Y.Array<string>>, wanted: readonly string[][]): void {
  const all = new Set(wanted.flat());
  for (let at = rows.length - 1; at >= 0; at--)
    if (
      !rows
        .get(at)
        .toArray()
        .some((id) => all.has(id))
    )
      rows.delete(at);
  for (const [at, ids] of wanted.entries()) {
    const isIt = (row: Y.Array<string>) => row.toArray().some((id) => ids.includes(id));
    const found = rows.toArray().findIndex((row, place) => place >= at && isIt(row));
    if (found === at) {
      syncCollabArrayOrder(rows.get(at), ids);
      continue;
    }
    if (found > at) rows.delete(found);
    rows.insert(at, [Y.Array.from(ids)]);
  }
  if (rows.length > wanted.length) rows.delete(wanted.length, rows.length - wanted.length);
}

/** Writes the fields of a record with the fewest changes; one that is undefined goes away. */
function syncCollabMapFromObject(
  shared: SharedMap,
  record: Readonly<Record<string, unknown>>,
  { pruneMissingKeys = false } = {},
): void {
  for (const [name, value] of Object.entries(record)) writeField(shared, name, value, pruneMissingKeys);
  if (!pruneMissingKeys) return;
  for (const name of Array.from(shared.keys())) if (!Object.hasOwn(record, name)) shared.delete(name);
}

function writeField(shared: SharedMap, name: string, value: unknown, pruneMissingKeys = true): void {
  const before = shared.get(name);
  if (value === undefined) {
    if (before !== undefined) shared.delete(name);
  } else if (isRecord(value) && before instanceof Y.Map) {
    syncCollabMapFromObject(before as SharedMap, value, { pruneMissingKeys });
  } else if (isRecord(value) || !isSame(plain(before), value)) {
    shared.set(name, shareable(value));
  }
}

/** A value as it stands in the document: a record as a map, anything else as it is. */
function shareable(value: unknown): unknown {
  if (!isRecord(value)) return value;
  const fields = Object.entries(value).filter(([, each]) => each !== undefined);
  return new Y.Map(fields.map(([name, each]) => [name, shareable(each)]));
}

// ---- Orders

/** Makes the list these ids, leaving as many as possible where they are. */
export function syncCollabArrayOrder(array: Y.Array<string>, ids: readonly string[]): void {
  const now = array.toArray();
  const wanted = new Set(ids);
  for (let at = now.length - 1; at >= 0; at--)
    if (!wanted.has(now[at]!)) {
      array.delete(at);
      now.splice(at, 1);
    }
  for (const [at, id] of ids.entries()) {
    if (now[at] === id) continue;
    const found = now.indexOf(id, at);
    if (found > at) {
      array.delete(found);
      now.splice(found, 1);
    }
    array.insert(at, [id]);
    now.splice(at, 0, id);
  }
  if (now.length > ids.length) array.delete(ids.length, now.length - ids.length);
}

/** Makes the list what everybody reads in it, so that a place in what they see is a place in the list. */
const settleOrder = (array: Y.Array<string>, known: Iterable<string>) =>
  syncCollabArrayOrder(array, readOrder(array, known));

/** Moves the one thing that was moved, if it is one: then others can move something else at the same time. */
function reorder(array: Y.Array<string>, ids: readonly string[]): void {
  const move = detectSingleMove(array.toArray(), ids);
  if (!move) return syncCollabArrayOrder(array, ids);
  removeFrom(array, move.itemId);
  array.insert(ids.indexOf(move.itemId), [move.itemId]);
}

function insertAfter(array: Y.Array<string>, id: string, afterId: string | null): void {
  const place = afterId === null ? 0 : array.toArray().indexOf(afterId) + 1 || array.length;
  array.insert(place, [id]);
}

function removeFrom(array: Y.Array<string>, id: string): void {
  const ids = array.toArray();
  for (let at = ids.length - 1; at >= 0; at--) if (ids[at] === id) array.delete(at);
}

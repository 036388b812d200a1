/*
 * Runs a list of edits over a working copy of a deck's pages and returns the new pages, the ids of
 * those touched and the elements that were left alone. The edits run in order, each on the result
 * of those before it, and a failure thrown midway leaves the caller's pages as they were. Loose
 * fields are merged into the record form, converted to the deck's form and compared with the same
 * conversion of the unedited thing, so that differences alone are taken over. Links and
 * connections are settled once at the end, when the order of the pages is final.
 */
import type { SlideEdit } from "#protocol/api/slide.ts";
import { followConnections } from "#protocol/slides/connections.ts";
import { createElementId, createPageId } from "#protocol/slides/ids.ts";
import { normalizeSlidePageId } from "#protocol/slides/links.ts";
import { fieldsLeftBy } from "#protocol/slides/madeOf.ts";
import type { SlideElement, SlidePage, SlideTheme } from "#protocol/slides/model.ts";
import { sizeWith, updatedElement } from "#protocol/slides/normalize.ts";
import { withBackground } from "#protocol/slides/pageBackground.ts";
import { surroundingsAt } from "#protocol/slides/newPage.ts";
import { withPageLinks } from "#protocol/slides/pageLinks.ts";
import { projectPageToSlidePage, slidePagesToProjectPages } from "#protocol/slides/record.ts";
import { asChartType } from "#protocol/slides/records/charts.ts";
import { projectElementToSlideElement } from "#protocol/slides/records/elements.ts";
import { isSame } from "#protocol/slides/same.ts";
import { withRoomForWords } from "#protocol/slides/tables.ts";
import { isRecord } from "#protocol/values.ts";
import { slideFailure } from "../failures.ts";
import { withFormerLook } from "./formerLook.ts";
import { withFormerCells } from "./ownData.ts";
import { changesInOwnWords, withAnimationIds } from "./ownWords.ts";
import { elementWithInk, pageWithInks } from "./withInks.ts";

type Fields = Readonly<Record<string, unknown>>;

export interface EditedDeck {
  pages: SlidePage[];
  /** Those that the edits are about; others may only have got another number. */
  edited: string[];
  /** Elements in which somebody is writing: what was wanted of them is left undone. */
  busy: string[];
}

/** The deck after an agent's edits, all of them or none. "page-2" means the second one before them. */
export function applyEdits(
  before: readonly SlidePage[],
  edits: readonly SlideEdit[],
  theme: SlideTheme,
  isBusy: (elementId: string) => boolean,
): EditedDeck {
  // A shallow copy is enough because edits put a new page object in a slot and don't change one in
  // place. The end relies on this: it tells touched pages from untouched ones by identity.
  const pages = [...before];
  const busy = new Set<string>();

  for (const edit of edits) {
    if (edit.op === "add_page") {
      const at = placeBehind(edit.after);
      // An empty page goes through the record conversion so that what it takes from its
      // surroundings has the same form as the agent's fields, which then win over it.
      const [around] = slidePagesToProjectPages([{ id: "", elements: [], ...surroundingsAt(pages, at) }]);
      const { background, masterElements, layout } = around!;
      const given = { background, masterElements, layout, ...edit.page };
      const page = projectPageToSlidePage(pageWithInks(given, theme));
      // Checked against the pages as they stand now, so an id freed by an earlier delete_page may
      // be used again.
      const isTaken = pages.some(({ id }) => id === page.id);
      pages.splice(at, 0, isTaken ? { ...page, id: createPageId() } : page);
      continue;
    }
    const at = find(edit.page);
    const page = pages[at]!;
    if (edit.op === "delete_page") {
      // One element in use keeps the whole page: it stays in the deck, and the elements that held
      // it back are reported.
      const written = page.elements.filter(({ id }) => isBusy(id));
      for (const { id } of written) busy.add(id);
      if (written.length === 0) pages.splice(at, 1);
    } else if (edit.op === "move_page") {
      // A page placed behind itself stays put. Without this, it would be taken out first and then
      // not be found as its own anchor.
      if (edit.after && pages[find(edit.after)] === page) continue;
      // Taken out before the new place is looked up, so that the index fits the shortened list.
      // Moving A behind B in A, B, C leaves B, C, where B is at 0, so A goes in at 1: B, A, C.
      pages.splice(at, 1);
      pages.splice(placeBehind(edit.after), 0, page);
    } else if (edit.op === "change_page")
      pages[at] = changePage(page, pageWithInks(edit.fields, theme), theme);
    else if (edit.op === "add_element")
      pages[at] = addElement(page, elementWithInk(edit.element, page, theme));
    else {
      const place = page.elements.findIndex(({ id }) => id === edit.element);
      const element = page.elements[place];
      if (!element) throw slideFailure("ELEMENT_MISSING", { values: { id: edit.element, page: edit.page } });
      // An element in use doesn't fail the batch; it is noted, and the remaining edits go on.
      if (isBusy(element.id)) busy.add(element.id);
      else if (edit.op === "change_element")
        pages[at] = {
          ...page,
          elements: page.elements.with(
            place,
            changeElement(element, changesInOwnWords(element.type, edit.fields)),
          ),
        };
      else pages[at] = withoutElement(page, element.id);
    }
  }
  const known = new Map(before.map((page) => [page.id, page]));
  const linked = withPageLinks(before, pages);
  return {
    pages: pages.map((page, at) => {
      const was = known.get(page.id);
      // The same object means that no edit touched the page, so it takes over its links and skips
      // the work on connections and tables.
      if (was === page) return linked[at]!;
      // an agent that adds a page knows where it will stand
      if (!was) return withRoom(page);
      const elements = followConnections(was.elements, linked[at]!.elements);
      return withRoom({ ...linked[at]!, elements }, was);
    }),
    edited: pages.filter((page) => known.get(page.id) !== page).map(({ id }) => id),
    busy: [...busy],
  };

  function find(reference: string): number {
    // A reference that isn't a page number gives NaN here, which finds nothing in the former
    // pages, and the reference is then tried as an id itself. That is how a page added earlier in
    // the same batch can be named.
    const number = Number(normalizeSlidePageId(reference)?.slice("page-".length));
    // A real id wins over a number. The number is looked up in the former order and the page then
    // found by id: after the first page is deleted, "page-2" still means the same page, now at
    // index 0.
    const id = before.some((page) => page.id === reference) ? reference : before[number - 1]?.id;
    const at = pages.findIndex((page) => page.id === (id ?? reference));
    if (at < 0) throw slideFailure("PAGE_MISSING", { values: { id: reference } });
    return at;
  }

  /** The place behind the page that is named; "" means the first, nothing the last. */
  function placeBehind(after: string | undefined): number {
    return after === undefined ? pages.length : after === "" ? 0 : find(after) + 1;
  }
}

/** Agents say how high a table is before they know what is in it. */
export function withRoom(page: SlidePage, before?: SlidePage): SlidePage {
  const known = new Map(before?.elements.map((element) => [element.id, element]));
  const elements = page.elements.map((element) => {
    if (element.type !== "table") return element;
    const was = known.get(element.id);
    // A table with the same cells and height as before keeps its size. Without a former page
    // nothing is known, so each table is given room.
    return was?.type === "table" && isSame(was.data, element.data) && was.height === element.height
      ? element
      : withRoomForWords(element);
  });
  return { ...page, elements };
}

function addElement(page: SlidePage, loose: Fields): SlidePage {
  const element = projectElementToSlideElement(loose);
  if (!element) throw slideFailure("ELEMENT_KIND_UNKNOWN", { values: { kind: String(loose["type"]) } });
  const isTaken = page.elements.some(({ id }) => id === element.id);
  return { ...page, elements: [...page.elements, isTaken ? { ...element, id: createElementId() } : element] };
}

/** A page without an element, and without what moves it. */
function withoutElement(page: SlidePage, elementId: string): SlidePage {
  const { animations, ...rest } = page;
  const left = animations?.filter(({ elId }) => elId !== elementId) ?? [];
  const elements = page.elements.filter(({ id }) => id !== elementId);
  // With no animations left the field is dropped altogether, not kept as an empty list.
  return { ...rest, elements, ...(left.length > 0 && { animations: left }) };
}

function changeElement(element: SlideElement, loose: Fields): SlideElement {
  const isTable = element.type === "table" && Array.isArray(loose["data"]);
  const fields = isTable
    ? { ...loose, data: withFormerCells(loose["data"] as unknown[][], element.data) }
    : loose;
  // The id comes last, so an edit can't give an element another one.
  const next = projectElementToSlideElement({ ...merge(element, fields), id: element.id });
  if (!next) throw slideFailure("ELEMENT_KIND_UNKNOWN", { values: { kind: String(fields["type"]) } });
  // Once the kind has changed there is no common set of fields to compare, so the new element
  // stands as converted.
  if (next.type !== element.type) return next;
  // The unedited element takes the same conversion, so whatever the conversion itself alters
  // appears on both sides and isn't mistaken for a change.
  const own = projectElementToSlideElement({ ...element })!;
  const changed = takeChanges(element, own, withFormerLook(next, own, fields));
  // New data in the edit is taken as it comes; without it, the existing chart is carried over to
  // the new type.
  if (element.type === "chart" && next.type === "chart" && next.chartType !== element.chartType)
    return fields["data"] ? changed : updatedElement(changed, asChartType(element, next.chartType));
  // When just one side is given, sizeWith works out the size from the former element and that
  // side. With both given, both stand; null doesn't count as given.
  const sides = (["width", "height"] as const).filter((side) => fields[side] != null);
  return sides.length === 1 ? { ...changed, ...sizeWith(element, sides[0]!, changed[sides[0]!]) } : changed;
}

function changePage(page: SlidePage, fields: Fields, theme: SlideTheme): SlidePage {
  const [record] = slidePagesToProjectPages([page]);
  // elements have edits of their own
  const { elements: _elements, id: _id, background, ...own } = withAnimationIds(fields);
  const next = projectPageToSlidePage({ ...merge(record!, own), id: page.id, elements: page.elements });
  const changed = { ...takeChanges(page, projectPageToSlidePage(record!), next), elements: page.elements };
  // Only a missing background leaves the old one alone; null goes on to the conversion below.
  if (background === undefined) return changed;
  // of another kind, nothing of the one before has a meaning
  return withBackground(changed, projectPageToSlidePage({ background }).background, theme);
}

/** Takes over only what an edit has changed, so that nothing else is written as this version would write it. */
function takeChanges<Thing extends object>(thing: Thing, before: Thing, after: Thing): Thing {
  const changed = { ...thing } as Record<string, unknown>;
  const [was, is] = [before as Fields, after as Fields];
  // Names from both sides are needed, as a field that the edit took away is found only in the
  // former one.
  for (const name of new Set([...Object.keys(was), ...Object.keys(is)])) {
    if (isSame(was[name], is[name])) continue;
    if (is[name] === undefined) delete changed[name];
    else changed[name] = is[name];
  }
  return changed as Thing;
}

/**
 * A record within another is changed field by field, and null takes something away. What was made of the former values goes
 * with them.
 */
function merge(thing: object, fields: Fields): Fields {
  const merged: Record<string, unknown> = { ...thing };
  const changes: Record<string, unknown> = {};
  for (const [name, value] of Object.entries(fields)) {
    const camel = name.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase());
    // An exact name comes first, then its camel case if the record has that: "font_size" changes
    // an existing "fontSize", but stays as written where neither is there.
    const own = name in merged ? name : camel in merged ? camel : name;
    const now = merged[own];
    // the words of a shape stand beside how they look
    const given = own === "text" && typeof value === "string" && isRecord(now) ? { content: value } : value;
    merged[own] = changes[own] = isRecord(given) && isRecord(now) ? merge(now, given) : given;
  }
  // The changes are listed under the names they ended up with, beside the former values, to find
  // which derived fields no longer hold.
  for (const name of fieldsLeftBy(changes, { ...thing })) delete merged[name];
  return merged;
}

/*
 * Joins a deck's store to a Yjs document in both directions, with `known` as the last deck both
 * sides agree on. A change in the store is compared with `known`, and the differences are written
 * in one transaction marked with the pane's origin. Other changes are noted by the observers, read
 * once after the transaction and handed to the store. Undo and redo write without that mark, so
 * they reach the deck by the same way as edits of others.
 */
import type { Doc, Transaction, YEvent, YMapEvent } from "yjs";
import { diffPages, pushElementChanges, pushPageFieldChanges } from "#protocol/slides/diff.ts";
import {
  editSlideDocument,
  placesOfFiles,
  readMeta,
  readPage,
  readPageOrder,
  readPages,
  slideDocument,
  type SlideDocumentEdits,
  type SlideDocumentMeta,
  withStoredFiles,
} from "#protocol/slides/document.ts";
import type { Presentation, SlidePage } from "#protocol/slides/model.ts";
import { projectToPresentation } from "#protocol/slides/record.ts";
import { isSame } from "#protocol/slides/same.ts";
import type { Deck } from "../store/deck.ts";
import { madeHere } from "../store/elements.ts";
import { JOINING } from "./joinWords.ts";
import { followSteps } from "./steps.ts";

/**
 * Keeps the deck of a pane equal to the document in which everybody edits it, until the returned function is called. What
 * the person does gets into the document in the same moment; of what others do, only the elements that they touch become
 * new objects. `mayEdit` is asked at each edit: one that isn't allowed goes back.
 */
export function bindDeck(
  { store, history }: Deck,
  document: Doc,
  { projectId, mayEdit }: { projectId: string; mayEdit(): boolean },
): () => void {
  const { pages, pageOrder, meta, files } = slideDocument(document);
  /** Marks what comes from this pane in the document: another one may show the same deck. */
  const origin = {};
  /** What both have. */
  let known = readDeck(document, projectId);

  const shown = store.getState().presentation;
  if (shown?.id === projectId) store.getState().applyRemote(withKnownPages(known.pages, shown.pages), known);
  else store.getState().setPresentation(known);
  // The store may hold another object than it was given, and the listener below compares by
  // identity. It subscribes after this, so the first filling isn't taken for an edit.
  known = store.getState().presentation!;

  // ---- From here

  const endStore = store.subscribe(() => {
    const { presentation, applyRemote } = store.getState();
    if (!presentation || presentation === known) return;
    const before = known;
    const isEdit = !isSameDeck(before, presentation);
    // `known` stays as it was. Putting the old pages back calls this listener again if the store
    // makes a new object, and it then finds an equal deck and just takes that object over.
    if (isEdit && !mayEdit()) return applyRemote(before.pages, before);
    // Has to come before the transaction, because `take` may run at its end and builds on `known`.
    // With the old one it would drop this edit from the deck.
    known = presentation;
    if (!isEdit) return;
    document.transact(() => pushDeck(editSlideDocument(document), before, presentation, document), origin);
    steps.note(before.pages, presentation.pages);
  });

  // ---- From others

  /** Pages in which something was changed, each with the elements in question; undefined for all of them. */
  const touched = new Map<string, Set<string> | undefined>();
  let isTouched = false;

  const notePages = (events: YEvent<never>[], transaction: Transaction) => {
    if (transaction.origin === origin) return;
    isTouched = true;
    for (const event of events) {
      // The path starts at `pages`: empty for the map itself, then page id, field and element id.
      // A change inside element e of page two has the path two, elements, e, and marks e alone. A
      // change of a page's own field marks the page with no elements.
      const [pageId, part, elementId] = event.path as string[];
      const keys = event.changes.keys as ReadonlyMap<string, unknown>;
      if (pageId === undefined) for (const id of keys.keys()) touched.set(id, undefined);
      else if (part === undefined && keys.has("elements")) touched.set(pageId, undefined);
      else {
        if (!touched.has(pageId)) touched.set(pageId, new Set());
        const ids = part === "elements" ? (elementId === undefined ? keys.keys() : [elementId]) : [];
        for (const id of ids) touched.get(pageId)?.add(id);
      }
    }
  };
  // The origin doesn't matter here: a changed file entry alters what is read for an element
  // without any change in the element itself, so even this pane's own change has to be read back.
  const noteFiles = ({ keysChanged }: YMapEvent<string>) => {
    isTouched = true;
    for (const [pageId, ids] of placesOfFiles(document, keysChanged))
      if (!touched.has(pageId)) touched.set(pageId, new Set(ids));
      else for (const id of ids) touched.get(pageId)?.add(id);
  };
  const noteRest = (_event: unknown, transaction: Transaction) => {
    if (transaction.origin !== origin) isTouched = true;
  };

  // Yjs calls the observers before afterTransaction, so all notes of a transaction are in by now
  // and the store is told once.
  const take = ({ origin: from }: Transaction) => {
    if (!isTouched) return;
    isTouched = false;
    const before = new Map(known.pages.map((page) => [page.id, page]));
    const next = readPageOrder(document).map((id) => {
      const page = before.get(id);
      if (page && !touched.has(id)) return page;
      // An empty set still gives a map, so all elements are kept. Undefined gives none, and
      // `asItWas` then finds nothing to keep.
      const elements = touched.get(id) && new Map(page?.elements.map((element) => [element.id, element]));
      const asItWas = (elementId: string) =>
        touched.get(id)?.has(elementId) ? undefined : elements?.get(elementId);
      const read = readPage(id, pages.get(id)!, asItWas);
      // with more words they may need more room
      if (from === JOINING) for (const each of read.elements) if (each !== asItWas(each.id)) madeHere(each);
      return read;
    });
    touched.clear();
    const fields = fieldsIn(readMeta(document), known);
    // Has to come before applyRemote, whose change calls the store's listener: that finds a deck
    // equal to `known` and writes nothing back.
    known = { ...known, ...fields, pages: next };
    store.getState().applyRemote(next, fields);
  };

  pages.observeDeep(notePages as never);
  files.observe(noteFiles);
  pageOrder.observe(noteRest);
  meta.observeDeep(noteRest);
  document.on("afterTransaction", take);
  const steps = followSteps(
    { store, history },
    {
      mayEdit,
      asStored: (before) => withStoredFiles(document, before),
      // Runs without `origin`, so the observers note the change and `take` brings it into the
      // deck. With it, the document would change while the deck stayed behind.
      write: (next) =>
        document.transact(() => pushPages(editSlideDocument(document), known.pages, next, document)),
    },
  );

  return () => {
    steps.end();
    endStore();
    pages.unobserveDeep(notePages as never);
    files.unobserve(noteFiles);
    pageOrder.unobserve(noteRest);
    meta.unobserveDeep(noteRest);
    document.off("afterTransaction", take);
  };
}

// ---- Reading

function readDeck(document: Doc, projectId: string): Presentation {
  const empty = { ...projectToPresentation({}, projectId), name: "" };
  return { ...empty, ...fieldsIn(readMeta(document), empty), pages: readPages(document) };
}

type DeckFields = Pick<Presentation, "name" | "theme" | "canvasWidth" | "canvasHeight" | "preset" | "fonts">;

/** What the deck has beside its pages; the same objects where nothing is different. */
function fieldsIn({ name, theme, canvas, fonts }: SlideDocumentMeta, before: DeckFields): DeckFields {
  return {
    name: name ?? before.name,
    theme: !theme || isSame(theme, before.theme) ? before.theme : theme,
    canvasWidth: canvas?.width ?? before.canvasWidth,
    canvasHeight: canvas?.height ?? before.canvasHeight,
    preset: canvas?.preset ?? before.preset,
    ...(fonts && { fonts: isSame(fonts, before.fonts) ? before.fonts! : fonts }),
  };
}

/** Pages with the objects that are known already. After a reload most are as they were, and needn't be drawn anew. */
function withKnownPages(pages: readonly SlidePage[], before: readonly SlidePage[]): SlidePage[] {
  const known = new Map(before.map((page) => [page.id, page]));
  return pages.map((page) => (isSame(known.get(page.id), page) ? known.get(page.id)! : page));
}

// ---- Writing

function pushDeck(edits: SlideDocumentEdits, before: Presentation, next: Presentation, document: Doc): void {
  pushPages(edits, before.pages, next.pages, document);
  const { name, theme, canvasWidth: width, canvasHeight: height, preset, fonts } = next;
  // Size and preset are written as one entry, so a new width alone sends all three. Both objects
  // are made afresh, hence the comparison by value.
  const canvas = { width, height, preset };
  const canvasBefore = { width: before.canvasWidth, height: before.canvasHeight, preset: before.preset };
  edits.updateMeta({
    ...(name !== before.name && { name }),
    ...(theme !== before.theme && { theme }),
    ...(fonts && fonts !== before.fonts && { fonts }),
    ...(!isSame(canvas, canvasBefore) && { canvas }),
  });
}

function pushPages(
  edits: SlideDocumentEdits,
  before: readonly SlidePage[],
  next: readonly SlidePage[],
  document: Doc,
): void {
  const { added, removed, changed } = diffPages(before, next);
  for (const id of removed) edits.deletePage(id);
  const isNew = new Set<SlidePage>(added);
  // Goes from first to last, so that a page's predecessor is there already: for one, A, B with A
  // and B new, A goes after one and B after A. A new first page gets null.
  for (const [at, page] of next.entries()) if (isNew.has(page)) edits.addPage(page, next[at - 1]?.id ?? null);
  const pageOf = new Map(before.map((page) => [page.id, page]));
  for (const page of changed) {
    const old = pageOf.get(page.id)!;
    pushElementChanges(edits, page.id, old.elements, page.elements);
    pushPageFieldChanges(edits, page, old);
  }
  const order = next.map(({ id }) => id);
  if (!isSame(readPageOrder(document), order)) edits.reorderPages(order);
}

/**
 * Pages are compared by identity, so an edit has to make a new page object; one changed in place
 * wouldn't get into the document. The other fields are compared by value.
 */
const isSameDeck = (one: Presentation, other: Presentation) =>
  one.pages.length === other.pages.length &&
  one.pages.every((page, at) => page === other.pages[at]) &&
  isSame(fieldsOf(one), fieldsOf(other));

const fieldsOf = ({ pages: _pages, ...fields }: Presentation) => fields;

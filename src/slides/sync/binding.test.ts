/*
 * Checks that decks bound to Yjs documents stay equal to them and to each other, and that undo
 * takes back a person's own steps without harming what others did. The windows live in memory,
 * with no server between them. Their documents exchange states when a test calls `meet`, so edits
 * made between two calls are concurrent. Tests act through the store or write straight into a
 * document, then compare the deck's pages with what is expected.
 */
import { expect, it } from "vitest";
import { applyUpdate, Doc, encodeStateAsUpdate } from "yjs";
import { readPages, replaceAddress, writePages } from "#protocol/slides/document.ts";
import type { SlideImageElement } from "#protocol/slides/model.ts";
import { projectElementToSlideElement } from "#protocol/slides/records/elements.ts";
import { chance, randomElement, randomPage } from "#protocol/slides/testing.ts";
import { createDeck, type Deck } from "../store/deck.ts";
import { bindDeck } from "./binding.ts";
import { refuse } from "./pictures.ts";

/** Windows with a deck each, whose documents hear each other once `meet` is called. */
function openWindows(count: number, mayEdit = () => true) {
  // The pages are written once and copied as an update, so that all documents share the same Yjs
  // items. Were they written into each document separately, unrelated pages would meet under one
  // key, and merging would drop all but one.
  const first = new Doc();
  const random = chance(3);
  const filled = { ...randomPage(random), elements: [randomElement(random), randomElement(random)] };
  writePages(first, {
    changed: [
      { id: "one", elements: [] },
      { ...filled, id: "two" },
    ],
  });
  const windows = Array.from({ length: count }, () => {
    const document = new Doc();
    applyUpdate(document, encodeStateAsUpdate(first));
    const deck = createDeck();
    const end = bindDeck(deck, document, { projectId: "d", mayEdit });
    return { document, deck, end };
  });
  // One round is enough, as each document takes in the states of all windows. Its own state
  // changes nothing in it. The origin "far" differs from the binding's own object, so the decks
  // take these updates as somebody else's.
  const meet = () => {
    for (const { document } of windows)
      for (const other of windows) applyUpdate(document, encodeStateAsUpdate(other.document), "far");
  };
  return { windows, meet };
}

const stateOf = ({ store }: Deck) => store.getState();
const pagesOf = (deck: Deck) => stateOf(deck).presentation!.pages;

it("keeps every window's deck equal to the document through hundreds of edits, undone and redone by all", () => {
  const random = chance(11);
  const { windows, meet } = openWindows(3);
  const act = ({ store, history }: Deck) => {
    const deck = store.getState();
    const at = random.upTo(Math.max(0, deck.pageCount() - 1));
    deck.setCurrentPage(at);
    const ids = deck.currentPage()?.elements.map(({ id }) => id) ?? [];
    const id = ids.length > 0 ? random.one(ids) : "none";
    history.getState().pushSnapshot(pagesOf({ store, history }));
    random.one([
      () => deck.addElement(randomElement(random)),
      () => deck.updateElement(id, { x: random.upTo(900), name: random.maybe("Sun") }),
      () => deck.deleteElements([id]),
      () => deck.bringToFront(id),
      () => deck.duplicateElements([id]),
      () => deck.addPage(at),
      () => deck.duplicatePage(at),
      () => deck.deletePage(at),
      () => deck.reorderPages(at, random.upTo(deck.pageCount() - 1)),
      () => deck.updatePageRemark(at, random.one(["", "Say this"])),
      () => void history.getState().undo(pagesOf({ store, history })),
      () => void history.getState().undo(pagesOf({ store, history })),
      () => void history.getState().redo(pagesOf({ store, history })),
    ])();
  };
  for (let round = 0; round < 400; round++) {
    const { deck, document } = random.one(windows);
    act(deck);
    // Holds before any exchange, since the binding writes an edit into its document within the
    // same call.
    expect(pagesOf(deck)).toEqual(readPages(document));
    // whoever takes something back leaves nothing without its place
    expect(pagesOf(deck).flatMap(({ elements }) => elements.filter(({ x }) => x === undefined))).toEqual([]);
    // Exchanging in some rounds alone lets the windows drift apart, so that deletions, moves and
    // undone steps of several rounds have to merge.
    if (random.upTo(4) === 0) meet();
  }
  meet();
  for (const { deck } of windows) expect(pagesOf(deck)).toEqual(pagesOf(windows[0]!.deck));
});

it("draws only anew what somebody else has touched, and counts none of it as this person's edits", () => {
  const { windows, meet } = openWindows(2);
  const [mine, other] = [windows[0]!.deck, windows[1]!.deck];
  const [first, second] = pagesOf(mine);
  const [moved, still] = second!.elements;
  stateOf(other).setCurrentPage(1);
  stateOf(other).updateElement(moved!.id, { x: 7 });
  meet();
  // toBe compares by identity: an untouched page has to be the same object, not an equal copy, and
  // so does the unmoved element on the touched page.
  expect(pagesOf(mine)[0]).toBe(first);
  expect(pagesOf(mine)[1]!.elements[0]).toMatchObject({ x: 7 });
  expect(pagesOf(mine)[1]!.elements[1]).toBe(still);
  expect(stateOf(mine)).toMatchObject({ isDirty: false, saveStatus: "idle" });
  expect(mine.history.getState().canUndo()).toBe(false);
});

it("takes back what this person did alone, and leads them to where that was", () => {
  const { windows, meet } = openWindows(2);
  const [mine, other] = [windows[0]!.deck, windows[1]!.deck];
  const [moved, others] = pagesOf(mine)[1]!.elements;
  const undo = () => mine.history.getState().undo(pagesOf(mine));
  stateOf(mine).setCurrentPage(1);
  stateOf(mine).selectElements([moved!.id]);
  stateOf(mine).updateElement(moved!.id, { x: 500 });
  // The snapshot cuts the two moves into two steps: the first undo gives back y and leaves x at
  // 500, the second gives back x.
  mine.history.getState().pushSnapshot(pagesOf(mine));
  stateOf(mine).updateElement(moved!.id, { y: 400 });
  // Leaving the page gives the check after the undo something to prove: it has to lead from index
  // 0 back to 1, with the element selected.
  stateOf(mine).setCurrentPage(0);
  meet();
  stateOf(other).setCurrentPage(1);
  stateOf(other).updateElement(others!.id, { x: 3 });
  meet();

  undo();
  expect(pagesOf(mine)[1]!.elements).toMatchObject([{ x: 500, y: moved!.y }, { x: 3 }]);
  expect(stateOf(mine)).toMatchObject({ currentPageIndex: 1, selectedElementIds: [moved!.id] });
  undo();
  expect(pagesOf(mine)[1]!.elements).toMatchObject([{ x: moved!.x }, { x: 3 }]);
  expect(mine.history.getState().canUndo()).toBe(false);
  stateOf(other).deletePage(1);
  meet();
  mine.history.getState().redo(pagesOf(mine));
  expect(pagesOf(mine)).toHaveLength(1);
});

// After the name come what the element has at first, what window one sets, what the other sets
// after hearing of it, and what must remain once window one has undone. In the colour row, one
// sets fill blue and x 5, then the other sets green. Undoing returns x to 0 but keeps green, as
// the blue is no longer there to take back.
it.each<[string, object, object, object, object]>([
  [
    "words, and leaves those of others among them",
    { content: "<p>Plan</p>" },
    { content: "<p>Plan for May</p>" },
    { content: "<p>Our plan: Plan for May</p>" },
    { content: "<p>Our plan: Plan</p>" },
  ],
  [
    "a colour that somebody else has changed since",
    { fill: "red" },
    { fill: "blue", x: 5 },
    { fill: "green" },
    { fill: "green", x: 0 },
  ],
  [
    "one cell of a table that has grown",
    { data: [[{ id: "a", text: "Pier" }]] },
    { data: [[{ id: "a", text: "Port" }]] },
    { data: [[{ id: "a", text: "Port" }], [{ id: "b", text: "Mole" }]] },
    { data: [[{ id: "a", text: "Pier" }], [{ id: "b", text: "Mole" }]] },
  ],
])("takes back %s", (_, before, mine, others, undone) => {
  const { windows, meet } = openWindows(2);
  const [one, other] = [windows[0]!.deck, windows[1]!.deck];
  const type = "data" in before ? "table" : "content" in before ? "text" : "shape";
  // Written past the store, so the deck takes it as coming from elsewhere, and the undo below has
  // just the edit by `mine` to take back.
  writePages(windows[0]!.document, {
    changed: [{ id: "one", elements: [{ id: "e", type, x: 0, ...before } as never] }],
  });
  meet();
  stateOf(one).updateElement("e", mine);
  meet();
  stateOf(other).updateElement("e", others);
  meet();
  const element = () => pagesOf(other)[0]!.elements[0];
  const both = element();
  one.history.getState().undo(pagesOf(one));
  meet();
  expect(element()).toMatchObject(undone);
  one.history.getState().redo(pagesOf(one));
  meet();
  expect(element()).toEqual(both);
});

it("takes back a new page beside that of somebody else, and has all pages named by their numbers again", () => {
  const { windows, meet } = openWindows(2);
  const [one, other] = [windows[0]!.deck, windows[1]!.deck];
  const content = (number: number) =>
    `<p><a href="#page-2">See</a> <span data-page-number="true">${number}</span></p>`;
  writePages(windows[0]!.document, {
    changed: [{ id: "two", elements: [{ id: "e", type: "text", x: 0, content: content(2) } as never] }],
  });
  meet();
  for (const deck of [one, other]) {
    stateOf(deck).addPage(0);
    meet();
  }
  // Page "two" is number 2 at first and 4 after both additions. Undoing one of them makes it 3,
  // and its link and shown number must follow, although nobody edited its text.
  one.history.getState().undo(pagesOf(one));
  meet();
  expect(pagesOf(other)).toHaveLength(3);
  expect(pagesOf(other)[2]!.elements).toMatchObject([{ content: content(3).replace("page-2", "page-3") }]);
});

it("puts back what somebody does who may only read", () => {
  const { windows } = openWindows(1, () => false);
  const { deck, document } = windows[0]!;
  const before = readPages(document);
  // The store carries out the deletion first. The binding's listener then puts the known pages
  // back within the same call, so the checks need no waiting.
  stateOf(deck).deletePage(1);
  stateOf(deck).updatePresentationMeta({ name: "Mine" });
  expect(pagesOf(deck)).toEqual(before);
  expect(stateOf(deck).presentation!.name).toBe("");
  expect(readPages(document)).toEqual(before);
});

const file = (id: string) => `norvane-file://asset/${id}`;
const [OLD, NEW, WAITING] = [file("old"), file("new"), file("local:new")];
const frame = { x: 10, y: 20, width: 300, height: 200, rotate: 0, opacity: 1, locked: false };
const photo: SlideImageElement = {
  ...frame,
  id: "photo",
  type: "image",
  src: OLD,
  altText: "Harbour",
  fixedRatio: true,
};
const behind = (src: string) => ({ type: "image", image: { src, size: "cover" } }) as const;

type Steps = Record<"replace" | "remove" | "upload" | "refuse" | "undo" | "redo" | "choose", () => void>;

// After the name come the steps in order, the elements expected before the table, and the expected
// background, which is OLD where none is given. In the second row redo has to give NEW though the
// step was made with WAITING, because the address was exchanged while the step lay undone.
it.each<[string, (steps: Steps) => void, Partial<SlideImageElement>[], string?]>([
  ["replaced, stored, taken back", (does) => (does.replace(), does.upload(), does.undo()), [photo]],
  [
    "replaced, taken back, stored, and replaced again",
    (does) => (does.replace(), does.undo(), does.upload(), does.redo()),
    [{ src: NEW }],
  ],
  [
    "deleted while it was stored, and brought back",
    (does) => (does.replace(), does.remove(), does.upload(), does.undo()),
    [{ src: NEW }],
  ],
  ["refused: the former one is back", (does) => (does.replace(), does.refuse()), [photo]],
  [
    "behind the page: the former one is back",
    (does) => (does.choose(), does.upload(), does.undo()),
    [photo],
    OLD,
  ],
])("a picture's way to the server is nobody's step: %s", (_, act, elements, background = OLD) => {
  const { windows } = openWindows(2);
  const [{ deck, document }] = windows as [(typeof windows)[0]];
  const table = projectElementToSlideElement({ id: "table", type: "table", data: [["Pier"]] })!;
  writePages(document, { changed: [{ id: "one", elements: [photo, table], background: behind(OLD) }] });
  const { history } = deck;
  // A person's edits get a snapshot first and so become steps. `upload` and `refuse` write into
  // the document without one, so a single undo has to pass over them to the person's last edit.
  const step = (edit: () => void) => () => {
    history.getState().pushSnapshot(pagesOf(deck));
    edit();
  };
  // `replace` also clears altText, so getting `photo` back shows that the whole edit is reverted
  // and not the address alone.
  act({
    replace: step(() => stateOf(deck).updateElement("photo", { src: WAITING, altText: undefined })),
    remove: step(() => stateOf(deck).deleteElements(["photo"])),
    choose: step(() => stateOf(deck).updatePageBackground(0, behind(WAITING))),
    upload: () => replaceAddress(document, WAITING, NEW),
    refuse: () => refuse(document, WAITING, photo),
    undo: () => void history.getState().undo(pagesOf(deck)),
    redo: () => void history.getState().redo(pagesOf(deck)),
  });
  expect(pagesOf(deck)[0]).toMatchObject({ elements: [...elements, table], background: behind(background) });
  expect(readPages(document)).toEqual(pagesOf(deck));
});

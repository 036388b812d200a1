/*
 * Tries out slide decks that several people edit in Yjs documents of their own. Each document
 * plays one person: write turns the difference between two page lists into edits, meet exchanges
 * what the documents lack, and readPages shows what a person then sees. A long random run checks
 * that all agree in the end, and smaller cases set up single conflicts by editing two documents
 * between two meetings. The last ones check moves, lists of ids and the save diff without a second
 * person.
 */
import { expect, it } from "vitest";
import * as Y from "yjs";
import { detectSingleMove, diffPages, pushElementChanges, pushPageFieldChanges } from "./diff.ts";
import {
  editSlideDocument,
  readMeta,
  readOrder,
  readPageOrder,
  readPages,
  slideDocument,
  syncCollabArrayOrder,
  writePages,
} from "./document.ts";
import type { SlideElement, SlidePage, SlideTableElement } from "./model.ts";
import { normalizeSlideElement } from "./normalize.ts";
import { projectElementToSlideElement } from "./records/elements.ts";
import { isSame } from "./same.ts";
import { computeSlideSaveDiff } from "./saveDiff.ts";
import { chance, type Chance, randomDeck, randomElement, randomPage } from "./testing.ts";

/** Writes what differs between two states, as an open editor does. */
function write(document: Y.Doc, previous: readonly SlidePage[], next: readonly SlidePage[]) {
  const edits = editSlideDocument(document);
  const before = new Map(previous.map((page) => [page.id, page]));
  const { added, removed, changed, orderChanged } = diffPages(previous, next);
  // One transaction, so that a whole step reaches others as one update and nobody sees half of it.
  document.transact(() => {
    for (const id of removed) edits.deletePage(id);
    // The added pages come in the order of next, so the page before is already there, either from
    // earlier or from the last round of this loop.
    for (const page of added) edits.addPage(page, next[next.indexOf(page) - 1]?.id ?? null);
    for (const page of changed) {
      pushElementChanges(edits, page.id, before.get(page.id)!.elements, page.elements);
      pushPageFieldChanges(edits, page, before.get(page.id)!);
    }
    // Last, when all pages it names exist. Adding or removing a page also leads here, as lists of
    // different length count as another order.
    if (orderChanged) edits.reorderPages(next.map(({ id }) => id));
  });
}

function meet(...documents: Y.Doc[]) {
  // One pass is enough, since each document hands all it holds to every other. The state vector
  // limits an update to what the receiver lacks.
  for (const from of documents)
    for (const to of documents) Y.applyUpdate(to, Y.encodeStateAsUpdate(from, Y.encodeStateVector(to)));
}

/** Something that a person might do next. */
function somethingElse(random: Chance, pages: readonly SlidePage[]): SlidePage[] {
  const { one, upTo } = random;
  const page = one(pages);
  const at = pages.indexOf(page);
  const { elements } = page;
  // Undefined on an empty page: then no element matches below, and removing or changing one leaves
  // the page as it was.
  const element = elements.length > 0 ? one(elements) : undefined;
  const place = upTo(elements.length);
  // Copies the list instead of changing it, because write still compares the new pages with the
  // old ones.
  const put = (changed: SlideElement[]) => pages.with(at, { ...page, elements: changed });
  // Functions, so that only the chosen one draws further random values.
  const doings = [
    () => pages.toSpliced(upTo(pages.length), 0, randomPage(random)),
    () => (pages.length > 1 ? pages.toSpliced(at, 1) : [...pages]),
    () => pages.toSpliced(at, 1).toSpliced(upTo(pages.length - 1), 0, page),
    () => pages.with(at, { ...randomPage(random), id: page.id, elements }),
    () => put(elements.toSpliced(place, 0, randomElement(random))),
    () => put(elements.filter((each) => each !== element)),
    () => put(element ? elements.filter((each) => each !== element).toSpliced(place, 0, element) : elements),
    () => put(elements.map((each) => (each === element ? { ...randomElement(random), id: each.id } : each))),
  ];
  return one(doings)();
}

it("holds what an editor holds after each step, and the same for everybody in the end", () => {
  for (let seed = 0; seed < 20; seed++) {
    const random = chance(seed);
    const documents = [new Y.Doc(), new Y.Doc(), new Y.Doc()];
    // Only the first document is filled and the others receive its content. Filled one by one,
    // they would hold separate insertions of the same pages, which Yjs can't tell to be one.
    writePages(documents[0]!, { changed: randomDeck(random).pages });
    meet(...documents);
    for (let step = 0; step < 120; step++) {
      const document = random.one(documents);
      const before = readPages(document);
      // somethingElse needs a page to start from. It never removes the last one, but a merge can:
      // of two pages, each person removes a different one.
      if (before.length === 0) write(document, before, [randomPage(random)]);
      else {
        const next = somethingElse(random, before);
        write(document, before, next);
        // Read before any meeting, so that only this document's own edits count. Seed and step
        // tell where a failing run went wrong.
        expect(readPages(document), `seed ${seed}, step ${step}`).toEqual(next);
      }
      // Both draws may hit the same document, and then nothing is exchanged.
      if (random.upTo(5) === 0) meet(random.one(documents), random.one(documents));
    }
    meet(...documents);
    const [first, ...others] = documents.map(readPages);
    for (const other of others) expect(other, `seed ${seed}`).toEqual(first);
  }
});

const element = (fields: object) => normalizeSlideElement(projectElementToSlideElement({ ...fields })!);

/**
 * Two documents with the same page. An edit stays in its document until both meet, and elements
 * reads the first one only, so edits of the other show there after a meeting.
 */
function openTwice(elements: SlideElement[]) {
  const [one, other] = [new Y.Doc(), new Y.Doc()];
  writePages(one, { changed: [{ id: "p", elements }] });
  meet(one, other);
  const edit = (document: Y.Doc, id: string, change: (element: never) => object) => {
    const pages = readPages(document);
    const changed = pages[0]!.elements.map((each) =>
      each.id === id ? { ...each, ...change(each as never) } : each,
    );
    write(document, pages, [{ ...pages[0]!, elements: changed as SlideElement[] }]);
  };
  return { one, other, edit, elements: () => readPages(one)[0]!.elements };
}

it("loses no cell when two people fill in a table, add rows and add columns at once", () => {
  const rows = [
    [
      { id: "a1", text: "" },
      { id: "a2", text: "" },
    ],
    [
      { id: "b1", text: "" },
      { id: "b2", text: "" },
    ],
  ];
  const { one, other, edit, elements } = openTwice([element({ id: "t", type: "table", data: rows })]);
  const words = () =>
    (elements()[0] as SlideTableElement).data.map((row) => row.map(({ text }) => text).join("|"));
  const type =
    (text: string, row: number, column: number) =>
    ({ data }: SlideTableElement) => ({
      data: data.with(row, data[row]!.with(column, { ...data[row]![column]!, text })),
    });
  // The diff hands over data as a whole, with the other person's cell still empty in it. Both
  // words survive only if updateElement writes no more than the cells that differ.
  edit(one, "t", type("Ann", 0, 0));
  edit(other, "t", type("Bob", 1, 1));
  meet(one, other);
  expect(words()).toEqual(["Ann|", "|Bob"]);

  const added = (id: string, text: string) => ({ id, text });
  edit(one, "t", ({ data }: SlideTableElement) => ({
    data: data.toSpliced(1, 0, [added("n1", "row"), added("n2", "")]),
  }));
  edit(other, "t", ({ data }: SlideTableElement) => ({
    data: data.map((row, at) => row.toSpliced(1, 0, added(`c${at}`, "column"))),
  }));
  meet(one, other);
  // The new row knows two columns and the new column two rows. The cell where they cross was made
  // by nobody and reads as empty text, hence three cells in "row||".
  expect(words()).toEqual(["Ann|column|", "row||", "|column|Bob"]);
  expect(readPages(other)).toEqual(readPages(one));
});

it("lets two people change one element, and a deletion wins", () => {
  const box = element({ id: "box", type: "shape", fill: "#ff0000", outline: { color: "#000000", width: 1 } });
  const { one, other, edit, elements } = openTwice([box, element({ id: "gone", type: "text" })]);
  // Both updates carry a full outline, but only what differs from the box counts: the colour from
  // here, the width from the other.
  edit(one, "box", () => ({ x: 40, outline: { style: "solid", color: "#00ff00", width: 1 } }));
  edit(other, "box", () => ({ fill: "#0000ff", outline: { style: "solid", color: "#000000", width: 5 } }));
  edit(one, "gone", () => ({ content: "<p>Still here?</p>" }));
  editSlideDocument(other).removeElement("p", "gone");
  meet(one, other);
  expect(elements()).toEqual([
    { ...box, x: 40, fill: "#0000ff", outline: { style: "solid", color: "#00ff00", width: 5 } },
  ]);
});

it("keeps each page once when two people move it at the same moment", () => {
  const [one, other] = [new Y.Doc(), new Y.Doc()];
  writePages(one, { changed: ["a", "b", "c", "d"].map((id) => ({ id, elements: [] })) });
  meet(one, other);
  editSlideDocument(one).reorderPages(["b", "c", "d", "a"]);
  editSlideDocument(other).reorderPages(["b", "c", "a", "d"]);
  meet(one, other);
  // Both moves take out the old "a" and put in a new one, so the merged list holds it twice: five
  // entries for four pages. Reading has to leave out the second.
  expect(slideDocument(one).pageOrder.length).toBe(5);
  expect(readPageOrder(one)).toEqual(readPageOrder(other));
  expect(readPageOrder(one).toSorted()).toEqual(["a", "b", "c", "d"]);
  // The unknown x is dropped and b is taken once. Ids that the order lacks follow sorted, so a
  // comes before c although c was given first.
  expect(readOrder(["x", "b", "b"], ["c", "b", "a"])).toEqual(["b", "a", "c"]);
});

it("leaves what newer versions have written where whole pages are saved", () => {
  const document = new Y.Doc();
  const [low, high] = [element({ id: "low", type: "text" }), element({ id: "high", type: "text" })];
  // A type and, below, a field that this code doesn't know.
  const hologram = { ...low, id: "new", type: "hologram" } as unknown as SlideElement;
  const glowing: SlideElement = Object.assign({ ...high }, { glow: 3 });
  writePages(document, {
    changed: [
      { id: "p", elements: [low, hologram, glowing] },
      { id: "q", elements: [] },
    ],
  });
  const steps = new Array<unknown>();
  document.on("update", (update) => steps.push(update));

  writePages(document, { changed: [{ id: "p", elements: [low, high] }] });
  // The saved page lacks the hologram and the glow, yet that is no wish to delete them: not a
  // single update is written.
  expect(steps).toEqual([]);
  // Now there are real changes. The unknown element goes behind the known ones, glow stays, and
  // the deleted q is gone although the order still names it.
  writePages(document, {
    changed: [{ id: "p", elements: [high, { ...low, x: 5 }], remark: "Hello" }],
    deleted: ["q"],
    order: ["q", "p"],
  });
  expect(readPages(document)).toEqual([
    { id: "p", elements: [glowing, { ...low, x: 5 }, hologram], remark: "Hello" },
  ]);
});

it("changes of a theme only what is new", () => {
  const document = new Y.Doc();
  const { updateMeta } = editSlideDocument(document);
  const theme = {
    backgroundColor: "#ffffff",
    fontColor: "#333333",
    fontName: "Arial",
    themeColors: ["#111111"],
  };
  updateMeta({ name: "Deck", theme: { ...theme, hlinkColor: "#0000ff" } });
  // A theme is given whole, so hlinkColor, which is missing here, goes away. The name isn't part
  // of this update and stays.
  updateMeta({ theme: { ...theme, fontName: "Inter" } });
  expect(readMeta(document)).toEqual({ name: "Deck", theme: { ...theme, fontName: "Inter" } });
});

// From abcd to acbd either b went right or c went left. The first differing place is tried first,
// so c is the one that is named.
it.each([
  ["abcd", "acdb", ["b", "d", null]],
  ["abcd", "dabc", ["d", null, "a"]],
  ["abcd", "acbd", ["c", "a", "b"]],
  ["abc", "cba", null],
  ["abc", "abc", null],
  ["abc", "abx", null],
  ["", "", null],
  ["ab", "abc", null],
])("sees what was moved from %s to %s", (before, after, move) => {
  // Where no move is expected, these are undefined and the expectation below stays null.
  const [itemId, beforeId, afterId] = move ?? [];
  expect(detectSingleMove([...before], [...after])).toEqual(move && { itemId, beforeId, afterId });
});

it("brings a list of ids into any order", () => {
  const array = new Y.Doc().getArray<string>("ids");
  // The same array goes through all of these, so each list starts from the one before, including
  // from an empty one and from one with a double.
  for (const ids of ["abcd", "dxa", "", "aab", "ba"]) {
    syncCollabArrayOrder(array, [...ids]);
    expect(array.toArray().join("")).toBe(ids);
  }
});

it("says what has to be saved", () => {
  const deck = randomDeck(chance(7));
  const pages = [...deck.pages, ...randomDeck(chance(8)).pages];
  const [first, second, ...rest] = pages as [SlidePage, SlidePage, ...SlidePage[]];
  // Called without a baseline just to get one, with which the changes below are compared.
  const baseline = computeSlideSaveDiff({ ...deck, pages }).nextBaseline;
  const diffTo = (change: object) => {
    const { nextBaseline: _next, ...diff } = computeSlideSaveDiff({ ...deck, pages, ...change }, baseline);
    // Leaves out what is false or empty, so that an expectation names only what is set and {}
    // means that nothing has to be saved.
    return Object.fromEntries(
      Object.entries(diff).filter(([, value]) => !isSame(value, false) && !isSame(value, [])),
    );
  };
  // a page that came back from the server has its fields in another order
  const again = Object.fromEntries(Object.entries(first).toReversed());
  expect(diffTo({ pages: [again, second, ...rest] })).toEqual({});
  // A new order alone changes pages without any page having to be sent, so hasPagePayload is
  // missing here.
  expect(diffTo({ pages: [second, first, ...rest] })).toEqual({
    pageOrderChanged: true,
    hasAnyPageChange: true,
  });
  expect(diffTo({ pages: [{ ...first, remark: "New" }, ...rest] })).toEqual({
    changedPageIds: [first.id],
    deletedPageIds: [second.id],
    pageOrderChanged: true,
    hasPagePayload: true,
    hasAnyPageChange: true,
  });
  expect(diffTo({ theme: { ...deck.theme, fontName: "Inter" } })).toEqual({ themeChanged: true });
  // Without a baseline, a deck with no pages has no page change to report.
  expect(computeSlideSaveDiff({ ...deck, pages: [] })).toMatchObject({
    hasAnyPageChange: false,
    pageOrderChanged: false,
  });
});

/*
 * Tests the deck's store and its history through their public actions, with no component drawn.
 * Each test gets a new deck of three pages and mostly compares short strings of ids, such as "231"
 * for the order of pages. Where an action must change nothing, the status is first set to idle,
 * because an edit would turn it to unsaved. The steps within a test build on one another, so their
 * order matters.
 */
import { beforeEach, expect, it, vi } from "vitest";
import type { SlideElement, SlideTextElement } from "#protocol/slides/model.ts";
import { projectPageToSlidePage, projectToPresentation } from "#protocol/slides/record.ts";
import { wordsOfElement } from "#protocol/slides/words.ts";
import { createDeck, type Deck } from "./deck.ts";

let deck: Deck;
const now = () => deck.store.getState();
const ids = () =>
  now()
    .currentPage()!
    .elements.map(({ id }) => id)
    .join("");
const pages = () =>
  now()
    .presentation!.pages.map(({ id }) => id)
    .join("");
/**
 * Sets a clean mark before an action under test: if the status is still idle afterwards, nothing
 * was edited.
 */
const saved = () => now().setSaveStatus("idle");

/** Pages "1", "2", "3"; on the first one a, b, c, d, of which b and c are a group. */
beforeEach(() => {
  deck = createDeck();
  const element = (id: string) => ({ id, type: "text", groupId: "bc".includes(id) ? "g" : undefined });
  // Each animation has the id of the element it moves, so the expected lists can be read as
  // element ids. Element d has none.
  const animations = [..."abc"].map((elId) => ({ id: elId, elId, type: "in", trigger: "click" }));
  const first = projectPageToSlidePage({ id: "1", elements: [..."abcd"].map(element), animations });
  const others = ["2", "3"].map((id) => projectPageToSlidePage({ id }));
  now().setPresentation({ ...projectToPresentation({ id: "deck" }), pages: [first, ...others] });
});

it("keeps the person's page in sight while pages move, come and go", () => {
  now().setCurrentPage(1);
  // The person is on "2". Moving "1" to the end gives "231", and the index goes from 1 to 0 to
  // stay with "2".
  now().reorderPages(0, 2);
  expect([pages(), now().currentPageIndex]).toEqual(["231", 0]);
  now().deletePage(2);
  // The copy lands behind its original and becomes the current page, hence index 1.
  now().duplicatePage(0);
  expect(now().currentPageIndex).toBe(1);
  now().deletePage(1);
  now().cutPage(0);
  expect(pages()).toBe("3");
  saved();
  // The last page can be neither deleted nor cut, and the refusal doesn't mark the deck as
  // changed.
  now().deletePage(0);
  now().cutPage(0);
  expect([pages(), now().saveStatus]).toEqual(["3", "idle"]);
  // Puts in a page from the clipboard, which the cut of "2" had filled.
  now().pastePageAfter(0);
  expect(now().pageCount()).toBe(2);
});

it("leads links to the same pages after these have moved", () => {
  const text = {
    id: "t",
    type: "text",
    content: '<p><a href="#page-3">End</a></p>',
    link: { target: "page-2" },
  };
  now().addElement(projectPageToSlidePage({ elements: [text] }).elements[0]!);
  const links = () => {
    // Only the first deck page has elements and the text was added last, so it ends the flat list
    // wherever its page now stands.
    const { content, link } = now()
      .presentation!.pages.flatMap(({ elements }) => elements)
      .at(-1) as SlideTextElement;
    return [/page-\d/.exec(content)![0], link!.target];
  };
  // The order becomes 3, 1, 2: the link to page-3 now says page-1, and the one to page-2 says
  // page-3. A page added behind the first then pushes only the second link on, to page-4.
  now().reorderPages(2, 0);
  expect(links()).toEqual(["page-1", "page-3"]);
  now().addPage(0);
  expect(links()).toEqual(["page-1", "page-4"]);
});

it("says on each page which one it is, however pages come, go and move", () => {
  // The 9 outside the marked span must stay; only the digits within are a page number. The strong
  // tag puts them one level deeper.
  const number = (digits: string) =>
    projectPageToSlidePage({
      elements: [
        { type: "text", content: `<p>9 <span data-page-number="true"><strong>${digits}</strong></span></p>` },
      ],
    }).elements;
  for (const at of [0, 1, 2]) now().updatePageMasterElements(at, number(`${at + 1}`));
  const numbers = () => now().presentation!.pages.map((page) => wordsOfElement(page.masterElements![0]!));
  now().duplicatePage(2);
  expect(numbers()).toEqual(["9 1", "9 2", "9 3", "9 4"]);
  now().reorderPages(0, 3);
  now().deletePage(1);
  expect(numbers()).toEqual(["9 1", "9 2", "9 3"]);
  // A number among a page's own elements is kept right too, not only one in masterElements: the 7
  // must read 1 on the first page.
  now().addElement(number("7")[0]!, 0);
  now().addPage(0);
  expect(wordsOfElement(now().presentation!.pages[0]!.elements.at(-1)!)).toBe("9 1");
});

it("takes a group for one thing", () => {
  now().selectElement("b");
  now().selectElement("d", true);
  expect(now().selectedElementIds).toEqual(["b", "c", "d"]);
  // Choosing c a second time takes the whole group out of the selection, b included.
  now().selectElement("c", true);
  expect(now().selectedElementIds).toEqual(["d"]);
  // The group moves as a block past d, so abcd becomes adbc.
  now().bringForward("b");
  expect(ids()).toBe("adbc");
  now().toggleLock("c");
  saved();
  // A lock on c holds b as well, since the group can't be torn apart: order and status stay.
  now().sendToBack("b");
  expect([ids(), now().saveStatus]).toEqual(["adbc", "idle"]);
  now().ungroupElements(["a", "d"]);
  now().groupElements(["a", "d"]);
  // Two answers, both true: the new group is also what is selected, and its members share one
  // groupId.
  expect(
    now()
      .selectedElements()
      .map(({ groupId }) => groupId === now().selectedElements()[0]!.groupId),
  ).toEqual([true, true]);
});

it("copies groups, lines and animations so that they belong together", () => {
  const line = { id: "l", type: "line", start: [0, 0], end: [9, 9], fromId: "b", toId: "elsewhere" };
  now().addElement(projectPageToSlidePage({ elements: [line] }).elements[0]!);
  now().duplicateElements(["b", "c", "l"]);
  const [b, c, copiedLine] = now().selectedElements() as [
    SlideElement,
    SlideElement,
    { fromId: string; toId: string },
  ];
  expect(b.groupId).toBe(c.groupId);
  expect(b.groupId).not.toBe("g");
  // The end at b follows to the copy of b. The other end names something that wasn't copied and
  // keeps its id.
  expect([copiedLine.fromId, copiedLine.toId]).toEqual([b.id, "elsewhere"]);
  now().duplicatePage(0);
  const { elements, animations } = now().currentPage()!;
  // The page holds a, b, c, d, l and the copies of b, c, l, at 0 to 7. Animations of a, b, c and
  // the copied b and c therefore point to 0, 1, 2, 5 and 6. An id still belonging to the original
  // page would show as -1.
  expect(animations!.map(({ elId }) => elements.findIndex(({ id }) => id === elId))).toEqual([0, 1, 2, 5, 6]);
  now().setCurrentPage(2);
  // An animation whose element isn't on the page is dropped by the copy, and with none left the
  // property itself is missing.
  now().addAnimation({ ...animations![0]!, elId: "gone" });
  now().duplicatePage(2);
  expect(now().currentPage()).not.toHaveProperty("animations");
});

it("puts a new page into the surroundings of its neighbours, which aren't those of the first", () => {
  const logo = now().currentPage()!.elements.slice(0, 1);
  const title = { type: "solid", color: "#112233" } as const;
  const [first, ...others] = now().presentation!.pages;
  const ground = { type: "solid", color: "#eeeeee", inherited: true } as const;
  const pages = [
    { ...first!, background: title },
    { ...others[0]!, masterElements: logo, background: ground },
  ];
  now().setPresentation({ ...now().presentation!, pages });
  // The new page stands between the two and takes master elements and the inherited background
  // from the second. The first page's own colour isn't passed on.
  now().addPage(0);
  expect(now().currentPage()).toEqual({
    id: expect.any(String),
    elements: [],
    masterElements: logo,
    background: ground,
  });
  now().addPage();
  expect(now().currentPage()).toMatchObject({ masterElements: logo });
});

it("deletes what isn't locked, with its animations", () => {
  now().toggleLock("a");
  // Locked a stays. So does c, although it is grouped with b: deleting takes just the ids it is
  // given.
  now().deleteElements(["a", "b"]);
  expect([
    ids(),
    now()
      .currentPage()!
      .animations!.map(({ id }) => id),
  ]).toEqual(["acd", ["a", "c"]]);
  // Hiding and showing again removes the property instead of leaving visible: true behind.
  now().toggleVisibility("d");
  now().toggleVisibility("d");
  expect(now().currentPage()!.elements[2]).not.toHaveProperty("visible");
});

it("puts an animation before the one that stood there", () => {
  const order = () =>
    now()
      .currentPage()!
      .animations!.map(({ id }) => id)
      .join("");
  // The target is counted before the move: a goes in front of c, which stood at 2, and abc becomes
  // bac, not bca.
  now().reorderAnimations(0, 2);
  expect(order()).toBe("bac");
  now().reorderAnimations(2, 0);
  expect(order()).toBe("cba");
});

it("stays unsaved when it was changed while it was being saved", () => {
  now().setSaveStatus("saving");
  now().updateElement("a", { x: 5 });
  // The save that ends here began before x changed, so its success must not hide the newer edit.
  now().setSaveStatus("saved");
  expect([now().saveStatus, now().isDirty]).toEqual(["unsaved", true]);
  now().setSaveStatus("error", "Full", "another");
  expect([now().saveStatus, now().saveError]).toEqual(["unsaved", null]);
});

it("goes back by one step for each series of changes", () => {
  // With the clock standing still, the three pushes fall into one series and leave a single step:
  // undo leads from x = 3 straight to 0, and redo back to 3.
  vi.useFakeTimers();
  const { history } = deck;
  for (const x of [1, 2, 3]) {
    history.getState().pushSnapshotDebounced(now().presentation!.pages);
    now().updateElement("a", { x });
  }
  const back = history.getState().undo(now().presentation!.pages)!;
  now().applyHistoryPages(back);
  expect(now().currentPage()!.elements[0]!.x).toBe(0);
  now().applyHistoryPages(history.getState().redo(back)!);
  expect(now().currentPage()!.elements[0]!.x).toBe(3);
  expect(history.getState().canRedo()).toBe(false);
  vi.useRealTimers();
});

it("follows others without losing the person's page and choice", () => {
  now().selectElements(["a", "d"]);
  now().setEditing("d");
  const [first, ...others] = now().presentation!.pages;
  // Others have removed d, which is selected and being edited, and moved the page to the end.
  const without = { ...first!, elements: first!.elements.slice(0, 3) };
  saved();
  now().applyRemote([...others, without]);
  // The index follows the page to 2, d leaves the selection and editing ends. The status stays
  // idle, because changes of others aren't edits to be saved from here.
  expect(now()).toMatchObject({
    currentPageIndex: 2,
    selectedElementIds: ["a"],
    isEditing: false,
    saveStatus: "idle",
  });
  // Now the person's page is gone itself: index 2 falls back to 1, the last page left, and nothing
  // stays selected.
  now().applyRemote(others);
  expect(now()).toMatchObject({ currentPageIndex: 1, selectedElementIds: [] });
});

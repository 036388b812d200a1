/*
 * Tests animation edits against a real deck with three text elements, a, b and c, each given a
 * fade-in in one call. One test covers clicks and undo, the other the order after a move.
 */
import { expect, it } from "vitest";
import { projectPageToSlidePage, projectToPresentation } from "#protocol/slides/record.ts";
import { createDeck } from "../../store/deck.ts";
import { animateSelected, clicksOf, moveAnimation } from "./animationEdits.ts";

function deckWithThree() {
  const deck = createDeck();
  const elements = [..."abc"].map((id) => ({ id, type: "text" }));
  const pages = [projectPageToSlidePage({ id: "1", elements })];
  deck.store.getState().setPresentation({ ...projectToPresentation({}), pages });
  deck.store.getState().selectElements(["a", "b", "c"]);
  animateSelected(deck, "in", "fadeIn");
  const animations = () => deck.store.getState().currentPage()?.animations ?? [];
  return { deck, animations };
}

it("brings everything that was selected with one click, and takes it back in one step", () => {
  const { deck, animations } = deckWithThree();
  // Only the first animation waits for a click; the other two run with it and so share its number.
  expect(clicksOf(animations())).toEqual([1, 1, 1]);
  // A single undo has to bring back pages without animations, which holds only if the three
  // additions form one step.
  const before = deck.history.getState().undo(deck.store.getState().presentation!.pages);
  expect(before?.[0]?.animations).toBeUndefined();
});

// Rows that end at 2 cover the last place, which moveAnimation reaches with a second reorder.
it.each([
  [0, 1, "bac"],
  [0, 2, "bca"],
  [1, 2, "acb"],
  [2, 0, "cab"],
  [2, 1, "acb"],
])("moves the animation at %i to %i", (from, to, order) => {
  const { deck, animations } = deckWithThree();
  moveAnimation(deck, from, to);
  expect(
    animations()
      .map(({ elId }) => elId)
      .join(""),
  ).toBe(order);
});

/*
 * Mounts the text box editor on a real deck with one text and checks when written words reach the
 * store, how many undo steps they make, and how they get along with changes by others. Words are
 * typed through the Tiptap editor found on the DOM, or as window key events where the editor's
 * code comes late. The clock is faked, so the pause before saving passes only when a test moves
 * it.
 */
import { act, render } from "@testing-library/react";
import { lazy } from "react";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { SlideTextElement } from "#protocol/slides/model.ts";
import { projectToPresentation } from "#protocol/slides/record.ts";
import { TooltipProvider } from "#src/ui/tooltip.tsx";
import { WritingParts } from "../elements/writingParts.tsx";
import { createDeck, type Deck } from "../store/deck.ts";
import { DeckScope, useSlideEditorStore } from "../store/deckScope.tsx";
import { FLUSH_TEXT_EVENT } from "./flushEvent.ts";
import { TextElementEditor } from "./textElementEditor.tsx";

let deck: Deck;
// Each test gets its own deck, so no undo steps carry over, and the timers are faked before
// anything can start one.
beforeEach(() => {
  vi.useFakeTimers();
  deck = createDeck();
  const elements = [{ id: "t", type: "text", content: "<p>old</p>" }];
  deck.store
    .getState()
    .setPresentation(
      projectToPresentation({ id: "d", name: "", pages: [{ id: "p", elements: elements as never }] }),
    );
});
afterEach(() => void vi.useRealTimers());

/**
 * Read anew at each call; once the element is deleted this is undefined, in spite of the cast.
 */
const text = () => deck.store.getState().currentPage()!.elements[0] as SlideTextElement;
const steps = () => deck.history.getState().undoStack.length;

/**
 * Follows the store as the real page would: a changed element is drawn again, and a deleted one
 * closes its editor.
 */
function Editor() {
  const element = useSlideEditorStore((state) => state.currentPage()!.elements[0]);
  return element && <TextElementEditor element={element as SlideTextElement} />;
}

function open() {
  const screen = render(
    <TooltipProvider>
      <DeckScope deck={deck}>
        <Editor />
      </DeckScope>
    </TooltipProvider>,
  );
  // Tiptap leaves its editor on the editable node, which gives the tests its commands.
  const field = screen.container.querySelector<HTMLElement & { editor: import("@tiptap/core").Editor }>(
    ".kivslide-text-editor",
  )!;
  return { ...screen, editor: field.editor };
}

it("puts written words into the deck at a pause, at once when they are asked for, and when it closes", () => {
  const { editor, unmount } = open();
  // Position 1 is just inside the first paragraph, so "very " lands before "old".
  act(() => void editor.commands.insertContentAt(1, "very "));
  expect(text().content).toBe("<p>old</p>");
  act(() => void vi.advanceTimersByTime(600));
  expect(text().content).toBe("<p>very old</p>");

  act(() => void editor.commands.insertContentAt(1, "a "));
  act(() => void window.dispatchEvent(new Event(FLUSH_TEXT_EVENT)));
  // Nothing is new at the second request, so it adds no undo step: one from the pause and one from
  // the first request make two.
  act(() => void window.dispatchEvent(new Event(FLUSH_TEXT_EVENT)));
  expect(text().content).toBe("<p>a very old</p>");
  expect(steps()).toBe(2);

  act(() => void editor.commands.insertContentAt(1, "not "));
  // Closing saves without the clock being moved, as the third step.
  unmount();
  expect(text().content).toBe("<p>not a very old</p>");
  expect(steps()).toBe(3);
});

it("brings a box back that others have deleted while somebody wrote in it, and no other one", () => {
  const { editor } = open();
  const page = deck.store.getState().currentPage()!;
  // The same page without elements, as it arrives when others have deleted the box.
  const deleted = () => act(() => deck.store.getState().applyRemote([{ ...page, elements: [] }]));
  act(() => void editor.commands.insertContentAt(1, "very "));
  deleted();
  expect(text().content).toBe("<p>very old</p>");
  expect(deck.store.getState().editingElementId).toBe("t");
  // Nobody has written since the box came back, so this deletion stands.
  deleted();
  expect(text()).toBeUndefined();
});

it("takes the letters that came before its code", async () => {
  // Holds back the lazy editor until the test calls this, so that the keys are pressed before
  // there is a field to take them.
  let arrive = () => {};
  const Late = lazy(async () => {
    await new Promise<void>((resolve) => void (arrive = resolve));
    return { default: Editor };
  });
  const { container } = render(
    <TooltipProvider>
      <DeckScope deck={deck}>
        <WritingParts still={null}>
          <Late />
        </WritingParts>
      </DeckScope>
    </TooltipProvider>,
  );
  // Shift is a key but not a letter, and must leave nothing in the text.
  for (const key of ["Shift", "N", "e", "w"]) window.dispatchEvent(new KeyboardEvent("keydown", { key }));
  // The asynchronous act lets the promise of the late code settle along with the timers.
  await act(async () => {
    arrive();
    await vi.advanceTimersByTimeAsync(1000);
  });
  expect(container.textContent).toContain("oldNew");
  act(() => void vi.advanceTimersByTime(600));
  expect(text().content).toBe("<p>oldNew</p>");
});

it("leaves the deck alone when nobody has written", () => {
  const { unmount } = open();
  // Opening and closing alone must neither make an undo step nor mark the deck as changed.
  unmount();
  expect(steps()).toBe(0);
  expect(deck.store.getState().isDirty).toBe(false);
});

it("puts what others have written together with the words that are being written, and leaves the caret there", () => {
  const { editor } = open();
  // Writes to the store past the editor, which has to take the change in while it is open.
  const theirs = (content: string) => act(() => deck.store.getState().updateElement("t", { content }));
  const type = (text: string) => act(() => void editor.commands.insertContent(text));
  theirs("<p>old cat</p><p>more</p>");
  expect(editor.getText({ blockSeparator: "|" })).toBe("old cat|more");
  // The paragraph opens at 0 and "old" runs from 1 to 4, so the caret stands right after it.
  act(() => void editor.commands.setTextSelection(4));
  type(" black");
  // This text knows nothing of " black". A paragraph comes in front and "an " before the words, so
  // the caret has to move along for " fat" to land behind "black".
  theirs("<p>before</p><p>an old cat</p><p>once more</p>");
  type(" fat");
  act(() => void vi.advanceTimersByTime(600));
  expect(text().content).toBe("<p>before</p><p>an old black fat cat</p><p>once more</p>");

  // Undo takes back " black" and " fat" together, and leaves what the others wrote.
  act(() => void editor.commands.undo());
  act(() => void vi.advanceTimersByTime(600));
  expect(text().content).toBe("<p>before</p><p>an old cat</p><p>once more</p>");
});

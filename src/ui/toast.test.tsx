/*
 * Drives toasts through the module-level calls and reads the outcome from the DOM of a mounted
 * host. The toasts live in a controller outside React, so they would outlast a test: the hooks
 * mount a host before each one and reset the controller afterwards. Changes run inside `act`, so
 * the host has drawn them before the next expectation, and fake timers let a test cross a minute
 * at once.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getMessageController, message, toast, ToastAction, ToastHost } from "./toast.tsx";

beforeEach(() => {
  vi.useFakeTimers();
  render(<ToastHost />);
});

afterEach(() => {
  // Comes before the real timers return, so that any timer it clears belongs to the fake clock
  // that set it.
  act(() => getMessageController().reset());
  vi.useRealTimers();
});

/**
 * A card that is still in the document while it closes doesn't count.
 */
const cards = () => screen.queryAllByRole("status").filter((card) => card.dataset.state === "open");

test("a toast says its texts, and one with the same id takes its place", () => {
  act(
    () => void toast({ id: "sync", title: "Offline", description: "Trying again", variant: "destructive" }),
  );
  act(() => void toast({ id: "sync", title: "Online again", variant: "success" }));
  expect(cards().map((card) => card.textContent)).toEqual(["Online again"]);
  // With a title given, the text becomes the second line; `textContent` joins both without a
  // space. The newest card is expected first.
  act(() => void toast.error("The disk is full", { title: "Not saved" }));
  expect(cards()[0]?.textContent).toBe("Not savedThe disk is full");
});

test.each([
  ["an element", (run: () => void) => <ToastAction onClick={run}>Undo</ToastAction>],
  ["a description of one", (run: () => void) => ({ label: "Undo", onClick: run })],
])("its action, given as %s, runs and closes it, also when it fails", (_, actionOf) => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const run = vi.fn(() => {
    throw new Error("cannot undo");
  });
  // The handler's throw arrives as an error event on the window; without this the test run would
  // count it as uncaught.
  window.addEventListener("error", (event) => event.preventDefault(), { once: true });
  act(() => void toast.info("Deleted", { action: actionOf(run) }));
  fireEvent.click(screen.getByRole("button", { name: "Undo" }));
  expect(run).toHaveBeenCalledTimes(1);
  expect(cards()).toHaveLength(0);
});

test("whoever has answered a toast goes on where they were", () => {
  render(
    <div>
      <button type="button">List</button>
    </div>,
  );
  screen.getByRole("button", { name: "List" }).focus();
  act(() => void toast.info("Deleted", { action: { label: "Undo", onClick: () => {} } }));
  act(() => screen.getByRole("button", { name: "Undo" }).focus());
  fireEvent.click(screen.getByRole("button", { name: "Undo" }));
  act(() => void vi.runAllTimers());
  expect(document.activeElement?.textContent).toBe("List");
});

test("a toast stays while the pointer is on it, and then for its whole time", () => {
  act(() => void toast.info("Long text", { duration: 1_000 }));
  fireEvent.pointerEnter(cards()[0]!);
  act(() => void vi.advanceTimersByTime(60_000));
  expect(cards()).toHaveLength(1);
  fireEvent.pointerLeave(cards()[0]!);
  // Leaving starts the whole 1,000 ms again: at 999 the toast is still there, one more closes it.
  act(() => void vi.advanceTimersByTime(999));
  expect(cards()).toHaveLength(1);
  act(() => void vi.advanceTimersByTime(1));
  expect(cards()).toHaveLength(0);
});

test("so does one that turns into another under the pointer", () => {
  act(() => void message.loading({ key: "save", content: "Saving" }));
  fireEvent.pointerEnter(cards()[0]!);
  // `id` and `key` name the same slot, so the error replaces the loading card. No second
  // pointerenter follows, and the hold has to carry over.
  act(() => void toast.error("The disk is full", { id: "save", duration: 1_000 }));
  act(() => void vi.advanceTimersByTime(60_000));
  expect(cards()).toHaveLength(1);
  fireEvent.pointerLeave(cards()[0]!);
  act(() => void vi.advanceTimersByTime(1_000));
  expect(cards()).toHaveLength(0);
});

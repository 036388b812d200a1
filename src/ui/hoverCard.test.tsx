/*
 * Checks when a hover card opens and closes, by sending pointer and key events to its button and
 * moving fake time forward. Each test begins with a freshly rendered, closed card.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { HoverCard } from "./hoverCard.tsx";

beforeEach(() => {
  vi.useFakeTimers();
  render(
    <HoverCard content="A look inside">
      <button type="button">Plan</button>
    </HoverCard>,
  );
});
afterEach(() => vi.useRealTimers());

const name = () => screen.getByRole("button", { name: "Plan" });
const isOpen = () => screen.queryByText("A look inside") !== null;
/**
 * One second outlasts both the 400 ms before opening and the 150 ms before closing, so whatever is
 * pending has happened. `act` lets React apply the state change before the next check.
 */
const wait = () => act(() => vi.advanceTimersByTime(1_000));

test("a name that appears under a resting pointer opens no card", () => {
  fireEvent.pointerEnter(name());
  wait();
  expect(isOpen()).toBe(false);
  fireEvent.pointerMove(name());
  wait();
  expect(isOpen()).toBe(true);
});

// The parameter `act` hides the imported one inside this test; `wait` still uses the import.
test.each([
  ["presses", () => fireEvent.pointerDown(name())],
  ["types", () => fireEvent.keyDown(document.body, { key: "a" })],
])("whoever %s is at work: the card goes, and comes with the next visit", (_, act) => {
  fireEvent.pointerMove(name());
  wait();
  act();
  // Still the same visit, as the pointer never left, so this move must not reopen the card.
  fireEvent.pointerMove(name());
  wait();
  expect(isOpen()).toBe(false);
  fireEvent.pointerLeave(name());
  fireEvent.pointerMove(name());
  wait();
  expect(isOpen()).toBe(true);
});

test("a press before it is open keeps it closed", () => {
  fireEvent.pointerMove(name());
  fireEvent.pointerDown(name());
  wait();
  expect(isOpen()).toBe(false);
});

test("the pointer moves into it, and out again", () => {
  fireEvent.pointerMove(name());
  wait();
  fireEvent.pointerLeave(name());
  // Comes before any time passes, so it cancels the pending close.
  fireEvent.pointerEnter(screen.getByText("A look inside"));
  wait();
  expect(isOpen()).toBe(true);
  fireEvent.pointerLeave(screen.getByText("A look inside"));
  wait();
  expect(isOpen()).toBe(false);
});

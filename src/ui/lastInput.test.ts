import { expect, test } from "vitest";
import { mayTakeFocus } from "./focus.ts";
import { heedInput, isWriting, opensUnasked } from "./lastInput.ts";

test("what somebody writes in the page below counts for the frame that lies over it", () => {
  const below = document.createElement("div");
  heedInput(below);
  const text = below.appendChild(document.createElement("textarea"));
  // a page's events are none of another page's classes
  const press = (key: string) =>
    text.dispatchEvent(Object.assign(new Event("keydown", { bubbles: true }), { key }));
  press("a");
  expect([isWriting(), opensUnasked()]).toEqual([true, true]);
  press("Enter");
  expect([isWriting(), opensUnasked()]).toEqual([false, false]);
});

test("what comes late takes the keyboard from nobody who writes elsewhere by now", () => {
  const field = document.body.appendChild(document.createElement("textarea"));
  const press = (key: string) => field.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
  field.focus();
  press("Enter");
  expect(mayTakeFocus()).toBe(true);
  press("a");
  expect(mayTakeFocus()).toBe(false);
  field.blur();
  expect(mayTakeFocus()).toBe(true);
});

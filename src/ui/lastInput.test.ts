import { expect, test, vi } from "vitest";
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

test("the second of two quick presses means what the first one did, and nothing that has come to its place", () => {
  const open = vi.fn();
  const make = (words: string) => {
    const button = document.body.appendChild(document.createElement("button"));
    button.textContent = words;
    button.addEventListener("click", () => open(words));
    return button;
  };
  const press = (place: Element, detail: number) => {
    for (const type of ["mousedown", "click"])
      place.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, detail }));
  };
  const folder = make("Folder");
  press(folder, 1);
  folder.remove();
  press(make("What lies in it"), 2);
  const more = make("More");
  press(more, 1);
  press(more, 2);
  more.remove();
  press(make("More"), 3);
  expect(open.mock.calls.flat()).toEqual(["Folder", "More", "More", "More"]);
});

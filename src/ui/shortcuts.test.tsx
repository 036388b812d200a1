/*
 * Checks how key combinations are written, matched and recorded, and which registered shortcut
 * answers a key. The tables pass the platform as an argument, so one run covers a Mac and other
 * systems. The last test sends keys to rendered elements, from which they bubble up to the
 * listener on the window; its call counts add up from step to step, so the order of the presses
 * matters.
 */
import { fireEvent, render } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { formatKeys, matchesKeys, pressedKeys } from "./keys.tsx";
import { setKitLanguage } from "./kitTexts.ts";
import { registerShortcuts } from "./shortcuts.ts";

// The first table switches to German, which would otherwise stay set for the tests after it.
afterEach(() => setKitLanguage("zh-CN"));

// `CmdOrCtrl` reads like `Mod`, and a small letter is shown as a capital. In `Mod++` the second
// plus is the key itself. `⌘E` is already in its written form and comes back unchanged on both
// systems.
test.each([
  ["Mod+K", "⌘K", "Strg K"],
  ["Mod+Shift+T", "⌘⇧T", "Strg Umschalt T"],
  ["CmdOrCtrl+w", "⌘W", "Strg W"],
  ["Mod++", "⌘+", "Strg +"],
  ["Delete", "⌦", "Entf"],
  ["F2", "F2", "F2"],
  ["⌘E", "⌘E", "⌘E"],
])("%s is shown as the system and the language write it", (keys, onMac, elsewhere) => {
  setKitLanguage("de-DE");
  expect([formatKeys(keys, true), formatKeys(keys, false)]).toEqual([onMac, elsewhere]);
});

// `Mod` asks for ⌘ on a Mac and Ctrl elsewhere, while `Ctrl` means Ctrl on both. A further Shift
// or Alt spoils the match with a letter, and so does a key pressed during text composition.
test.each<[string, KeyboardEventInit, mac: boolean, elsewhere: boolean]>([
  ["Mod+K", { key: "k", ctrlKey: true }, false, true],
  ["Mod+K", { key: "k", metaKey: true }, true, false],
  ["Mod+K", { key: "K", ctrlKey: true, shiftKey: true }, false, false],
  ["Mod+K", { key: "k", ctrlKey: true, altKey: true }, false, false],
  ["Ctrl+Tab", { key: "Tab", ctrlKey: true }, true, true],
  // a Cyrillic keyboard
  ["Mod+K", { key: "л", code: "KeyK", ctrlKey: true }, false, true],
  // "+" lies on Shift here and stands alone there
  ["Mod++", { key: "+", ctrlKey: true, shiftKey: true }, false, true],
  // without Shift it may be another shortcut
  ["Mod+Shift+.", { key: ".", ctrlKey: true }, false, false],
  ["Mod+K", { key: "k", ctrlKey: true, isComposing: true }, false, false],
])("%s is pressed by exactly that", (keys, pressed, onMac, elsewhere) => {
  const event = new KeyboardEvent("keydown", pressed);
  expect([matchesKeys(event, keys, true), matchesKeys(event, keys, false)]).toEqual([onMac, elsewhere]);
});

// A modifier alone, or a letter with only Alt, makes no shortcut; Ctrl with Alt types signs such
// as € on some keyboards. `Mod+?` is kept without Shift, which the sign itself already took.
test.each<[string | undefined, KeyboardEventInit]>([
  ["Mod+Shift+S", { key: "S", code: "KeyS", ctrlKey: true, shiftKey: true }],
  ["Mod+K", { key: "л", code: "KeyK", ctrlKey: true }],
  ["Mod+?", { key: "?", ctrlKey: true, shiftKey: true }],
  ["F8", { key: "F8" }],
  [undefined, { key: "Control", ctrlKey: true }],
  [undefined, { key: "s", altKey: true }],
  [undefined, { key: "€", ctrlKey: true, altKey: true }],
])("what was pressed is kept as %s, which finds it again", (keys, pressed) => {
  const event = new KeyboardEvent("keydown", pressed);
  expect(pressedKeys(event, false)).toBe(keys);
  if (keys) expect(matchesKeys(event, keys, false)).toBe(true);
});

test("the newest enabled shortcut answers, never over a text that is typed or behind a dialog", () => {
  const { getByRole } = render(
    <>
      <input />
      <div role="dialog">
        <button>Save</button>
      </div>
      <section role="dialog" aria-modal={false}>
        <button>Restore</button>
      </section>
    </>,
  );
  const [older, newer, plain] = [vi.fn(), vi.fn(), vi.fn()];
  const ofWindow = vi.fn();
  let isNewerEnabled = true;
  const end = registerShortcuts([
    { id: "older", keys: "Ctrl+P", run: older },
    { id: "newer", keys: ["F9", "Ctrl+P"], run: newer, isEnabled: () => isNewerEnabled },
    { id: "plain", keys: "p", run: plain },
    { id: "ofWindow", keys: "Ctrl+N", run: ofWindow, ofWindow: true },
  ]);
  // `fireEvent` returns false once the default was prevented, which here tells that a shortcut was
  // found.
  const press = (target: Element, ctrlKey: boolean) => fireEvent.keyDown(target, { key: "p", ctrlKey });

  expect(press(getByRole("textbox"), true)).toBe(false);
  // None of these three may count: a bare p belongs to the text, and neither dialog lets through a
  // shortcut without `ofWindow` or `evenInDialogs`.
  press(getByRole("textbox"), false);
  press(getByRole("button", { name: "Save" }), true);
  press(getByRole("button", { name: "Restore" }), true);
  expect([older, newer, plain].map((run) => run.mock.calls.length)).toEqual([0, 1, 0]);
  fireEvent.keyDown(getByRole("button", { name: "Restore" }), { key: "n", ctrlKey: true });
  fireEvent.keyDown(getByRole("button", { name: "Save" }), { key: "n", ctrlKey: true });
  expect(ofWindow).toHaveBeenCalledOnce();
  // a menu that fades away keeps nobody waiting
  getByRole("button", { name: "Save" }).parentElement!.dataset["state"] = "closed";
  fireEvent.keyDown(getByRole("button", { name: "Save" }), { key: "n", ctrlKey: true });
  expect(ofWindow).toHaveBeenCalledTimes(2);

  // Ctrl+P now falls to `older`, and p on the body, outside any text field, runs `plain`.
  isNewerEnabled = false;
  press(document.body, true);
  press(document.body, false);
  end();
  expect(press(document.body, true)).toBe(true);
  expect([older, newer, plain].map((run) => run.mock.calls.length)).toEqual([1, 1, 1]);
});

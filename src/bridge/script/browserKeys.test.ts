import { Window as TestWindow } from "happy-dom";
import { expect, test } from "vitest";
import { silenceBrowserKeys } from "./browserKeys.ts";

test.each<[what: string, key: KeyboardEventInit, platform: string, isKept: boolean]>([
  ["a new window", { key: "n", ctrlKey: true }, "linux", true],
  ["a closed tab, brought back", { key: "T", ctrlKey: true, shiftKey: true }, "win32", true],
  ["a new tab on a Mac", { key: "t", metaKey: true }, "darwin", true],
  ["saving the page", { key: "s", ctrlKey: true }, "linux", true],
  ["printing what somebody reads", { key: "p", ctrlKey: true }, "linux", false],
  ["closing the window with a tab's key", { key: "w", metaKey: true }, "darwin", true],
  ["a letter", { key: "n" }, "linux", false],
  ["the next line in a Mac's text field", { key: "n", ctrlKey: true }, "darwin", false],
  ["deleting a word", { key: "Delete", ctrlKey: true }, "linux", false],
])(
  "the browser loses only keys that are for its pages, and the window may use them first: %s",
  (...given) => {
    const [, key, platform, isKept] = given;
    const window = new TestWindow() as unknown as Window & typeof globalThis;
    silenceBrowserKeys(window, platform);
    const seen: boolean[] = [];
    window.addEventListener("keydown", (event) => seen.push(event.defaultPrevented));

    const event = new window.KeyboardEvent("keydown", { ...key, bubbles: true, cancelable: true });
    window.document.body.dispatchEvent(event);
    expect([event.defaultPrevented, seen]).toEqual([isKept, [false]]);
  },
);

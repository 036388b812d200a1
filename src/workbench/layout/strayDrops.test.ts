import { expect, test } from "vitest";
import { refuseStrayDrops } from "./strayDrops.ts";

test.each([
  ["a file on the page", "Files", "p", true],
  ["a file on a field", "Files", "input", true],
  ["a link on the page", "text/uri-list", "p", true],
  ["a link on a field", "text/uri-list", "input", false],
  ["words on the page", "text/plain", "p", false],
])("%s doesn't take the window's place", (_, type, on, isRefused) => {
  const end = refuseStrayDrops();
  const place = document.body.appendChild(document.createElement(on));
  const drop = new Event("drop", { bubbles: true, cancelable: true });
  Object.assign(drop, { dataTransfer: { types: [type], dropEffect: "copy" } });
  place.dispatchEvent(drop);
  expect(drop.defaultPrevented).toBe(isRefused);
  end();
});

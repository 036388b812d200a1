/*
 * Checks what ends up in each gap of one fixed text: a list is joined, a file gives its name, a
 * blank answer gives way to the key, and 0 replaces the default.
 */
import { expect, test } from "vitest";
import { renderQuickUseTemplate } from "./renderQuickUseTemplate.ts";

const variables = [{ key: "style", type: "input", defaultValue: "blue" }];

test.each([
  [{ subject: ["sun", "", "sea"] }, "Draw sun、sea in blue."],
  [{ subject: " ", style: 0 }, "Draw subject in 0."],
  [{ subject: [{ filename: "a.png" }] }, "Draw a.png in blue."],
  // what people write is never filled in itself
  [{ subject: "{{style}} $& $1" }, "Draw {{style}} $& $1 in blue."],
])("fills a text with what was written: %o", (state, words) =>
  expect(renderQuickUseTemplate("Draw {{ subject }} in {{style}}.", variables, state)).toBe(words),
);

/*
 * Checks how the gaps of one fixed text are filled: a list is joined without its empty entries, a
 * blank answer counts as none, and 0 counts as an answer.
 */
import { expect, test } from "vitest";
import { fillTemplate } from "./fillTemplate.ts";

const variables = [{ key: "style", type: "input", defaultValue: "blue" }];

test.each([
  [{ subject: ["sun", "", "sea"] }, "Draw sun、sea in blue."],
  [{ subject: " ", style: 0 }, "Draw subject in 0."],
  // what people write is never filled in itself
  [{ subject: "{{style}} $& $1" }, "Draw {{style}} $& $1 in blue."],
])("fills a text with what was written: %o", (state, words) =>
  expect(fillTemplate("Draw {{ subject }} in {{style}}.", variables, state)).toBe(words),
);

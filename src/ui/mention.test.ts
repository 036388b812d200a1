/*
 * Checks where a mention starts and what its query is, mostly with the caret at the end of the
 * text.
 */
import { expect, test } from "vitest";
import { mentionAt } from "./mention.ts";

test.each([
  ["@", { at: 0, query: "" }],
  ["Compare @pri", { at: 8, query: "pri" }],
  ["看看@价格", { at: 2, query: "价格" }],
  ["Write to ada@example.com", null],
  ["@prices and", null],
  ["", null],
])("%j", (text, mention) => expect(mentionAt(text, text.length)).toEqual(mention));

test("only what stands before the caret counts", () => {
  expect(mentionAt("@pri ces", 3)).toEqual({ at: 0, query: "pr" });
});

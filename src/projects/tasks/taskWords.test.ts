/*
 * Fixes one edit of the title and checks which simultaneous edits by somebody else contest it.
 */
import { expect, test } from "vitest";
import { changedWords, isContested, type TaskWords } from "./taskWords.ts";

const before: TaskWords = { title: "Plan", description: "Soon", priority: "low" };

test.each([
  ["nobody else", {}, false],
  ["somebody elsewhere in it", { description: "By Friday" }, false],
  ["somebody with the same words", { title: "Launch plan" }, false],
  ["somebody with other words", { title: "Roadmap" }, true],
])("a new title beside changes by %s", (_who, theirs, contested) => {
  const own = changedWords(before, { ...before, title: "Launch plan" });
  expect(own).toEqual({ title: "Launch plan" });
  // Both sides are compared with the same starting words: "Launch plan" twice is agreement,
  // "Launch plan" against "Roadmap" is not.
  expect(isContested(own, changedWords(before, { ...before, ...theirs }))).toBe(contested);
});

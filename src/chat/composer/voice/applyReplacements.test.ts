/*
 * Runs applyReplacements over a table of cases, each with its name, the heard text, the rules and
 * the text that must come out.
 */
import { expect, test } from "vitest";
import { applyReplacements } from "./applyReplacements.ts";

const rule = (from: string, to: string, enabled = true) => ({ from, to, enabled });

// The rules of "each word once" undo each other: applied one after the other, they would turn "a
// b" into "b b" and then "a a".
test.each([
  ["whatever the case", "Nor vane starts", [rule("nor vane", "Norvane")], "Norvane starts"],
  ["whole words only", "start the art class", [rule("art", "Art")], "start the Art class"],
  ["anywhere in Chinese", "打开诺文文档", [rule("诺文", "Norvane")], "打开Norvane文档"],
  ["each word once", "a b", [rule("a", "b"), rule("b", "a")], "b a"],
  ["the longest", "new york times", [rule("new york", "NY"), rule("new york times", "NYT")], "NYT"],
  ["signs as they stand", "C++ and C", [rule("C++", "cpp")], "cpp and C"],
  ["nothing in its place", "well um yes", [rule("um", "")], "well yes"],
  ["not when it is off", "art", [rule("art", "x", false)], "art"],
])("replaces %s", (_case, heard, rules, written) => expect(applyReplacements(heard, rules)).toBe(written));

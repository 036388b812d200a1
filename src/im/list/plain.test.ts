/*
 * Checks the two steps before a message is shown: `isPlain` tells whether Markdown can be skipped,
 * and `asWritten` escapes signs that parsing would swallow while leaving deliberate marking alone.
 */
import { expect, test } from "vitest";
import { isPlain, asWritten } from "./plain.ts";

test.each([
  "Not me, please. I’d only read the API.",
  "好的，明天见！\n第二行",
  "9:30 is fine - or 10",
  "What? 3 + 4 = 7",
])("%j needs no Markdown", (text) => expect(isPlain(text)).toBe(true));

// Each sample holds a sign or pattern that `isPlain` looks for. Hyphens and numbers count at the
// start of any line, hence "one\n2. two".
test.each([
  "**bold**",
  "one\n\ntwo",
  "- item",
  "one\n2. two",
  "title\n---",
  "see https://example.com",
  "www.example.com",
  "ada@example.com",
  "a | b",
  "&amp;",
  "\\*",
  "\tcode",
  "$x$",
])("%j does", (text) => expect(isPlain(text)).toBe(false));

// Numbers that rise by one stay a list. In "2. yes\n4. no" 4 doesn't follow 2, so both points are
// escaped.
test.each([
  ["Put <b>this</b> into a <div>", "Put \\<b>this\\</b> into a \\<div>"],
  ["`<b>` and 1 < 2 and a <3", "`<b>` and 1 < 2 and a <3"],
  ["```\n<b>\n```\n<b>", "```\n<b>\n```\n\\<b>"],
  ["see <https://example.com>", "see <https://example.com>"],
  ["\\\\server\\_new", "\\\\\\\\server\\\\\\_new"],
  ["5*3*2 is *not* 25", "5\\*3\\*2 is *not* 25"],
  ["这是*重点*内容", "这是*重点*内容"],
  ["https://example.com/?a=1*2*3&copy;", "https://example.com/?a=1*2*3&copy;"],
  ["&lt; & co", "\\&lt; & co"],
  ["[Ann]: hello", "\\[Ann]: hello"],
  ["Bye\n---", "Bye\n\\---"],
  ["one\n\n---\n\ntwo", "one\n\n---\n\ntwo"],
  ["1. one\n2. two", "1. one\n2. two"],
  ["2. yes\n4. no", "2\\. yes\n4\\. no"],
])("%j shows all that was written", (text, shown) => expect(asWritten(text)).toBe(shown));

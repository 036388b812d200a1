import { expect, test } from "vitest";
import { isPlain, withTags } from "./plain.ts";

test.each([
  "Not me, please. I’d only read the API.",
  "好的，明天见！\n第二行",
  "9:30 is fine - or 10",
  "What? 3 + 4 = 7",
])("%j needs no Markdown", (text) => expect(isPlain(text)).toBe(true));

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

test.each([
  ["Put <b>this</b> into a <div>", "Put \\<b>this\\</b> into a \\<div>"],
  ["`<b>` and \\<i> and 1 < 2 and a <3", "`<b>` and \\<i> and 1 < 2 and a <3"],
  ["```\n<b>\n```\n<b>", "```\n<b>\n```\n\\<b>"],
  ["see <https://example.com>", "see <https://example.com>"],
])("%j shows its tags", (text, shown) => expect(withTags(text)).toBe(shown));

import { expect, test } from "vitest";
import { isPlain } from "./plain.ts";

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

import { expect, test } from "vitest";
import { plainWords } from "./plainWords.ts";

test.each([
  ["**First** [of all](https://example.com)", "First of all"],
  ["Prices:\n\n| Net | Gross |\n|---|:---:|\n| 1 | 2 |", "Prices: Net Gross 1 2"],
  ["---", "---"],
  ["> > Who says that x > 2?", "Who says that x > 2?"],
  ["- one\n- two -- three", "one two -- three"],
])("%j reads as one line", (markdown, line) => expect(plainWords(markdown)).toBe(line));

import { expect, test } from "vitest";
import { plainWords } from "./plainWords.ts";

test.each([
  ["**First** [of all](https://example.com)", "First of all"],
  ["Prices:\n\n| Net | Gross |\n|---|:---:|\n| 1 | 2 |", "Prices: Net Gross 1 2"],
  ["---", "---"],
  ["> > Who says that x > 2?", "Who says that x > 2?"],
  ["- one\n- two -- three", "one two -- three"],
  ["# C# and __user_id__, issue #42", "C# and user_id, issue #42"],
  ["**重点**内容 ~~old~~ ~20", "重点内容 old ~20"],
  ["5*3*2 = 5 * 6, *really*", "5*3*2 = 5 * 6, really"],
  ["C:\\_temp\\*.log", "C:\\_temp\\*.log"],
  ["> ## Head\n* item", "Head item"],
  ["x_(y) and __init__(self), _so_.", "x_(y) and init(self), so."],
])("%j reads as one line", (markdown, line) => expect(plainWords(markdown)).toBe(line));

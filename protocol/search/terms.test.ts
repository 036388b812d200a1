import { expect, it } from "vitest";
import { buildHighlightedSnippet, termsOf } from "./terms.ts";

const letters = (count: number) => "a".repeat(count);
const hit = `${letters(300)}XYZ${letters(197)}`;

it.each([
  ["in the middle", hit, "xyz", `…${letters(20)}<em>XYZ</em>${letters(97)}…`],
  ["near the end", `${letters(480)}XYZ${letters(17)}`, "xyz", `…${letters(100)}<em>XYZ</em>${letters(17)}`],
  ["nowhere", hit, "b", letters(120)],
  ["in a short text, twice", "Tea, tea and coffee", "tea", "<em>Tea</em>, <em>tea</em> and coffee"],
  ["with a letter that counts as two", "Alte Straße 5", "strasse", "Alte <em>Straße</em> 5"],
  ["in the middle of such a letter", "Straße", "stras", "<em>Straß</em>e"],
  ["in other letters", "ﬁne Café au lait", "cafe FINE", "<em>ﬁne</em> <em>Café</em> au lait"],
  [
    "behind letters that fold into more",
    `${"ﬁ".repeat(300)} 预算 `,
    "预算",
    `…${"ﬁ".repeat(116)} <em>预算</em>`,
  ],
  [
    "together before apart",
    `red ${letters(200)} wine ${letters(200)} red wine`,
    "red wine",
    /<em>red<\/em> <em>wine<\/em>$/,
  ],
  ["side by side", "季度报告", "季度 报告", "<em>季度</em><em>报告</em>"],
])("marks what is found %s", (_, text, query, expected) => {
  const snippet = buildHighlightedSnippet(text, query, { maxChars: 120, contextBeforeChars: 20 });
  if (expected instanceof RegExp) expect(snippet).toMatch(expected);
  else expect(snippet).toBe(expected);
});

it("reads what is typed as words and phrases", () => {
  expect(termsOf("  预算 “Q3  report” don't 预算 \"open")).toEqual(["预算", "q3 report", "don't", "open"]);
});

/*
 * Checks that left-out sentences leave no gap, and that the joining blank goes only after a
 * Chinese or Japanese stop.
 */
import { expect, test } from "vitest";
import { inSentences } from "./phrases.ts";

test.each<[(string | false | null)[], string]>([
  [["Saved.", null, "Two rows were left out."], "Saved. Two rows were left out."],
  [["已保存。", false, "跳过 2 行。"], "已保存。跳过 2 行。"],
  [["保存しました。", "Wordで開けます。"], "保存しました。Wordで開けます。"],
])("%j follow one another as %j", (sentences, text) => {
  expect(inSentences(...sentences)).toBe(text);
});

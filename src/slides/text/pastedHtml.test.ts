/*
 * Tries which pasted tables count as rows of cells and how the cleaned HTML begins.
 */
import { expect, it } from "vitest";
import { cleanPastedHtml, pastedTable } from "./pastedHtml.ts";

const sheet = (cells: string) => `<style>td { color: red }</style><table><tr>${cells}</tr></table>`;

it.each<[string, string, string[][] | undefined, string]>([
  ["two cells", sheet("<td>1</td><td>2</td>"), [["1", "2"]], "<table>"],
  ["a single cell", sheet("<td>42</td>"), undefined, "<p>42</p>"],
  ["a table within words", `<p>See</p>${sheet("<td>1</td><td>2</td>")}`, undefined, "<p>See</p>"],
])("what comes from other programs: %s", (_, html, rows, begin) => {
  expect(pastedTable({ html, text: "" })).toEqual(rows);
  // Only the beginning is compared. It goes into the pattern unescaped, so a new case must avoid
  // characters with a meaning there.
  expect(cleanPastedHtml(html)).toMatch(new RegExp(`^${begin}`));
});

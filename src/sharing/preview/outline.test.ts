/*
 * Runs one Markdown text with many kinds of line through extractOutlineLines.
 */
import { expect, test } from "vitest";
import { extractOutlineLines } from "./outline.ts";

test("shows what each line is, without code, rules and the title's first repetition", () => {
  const text =
    "# Plan\n\n#### **Next** week\n```\n# not this\n```\n---\n> Said\n1. One\n- Plan\nA [link](https://a.example)\nPlan";
  // The title matches despite case and spaces. Only "# Plan" is dropped: list items never count as
  // the title, and the last line comes after the first match.
  expect(extractOutlineLines(text, " plan ")).toEqual([
    { text: "Next week", kind: "h3" },
    { text: "Said", kind: "quote" },
    { text: "One", kind: "list" },
    { text: "Plan", kind: "list" },
    { text: "A link", kind: "body" },
    { text: "Plan", kind: "body" },
  ]);
});

/*
 * Checks the pure halves of pasting: how text becomes pieces to type, and how a path is quoted for
 * the shell that reads it.
 */
import { expect, test } from "vitest";
import { pasteSegments, quoteShellPath } from "./paste.ts";

test.each([
  ["lines", "a\r\nb\nc", false, "a\rb\rc"],
  ["lines for a shell that waits for Enter", "a\nb", true, "\x1b[200~a\rb\x1b[201~"],
  [
    "a copied end mark, behind which the shell would run what follows",
    "a\x1b[201~rm x\n",
    true,
    "\x1b[200~a[201~rm x\r\x1b[201~",
  ],
  ["tabs and other scripts", "\t汉字\x03", false, "\t汉字"],
])("pasted text is typed without what commands the terminal: %s", (_what, text, isMarked, expected) => {
  expect(pasteSegments(text, isMarked)).toEqual([expected]);
});

test("a long text comes in pieces, and no letter is cut", () => {
  // The first emoji fills places 3999 and 4000, across the limit of 4,000, so the first piece must
  // end one early.
  const text = `${"x".repeat(3_999)}${"😀".repeat(3_000)}`;
  const segments = pasteSegments(text, false);
  expect(segments.join("")).toBe(text);
  expect(segments.length).toBeGreaterThan(2);
  for (const segment of segments) expect(segment.isWellFormed()).toBe(true);
});

test.each([
  ["/home/ann/notes.md", false, "/home/ann/notes.md"],
  ["/home/ann/it's $(here).md", false, `'/home/ann/it'\\''s $(here).md'`],
  ["/home/ann/it's caf\udce9.txt", false, "$'/home/ann/it\\'s caf\\xe9.txt'"],
  ["C:/Users/Ann/it's.md", true, "'C:/Users/Ann/it''s.md'"],
])("a shell takes %s as one path", (path, isWindows, expected) => {
  expect(quoteShellPath(path, isWindows)).toBe(expected);
});

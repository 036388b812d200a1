/*
 * Holds small helpers to fixed answers: telling binary content from text, naming a file's kind,
 * breaking long lines, leading links and choosing icons. Inputs go straight into the functions,
 * and nothing is rendered or kept between the tests.
 */
import { expect, test } from "vitest";
import { isBinary, kindOfName } from "./pane/fileKind.ts";
import { breakLongLines } from "./formats/longLines.ts";
import { linkFrom } from "./pane/linkFrom.ts";
import { resolveFileIcon } from "./fileIcon.tsx";

// One replacement character in a long text is tolerated; three among five characters make the
// content binary.
test.each([
  ["a\tb\n中文", false],
  ["", false],
  ["one stray \uFFFD in a long old text, which is still worth reading for everybody", false],
  ["PK\u0003\0\0", true],
  ["\uFFFD\uFFFDab\uFFFD", true],
])("%j is no text: %s", (content, expected) => {
  expect(isBinary(content)).toBe(expected);
});

test("names tell what the browser shows, and Markdown, from other text", () => {
  expect(["a.PNG", "README.md", "a.ts", "Makefile", "plan.pdf", "talk.mp4"].map(kindOfName)).toEqual([
    "picture",
    "markdown",
    "text",
    "text",
    "pdf",
    "video",
  ]);
});

test("a line that is too long to be drawn goes on in further ones, and each line keeps its number", () => {
  const long = "x".repeat(25_000);
  const { text, numbers } = breakLongLines(`first\n\n${long}\nlast`);
  expect(text.split("\n").map(({ length }) => length)).toEqual([5, 0, 10_000, 10_000, 5_000, 4]);
  expect(numbers).toEqual([1, 2, 3, undefined, undefined, 4]);
  expect(breakLongLines("a\nb")).toEqual({ text: "a\nb" });
});

test.each([
  ["other.md", "/work/docs/other.md"],
  ["../a.ts:12", "/work/docs/../a.ts:12"],
  ["/work/a.ts", "/work/a.ts"],
  ["https://example.com", "https://example.com"],
  ["norvane://resource/file/a", "norvane://resource/file/a"],
])("a link to %s leads to %s", (address, target) => {
  // Dots and a line number stay in the target as written.
  expect(linkFrom("/work/docs/plan.md", address)).toBe(target);
});

test.each([
  ["src/Dockerfile", "Dockerfile"],
  ["package-lock.json", "yarn.lock"],
  ["backup.2027.tar.gz", "a.zip"],
  ["vite.config.ts", ".env.local"],
  [".prettierrc.json", "data.json"],
  ["Makefile.am", "main.ts"],
])("%s has the sign of %s", (name, like) => {
  expect(resolveFileIcon(name)).toBe(resolveFileIcon(like));
});

import { expect, test } from "vitest";
import { isBinary, kindOfName } from "./pane/fileKind.ts";
import { linkFrom } from "./pane/linkFrom.ts";

test.each([
  ["a\tb\n中文", false],
  ["", false],
  ["one stray \uFFFD in a long old text, which is still worth reading for everybody", false],
  ["PK\u0003\0\0", true],
  ["\uFFFD\uFFFDab\uFFFD", true],
])("%j is no text: %s", (content, expected) => {
  expect(isBinary(content)).toBe(expected);
});

test("names tell pictures and Markdown from other text", () => {
  expect(["a.PNG", "README.md", "a.ts", "Makefile"].map(kindOfName)).toEqual([
    "picture",
    "markdown",
    "text",
    "text",
  ]);
});

test.each([
  ["other.md", "/work/docs/other.md"],
  ["../a.ts:12", "/work/docs/../a.ts:12"],
  ["/work/a.ts", "/work/a.ts"],
  ["https://example.com", "https://example.com"],
  ["norvane://resource/file/a", "norvane://resource/file/a"],
])("a link to %s leads to %s", (address, target) => {
  expect(linkFrom("/work/docs/plan.md", address)).toBe(target);
});

import { expect, test } from "vitest";
import { createSplitter, type MarkdownPart, splitMarkdown } from "./splitMarkdown.ts";
import { closeOpenMarks } from "./whileWriting.ts";

test.each([
  ["Words\nand more\n\nNext", ["Words\nand more\n", "Next"]],
  // a list goes on over blank lines, with everything that is indented below an item
  ["- one\n\n- two\n\n  more\n\nEnd", ["- one\n\n- two\n\n  more\n", "End"]],
  ["1. a\n   ```\n   code\n\n   code\n   ```\n2. b", ["1. a\n   ```\n   code\n\n   code\n   ```\n2. b"]],
  // and a formula, which models part by blank lines
  ["\\[\nx = y\n\n+ z^2\n\\]\n\nEnd", ["\\[\nx = y\n\n+ z^2\n\\]\n", "End"]],
  ["$$\nx\n\ny\n$$\n\nEnd", ["$$\nx\n\ny\n$$\n", "End"]],
  ["$$ is a number\n\n\\[x] done\n\nEnd", ["$$ is a number\n", "\\[x] done\n", "End"]],
  [
    "See [it][1].\n\nEnd\n\n[1]: https://a.b",
    ["See [it][1].\n\n\n[1]: https://a.b", "End\n", "[1]: https://a.b\n\n[1]: https://a.b"],
  ],
])("%j is cut where Markdown begins anew", (text, parts) => {
  expect(splitMarkdown(text).map((part) => part.text)).toEqual(parts);
});

test("code in a fence is a part of its own, also before its fence is closed", () => {
  const code = (text: string) => splitMarkdown(text).map((part) => part.code ?? part.text);
  expect(code("Use it:\n```ts\na\n\nb\n```\nDone")).toEqual([
    "Use it:",
    { language: "ts", text: "a\n\nb" },
    "Done",
  ]);
  expect(code("````md\n```\nstill\n```\n")).toEqual([{ language: "md", text: "```\nstill\n```\n" }]);
  expect(code("~~~\n```\n~~~")).toEqual([{ language: "", text: "```" }]);
});

test("notes are parts of their own, wherever they stand", () => {
  expect(splitMarkdown("One[^1]\n[^1]: Note\n\n    more\n\nTwo[^b]\n\n[^b]: Last")).toEqual([
    { text: "One[^1]" },
    { note: "1", text: "Note\n\nmore\n" },
    { text: "Two[^b]\n" },
    { note: "b", text: "Last" },
  ]);
});

test("a text that grows is cut as if it had been there at once, and its parts stay the same objects", () => {
  const answer =
    "# A\n\nWords **bold**\n\n- a\n\n- b\n\n1. c\n\n```js\nx\n\ny\n```\nEnd\n\n\n~~~\nz\n~~~\n\n| a |\n|---|\n\n[x]: https://a.b\n\n\\[\nx\n\ny\n\\]\n\nSee [x][^1]\n\n[^1]: Note\n\nEnd";
  const split = createSplitter();
  let before: readonly MarkdownPart[] = [];
  for (let length = 1; length <= answer.length; length++) {
    const text = answer.slice(0, length);
    const parts = split(text);
    expect(parts).toEqual(splitMarkdown(text));
    if (before.length > 2) expect(parts[0]).toBe(before[0]);
    before = parts;
  }
  expect(split("Another one")).toEqual([{ text: "Another one" }]);
});

test.each([
  ["a **bo", "a **bo**"],
  ["a **", "a "],
  ["a **b**", "a **b**"],
  ["**a** and *b", "**a** and *b*"],
  ["run `npm te", "run `npm te`"],
  ["see [the no", "see the no"],
  ["see [the notes](https://exa", "see the notes"],
  ["see [the notes](https://a.b)", "see [the notes](https://a.b)"],
  ["see ![prices](<chart 1.p", "see prices"],
  ["* item", "* item"],
  ["2 * 3", "2 * 3"],
  ["**done**\n\nnow", "**done**\n\nnow"],
])("%j is shown as %j while it is written", (text, shown) => {
  expect(closeOpenMarks(text)).toBe(shown);
});

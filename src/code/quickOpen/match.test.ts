/*
 * Checks the order in which files are found and the stretches that get marked, each by a table of
 * cases.
 */
import { expect, test } from "vitest";
import { buildFileIndex, matchFiles, matchQuickOpenRanges } from "./match.ts";

const INDEX = buildFileIndex(
  [
    "src/chat/sessions/sessionList.tsx",
    "src/chat/sessions/useList.ts",
    "src/ui/list.ts",
    "src/ui/checklist.ts",
    "docs/Übersicht.md",
    "listing.ts",
    "list.ts",
  ].join("\0"),
);

// Two files are named exactly “list.ts”, the one nearer the root first; names that only contain it
// follow. “ul” is in no name as written, so its letters are sought in order.
test.each([
  [
    "list.ts",
    [
      "list.ts",
      "src/ui/list.ts",
      "src/ui/checklist.ts",
      "src/chat/sessions/sessionList.tsx",
      "src/chat/sessions/useList.ts",
    ],
  ],
  ["sesli", ["src/chat/sessions/sessionList.tsx"]],
  ["ul", ["src/chat/sessions/useList.ts"]],
  ["ui\\list", ["src/ui/list.ts"]],
  ["üBER", ["docs/Übersicht.md"]],
  ["q", []],
  [" ", []],
])("“%s” means %j", (query, expected) => {
  expect(matchFiles(INDEX, query, 10)).toEqual(expected);
});

// Ends are exclusive. In “abxc” the letters a and b touch and share [0, 2].
test.each([
  [
    "list of lists",
    "list",
    [
      [0, 4],
      [8, 12],
    ],
  ],
  [
    "sessionList.tsx",
    "ses li",
    [
      [0, 3],
      [7, 9],
    ],
  ],
  [
    "abxc",
    "ab c",
    [
      [0, 2],
      [3, 4],
    ],
  ],
  ["abc", "x", []],
])("in “%s”, “%s” marks %j", (text, query, expected) => {
  expect(matchQuickOpenRanges(text, query).map(({ start, end }) => [start, end])).toEqual(expected);
});

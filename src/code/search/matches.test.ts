/*
 * Checks the way from search hits to edits: grouping and previews, finding a single match again,
 * the order of obstacles, and the shortening of long lines. The cases vary one hit, in which "old"
 * at characters 2 to 5 becomes "new".
 */
import { expect, test } from "vitest";
import type { SearchHit } from "#protocol/host/files.ts";
import { editsOf, groupSearchMatches, previewOf, type ReplaceState, replaceActionState } from "./matches.ts";
import { editsFor } from "./replaceMatches.ts";
import { withoutStart } from "./searchMatchRow.tsx";

const hit = (changes: Partial<SearchHit>): SearchHit => ({
  file: "/shop/src/a.ts",
  isDirectory: false,
  line: 3,
  column: 2,
  text: "  old",
  matchText: "old",
  matchKind: "content",
  ranges: [{ start: 2, end: 5 }],
  byteRange: { start: 12, end: 15 },
  replacement: "new",
  ...changes,
});

/** "old old", and the second one can't be replaced. */
const TWICE = hit({
  text: "old old",
  replacements: [
    { range: { start: 0, end: 3 }, matchText: "old", byteRange: { start: 10, end: 13 }, replacement: "" },
    { range: { start: 4, end: 7 }, matchText: "old", replacementError: "no UTF-8" },
  ],
});

// Two hits give three matches, which reaches the limit of 3 and so sets mayHaveMore. The one with
// a replacementError has neither a preview nor an edit. An empty replacement shows as "∅" but
// stays empty in the edit.
test("each match of a line is replaced by itself, and shows what becomes of it", () => {
  const [group] = groupSearchMatches("/shop", [TWICE, hit({})], 3);
  expect(group).toMatchObject({ relativePath: "src/a.ts", mayHaveMore: true });
  expect(group!.matches.map(previewOf)).toEqual([
    { before: "", matched: "old", replacement: "∅", after: " old" },
    undefined,
    { before: "  ", matched: "old", replacement: "new", after: "" },
  ]);
  expect(editsOf(group!).map(({ byteRange, replacement }) => [byteRange?.start, replacement])).toEqual([
    [10, ""],
    [12, "new"],
  ]);
});

// The second search stands for the file as it is now. Another line or another case of the letters
// is enough to give no edit.
test("a single match is replaced only where it still is as the person has seen it", () => {
  const [seen] = groupSearchMatches("/shop", [hit({})]);
  const request = { scope: "one", file: seen!.file, match: seen!.matches[0]! } as const;
  const now = (changes: Partial<SearchHit>) => groupSearchMatches("/shop", [hit(changes)])[0]!;
  expect(editsFor(request, now({}))).toHaveLength(1);
  expect(editsFor(request, now({ line: 4 }))).toEqual([]);
  expect(editsFor(request, now({ matchText: "Old" }))).toEqual([]);
});

const READY: ReplaceState = { count: 1, isTruncated: false, hasInvalidPreview: false, isBusy: false };

// Where two obstacles meet, the row tells which one is named. 5,001 is the first count above
// MOST_EDITS.
test.each<[Partial<ReplaceState>, ReturnType<typeof replaceActionState>]>([
  [{}, undefined],
  [{ count: 0 }, "noPreview"],
  [{ count: 0, isBusy: true }, "busy"],
  [{ isBusy: true, hasInvalidPreview: true }, "invalidPreview"],
  [{ hasInvalidPreview: true, count: 5_001 }, "tooMany"],
  [{ count: 5_001, isTruncated: true }, "truncated"],
])("with %j, replacing waits for: %s", (state, expected) => {
  expect(replaceActionState({ ...READY, ...state })).toBe(expected);
});

test("a match far behind in its line comes into sight", () => {
  // Two spaces and 40 letters put "old" at 42 to 45. The ranges must move along with the cut, or
  // they would mark other letters.
  const text = `  ${"x".repeat(40)}old`;
  const { text: shown, ranges } = withoutStart({ ...hit({ text, ranges: [{ start: 42, end: 45 }] }) });
  expect(shown.length).toBeLessThan(20);
  expect(shown.slice(ranges[0]!.start, ranges[0]!.end)).toBe("old");

  const line = { ...hit({ text: "export const old = 1;", ranges: [{ start: 13, end: 16 }] }) };
  expect(withoutStart({ ...line, replacement: undefined }).text).toBe("… const old = 1;");
});

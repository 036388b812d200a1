/*
 * Runs text searches through a page's file system on small real projects, and checks the hits, the
 * edits made from them and the limits. Most tests go through `search`, which fills in a plain
 * request and throws on failure; those that expect a failure, or need two searches on one page,
 * call `searchText` directly.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { expect, test } from "vitest";
import type { SearchHit, SearchReplacement, SearchTextRequest } from "#protocol/host/files.ts";
import { openProject } from "./testing.ts";

type Project = Awaited<ReturnType<typeof openProject>>;

/**
 * Opens a new page for each call, since a page's next search ends the one before it.
 */
async function search(project: Project, request: Partial<SearchTextRequest> & { query: string }) {
  const answer = await project.openPage().files.searchText({
    rootPath: project.root,
    isRegex: false,
    isCaseSensitive: false,
    isWholeWord: false,
    total: 500,
    ...request,
  });
  if (!answer.success) throw new Error(answer.error);
  return answer;
}

/**
 * Cuts the matched words out of each line by its ranges, so a wrong range shows up as a wrong
 * word.
 */
const shown = (hits: SearchHit[]) =>
  hits.map(({ text, ranges }) => ranges.map(({ start, end }) => text.slice(start, end)));

test("people find words in all their files, also in ignored ones, and files by their names", async () => {
  const project = await openProject();
  for (const folder of [".git", "node_modules", "src"]) mkdirSync(project.at(folder));
  writeFileSync(project.at(".gitignore"), ".env\n");
  for (const file of [".env", ".git/a", "node_modules/a", "src/a"])
    writeFileSync(project.at(file), "x Key=1\n");
  writeFileSync(project.at("src/keys.ts"), "");

  // The name hit comes first, and `src/keys.ts` has no other because it is empty. The content hits
  // follow in the order of their paths.
  const { hits } = await search(project, { query: "key" });
  expect(hits.map(({ file, matchKind }) => [file, matchKind])).toEqual([
    [project.at("src/keys.ts"), "path"],
    [project.at(".env"), "content"],
    [project.at("src/a"), "content"],
  ]);
  expect(hits[1]).toMatchObject({ line: 1, column: 2, text: "x Key=1", byteRange: { start: 2, end: 5 } });
  const listed = await project.openPage().files.listFiles(project.root);
  expect(listed.success && listed.files.split("\0").toSorted()).toEqual([
    ".env",
    ".gitignore",
    "src/a",
    "src/keys.ts",
  ]);
});

test.each([
  ["as written", { query: "a.c" }, [["a.c"]]],
  ["as an expression", { query: "a.c", isRegex: true }, [["abc", "a.c"]]],
  ["by its case", { query: "ABC", isCaseSensitive: true }, []],
  ["as a whole word", { query: "b", isWholeWord: true }, []],
  ["like an option", { query: "--files" }, [["--files"]]],
  ["only there", { query: "a.c", include: ["src"] }, []],
  ["not there", { query: "a.c", exclude: ["*.txt"] }, []],
] satisfies [string, Partial<SearchTextRequest> & { query: string }, string[][]][])(
  "a query counts %s",
  async (_, request, found) => {
    const project = await openProject();
    // The first character takes three bytes but one letter: "abc" begins at byte 4 and at letter
    // 2. Ranges left in bytes would cut out the wrong words.
    writeFileSync(project.at("a.txt"), "中 abc a.c\r\n--files\r\n");
    expect(shown((await search(project, request)).hits)).toEqual(found);
  },
);

test("each match is replaced where it stands, whatever stands before it", async () => {
  const project = await openProject();
  const { files } = project.openPage();
  // The mark takes three bytes and the next character three more, so the first "old" stands at
  // bytes 7 to 10. On the second line the emoji takes four bytes but two letters.
  writeFileSync(project.at("mark"), "\uFEFF中 old\r\nold 😀 old\r\n");
  const { hits } = await search(project, { query: "old", replacement: "$1 $$ new" });
  // A line with several matches lists them in `replacements`; with a single match the hit itself
  // carries the edit. Two hits therefore give three edits.
  const edits = hits
    .flatMap((hit): Omit<SearchReplacement, "range">[] => hit.replacements ?? [hit])
    .map(({ matchText, replacement = "", byteRange }) => ({
      file: project.at("mark"),
      expectedText: matchText,
      replacement,
      ...(byteRange && { byteRange }),
    }));
  expect(edits).toHaveLength(3);
  expect(await files.replaceInFiles({ rootPath: project.root, edits })).toMatchObject({ status: "success" });
  expect(readFileSync(project.at("mark"), "utf8")).toBe("\uFEFF中 $1 $$ new\r\n$1 $$ new 😀 $1 $$ new\r\n");

  // Group 1 is "n", so `$1o` gives "no" and `$&` gives "new"; `$$` is one dollar sign, and `$x`
  // stays as it is written.
  const [hit] = (await search(project, { query: "(n)ew", isRegex: true, replacement: "$1o $& $$1 $x" })).hits;
  expect(hit?.replacement).toBe("no new $1 $x");
});

test("other encodings are found and not replaced, nor is what no checkpoint holds", async () => {
  const project = await openProject();
  writeFileSync(project.at("gb"), Buffer.from([0xd6, 0xd0, 0xce, 0xc4, 0x20, 0x6f, 0x6c, 0x64]));
  writeFileSync(project.at("utf16"), Buffer.from("\uFEFFé old", "utf16le"));
  const { hits } = await search(project, { query: "old", replacement: "new" });
  expect(shown(hits)).toEqual([["old"], ["old"]]);
  // The errors come from two places: `toHit` sets the one for bytes that aren't UTF-8, `placeHits`
  // the one for the UTF-16 mark.
  expect(hits.every(({ replacementError }) => replacementError)).toBe(true);

  writeFileSync(project.at(".gitignore"), "ignored\n");
  writeFileSync(project.at("ignored"), "old");
  const file = project.at("ignored");
  const edits = [{ file, expectedText: "old", replacement: "new" }];
  const answer = await project.openPage().files.replaceInFiles({ rootPath: project.root, edits });
  expect(answer).toMatchObject({ status: "failed", files: [{ file, status: "skipped" }] });
  expect(readFileSync(file, "utf8")).toBe("old");
});

test("a search keeps its limits, and ends with the page's next one", async () => {
  const project = await openProject();
  for (const name of ["a", "b"]) writeFileSync(project.at(name), "word\n".repeat(200));
  // 50 lines from each of the two files.
  expect((await search(project, { query: "word", perFile: 50 })).hits).toHaveLength(100);
  // The first file alone has 200 matches, so the search is ended within it, exactly at the 120th.
  const cut = await search(project, { query: "word", total: 120 });
  expect([cut.hits.length, cut.isCut]).toEqual([120, true]);
  const more = await search(project, { query: "word", files: [project.at("b")] });
  expect([more.hits.length, more.isCut]).toEqual([200, false]);

  const { files } = project.openPage();
  const request = { rootPath: project.root, query: "word", isRegex: false, isCaseSensitive: false };
  // Both start on the same page, so the second aborts the first.
  const [first, second] = await Promise.all([
    files.searchText({ ...request, isWholeWord: false, total: 500 }),
    files.searchText({ ...request, isWholeWord: false, total: 500 }),
  ]);
  expect([first, second]).toMatchObject([{ success: false, code: "ABORTED" }, { success: true }]);
  expect(
    await files.searchText({ ...request, query: "(", isRegex: true, isWholeWord: false, total: 1 }),
  ).toMatchObject({ code: "INVALID_SEARCH" });
});

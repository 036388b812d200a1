/*
 * Checks how conversations of another program are grouped by folder, searched, and assigned to
 * workspaces. The data is plain objects run through the real functions, so no store or host is
 * needed. Paths mix Windows and POSIX forms on purpose, since grouping and matching both depend on
 * normalized paths.
 */
import { expect, it } from "vitest";
import { filterGroups, groupsOf, matchExistingWorkspace, newWorkspaces } from "./workdirGroups.ts";

const session = (title: string, updatedAt: string) => ({
  sourceSessionId: title,
  title,
  updatedAt,
  subagent: false,
  archived: false,
});

it("folders stand in the order of their newest conversations, and a search finds folders and titles", () => {
  const groups = groupsOf("codex", {
    workspaces: [
      { cwd: "/work/old", isRepository: false, sessions: [session("Herons", "2026-01-01")] },
      {
        cwd: "C:\\work\\shop\\",
        isRepository: true,
        sessions: [session("Prices", "2026-01-02"), session("Rounding", "2026-02-02")],
      },
    ],
    orphanSessions: [session("Lost prices", "2026-03-03")],
  });
  // The key has forward slashes and no trailing one. Conversations without a folder come last even
  // though theirs, from March, is the newest.
  expect(groups.map(({ key, sessions }) => [key, sessions.map(({ title }) => title)])).toEqual([
    ["codex::C:/work/shop", ["Rounding", "Prices"]],
    ["codex::/work/old", ["Herons"]],
    ["codex::__orphan__", ["Lost prices"]],
  ]);
  const found = (words: string) => filterGroups(groups, words).map(({ sessions }) => sessions.length);
  // Trimmed and lowercased, this hits the path, so both sessions stay although neither title has
  // the word.
  expect(found(" SHOP")).toEqual([2]);
  // No path has this word, so each group keeps just its matching title.
  expect(found("price")).toEqual([1, 1]);
  expect(found("nothing")).toEqual([]);
});

it.each([
  ["/a/b", "b"],
  ["/a/b/c", "b"],
  ["/a/bc", "a"],
  ["/x", undefined],
])("conversations from %s go to the workspace %s", (folder, name) => {
  // "/a/bc" begins with the text "/a/b" but doesn't lie in it, so it falls to "/a".
  const spaces = [
    { id: "1", name: "a", working_dir: "/a/" },
    { id: "2", name: "b", working_dir: "/a/b" },
    { id: "3", name: "none" },
  ];
  expect(matchExistingWorkspace(folder, spaces)?.name).toBe(name);
});

it("an import makes one workspace for a folder and those in it, whichever comes first", () => {
  const group = (cwd: string) => ({
    key: cwd,
    source: "codex" as const,
    cwd,
    isRepository: false,
    sessions: [],
  });
  const groups = ["/work/proj/sub", "", "/work/proj", "/shop/a", "/other"].map(group);
  // Shortest path first: "" is skipped, "/other" is made, "/shop/a" falls under the existing
  // "/shop", "/work/proj" is made, and its "sub" then finds that one.
  const made = newWorkspaces(groups, [{ id: "1", name: "shop", working_dir: "/shop" }]);
  expect(made.map(({ working_dir }) => working_dir)).toEqual(["/other", "/work/proj"]);
});

/*
 * Checks the functions that change a session by drawing the result as short lines of text, one for
 * each group, and comparing those. The first table feeds stored data of varying completeness to
 * `normalizeWorkspaceSession`; the second applies one change to `PAIR`. Two longer tests follow
 * closed files and the group made for a first preview. `PAIR` is shared between cases, so the
 * functions have to return a new session and leave the old one as it was.
 */
import { expect, test } from "vitest";
import {
  closeFile,
  closePreview,
  type CodeWorkspaceSession,
  lookAtFile,
  moveFileToGroup,
  normalizeWorkspaceSession,
  openFile,
  splitFileToNewGroup,
  withMovedPaths,
  withoutPaths,
  withPreview,
} from "./session.ts";

/**
 * The last file is the active one, and a group without files has null. So `group("left", "/a",
 * "/b")` shows /b.
 */
const group = (id: string, ...openFiles: string[]) => ({
  id,
  openFiles,
  activeFile: openFiles.at(-1) ?? null,
});

/** A session with two groups side by side. */
const PAIR = normalizeWorkspaceSession({
  groupsById: { left: group("left", "/a", "/b"), right: group("right", "/c") },
  layout: { direction: "horizontal", children: [{ key: "left" }, { key: "right" }], sizes: [0.5, 0.5] },
  activeGroupId: "left",
});

/** "left: /a [/b]" is a group that shows /b of two; "~/c" is only looked at. */
function drawn({
  groupsById,
  layout,
  previewFilesByGroup,
  previewActiveByGroup,
}: CodeWorkspaceSession): string[] {
  // Checked with each drawing: a session has a layout exactly when it has groups, so no case can
  // end with one but not the other.
  expect(layout === null).toBe(Object.keys(groupsById).length === 0);
  // Groups are drawn in the order of `groupsById`, not by the layout. The expected lines therefore
  // also fix where a new group is put among the keys.
  return Object.values(groupsById).map(({ id, openFiles, activeFile }) => {
    const preview = previewFilesByGroup[id];
    const isPreview = previewActiveByGroup[id] === true;
    // A preview that shows takes the brackets away from the active file, although `activeFile` is
    // still set. That is how "/a /b [~/e]" comes about.
    const tabs = openFiles.map((file) => (file === activeFile && !isPreview ? `[${file}]` : file));
    if (preview) tabs.push(isPreview ? `[~${preview}]` : `~${preview}`);
    // New groups have a random id of 36 characters after "editor-", which is replaced by "new" to
    // make it comparable. "editor-main" is too short for the pattern and keeps its name.
    return `${id.replace(/^editor-.{36}$/, "new")}: ${tabs.join(" ")}`;
  });
}

// Files stored without groups land in "editor-main". Groups count only if the layout has a place
// for them, so without a layout none are left, and an empty group stays if it is pinned.
test.each([
  [
    "a session from before there were groups",
    { openFiles: ["/a", "/b"], activeFile: "/b" },
    ["editor-main: /a [/b]"],
  ],
  ["groups without a layout", { groupsById: PAIR.groupsById }, []],
  [
    "a group that has no place",
    { groupsById: { ...PAIR.groupsById, lost: group("lost", "/d") }, layout: PAIR.layout },
    ["left: /a [/b]", "right: [/c]"],
  ],
  [
    "an empty group that stays",
    { ...PAIR, groupsById: { ...PAIR.groupsById, right: group("right") }, pinnedGroupIds: ["right"] },
    ["left: /a [/b]", "right: "],
  ],
  ["nothing", {}, []],
])("%s is put in order", (_, stored, expected) => {
  expect(drawn(normalizeWorkspaceSession(stored))).toEqual(expected);
});

// Each case starts from "left: /a [/b]" and "right: [/c]". In the first, /a becomes active and /d
// goes right behind it, before /b. In the one with the deleted folder, "/c/" takes /c/d and also
// /c itself, which empties the right group, while /cd stays because it only begins with the same
// letters.
test.each<[string, (session: CodeWorkspaceSession) => CodeWorkspaceSession, string[]]>([
  [
    "a file opens beside the one that shows",
    (now) => openFile(openFile(now, "/a"), "/d"),
    ["left: /a [/d] /b", "right: [/c]"],
  ],
  [
    "only one file at a time is looked at",
    (now) => lookAtFile(lookAtFile(now, "/d"), "/e"),
    ["left: /a /b [~/e]", "right: [/c]"],
  ],
  [
    "what was looked at can stay",
    (now) => openFile(lookAtFile(now, "/d"), "/d"),
    ["left: /a /b [/d]", "right: [/c]"],
  ],
  [
    "an open file isn't looked at",
    (now) => withPreview(lookAtFile(now, "/d"), "left", "/a", true),
    ["left: /a [/b]", "right: [/c]"],
  ],
  [
    "the neighbour of a closed file shows",
    (now) => closeFile(now, "left", "/b"),
    ["left: [/a]", "right: [/c]"],
  ],
  ["a group goes with its last file", (now) => closeFile(now, "right", "/c"), ["left: /a [/b]"]],
  [
    "but not while somebody looks at another",
    (now) => closeFile(lookAtFile(now, "/d", "right"), "right", "/c"),
    ["left: /a [/b]", "right: [~/d]"],
  ],
  [
    "a tab changes its place",
    (now) => moveFileToGroup(now, "left", "left", "/b", "/a", "before"),
    ["left: [/b] /a", "right: [/c]"],
  ],
  [
    "a tab moves into the other group",
    (now) => moveFileToGroup(now, "right", "left", "/c", "/a"),
    ["left: /a [/c] /b"],
  ],
  [
    "a tab gets a group of its own",
    (now) => splitFileToNewGroup(now, "left", "right", "/a", "top"),
    ["left: [/b]", "new: [/a]", "right: [/c]"],
  ],
  [
    "also the only one, in place of its group",
    (now) => splitFileToNewGroup(now, "right", "right", "/c", "left"),
    ["left: /a [/b]", "new: [/c]"],
  ],
  [
    "a deleted folder takes its files along",
    (now) => withoutPaths(openFile(openFile(now, "/c/d"), "/cd"), ["/c/"]),
    ["left: /a /b [/cd]"],
  ],
  [
    "a renamed file stays open",
    (now) => withMovedPaths(now, (path) => path.replace("/c", "/z")),
    ["left: /a [/b]", "right: [/z]"],
  ],
])("%s", (_, change, expected) => {
  expect(drawn(change(PAIR))).toEqual(expected);
});

// /a is open in both groups, so closing it on the left records nothing yet. Closing it on the
// right does, and closing the preview of /d then puts that in front, which gives "/d", "/a".
test("a file that nobody has open any more stands first among the closed ones", () => {
  const twice = openFile(PAIR, "/a", "right");
  const once = closeFile(twice, "left", "/a");
  expect(once.recentlyClosedFiles).toEqual([]);
  const closed = closePreview(lookAtFile(closeFile(once, "right", "/a"), "/d"), "right");
  expect(closed.recentlyClosedFiles).toEqual(["/d", "/a"]);
});

// Starts without any group, so `lookAtFile` has to make "editor-main" for the preview. Closing the
// preview removes that group again, but the expanded folders have to survive both steps.
test("the first file that somebody looks at has a group, which goes with it", () => {
  const first = lookAtFile(normalizeWorkspaceSession({ expandedDirs: ["/src"] }), "/a");
  expect(drawn(first)).toEqual(["editor-main: [~/a]"]);
  const closed = closePreview(first, "editor-main");
  expect(drawn(closed)).toEqual([]);
  expect(closed.expandedDirs).toEqual(["/src"]);
});

/*
 * Tests the file operations as a page calls them, on real folders and links that openProject
 * provides, with only the trash replaced. Failures come back as results with a code rather than as
 * exceptions, so the tests compare codes and then look at the disk to see that nothing was lost.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { expect, test, vi } from "vitest";
import { firstOf } from "./entries.ts";
import { openProject } from "./testing.ts";

// The fake trash deletes at once and fails for paths ending in "stuck", which imitates a system
// without a trash.
vi.mock("trash", () => ({
  default: async (path: string) => {
    const { rmSync } = await import("node:fs");
    if (path.endsWith("stuck")) throw new Error("There is no trash.");
    rmSync(path, { recursive: true });
  },
}));

/**
 * Names that break code which splits lines, builds shell commands, expands patterns, parses
 * options or decodes URLs.
 */
const HARD_NAMES = ["a\nb", '"q"', "$(touch x)", "-rf", "中 文", "*.ts", "%2e"];

test("a folder lists its folders first, then all by number and name, and links as what they lead to", async () => {
  const project = await openProject();
  const { files } = project.openPage();
  for (const folder of [".git", "b", "a10", "a9"]) mkdirSync(project.at(folder));
  for (const file of ["z", "B", ...HARD_NAMES]) writeFileSync(project.at(file), "");
  // The three links lead to a folder inside the project, to a place that was not opened, and to
  // nothing.
  symlinkSync(project.at("b"), project.at("inner"));
  symlinkSync(project.outside(), project.at("outer"));
  symlinkSync(project.at("nowhere"), project.at("broken"));

  const read = await files.readDir(project.root);
  const entries = read.success ? read.entries : [];
  expect(entries.filter(({ isDirectory }) => isDirectory).map(({ name }) => name)).toEqual([
    "a9",
    "a10",
    "b",
    "inner",
  ]);
  // "inner" comes first because it counts as a folder. The other two count as files and follow by
  // name.
  expect(entries.filter(({ isLink }) => isLink).map(({ name }) => name)).toEqual([
    "inner",
    "broken",
    "outer",
  ]);
  expect(entries.map(({ name }) => name)).toEqual(expect.arrayContaining(HARD_NAMES));
  expect(await files.readDir(project.outside())).toMatchObject({ success: false, code: "EACCES" });
  expect(await files.readDir(project.at("outer"))).toMatchObject({ success: false, code: "EACCES" });
});

test("of a folder that holds too much, the first entries show, as they stand in order", () => {
  const found = ["file10", "File2", "file1", "file3", "zone"].map((name) => ({
    name,
    kind: name === "zone" ? ("folder" as const) : ("file" as const),
  }));
  // The folder goes first, then the numbers count as numbers and case is ignored, so "file10" is
  // the one cut off although it was found first.
  expect(firstOf(found, 4).map(({ name }) => name)).toEqual(["zone", "file1", "File2", "file3"]);
});

test("nothing takes the place of something else", async () => {
  const project = await openProject();
  const { files } = project.openPage();
  expect(await files.createEntry(project.at("a"), "file")).toEqual({ success: true });
  writeFileSync(project.at("a"), "words");
  expect(await files.createEntry(project.at("a"), "file")).toMatchObject({ code: "EEXIST" });
  expect(await files.createEntry(project.at("a"), "folder")).toMatchObject({ code: "EEXIST" });

  await files.createEntry(project.at("b"), "file");
  mkdirSync(project.at("full/inner"), { recursive: true });
  mkdirSync(project.at("other"));
  expect(await files.moveEntry(project.at("b"), project.at("a"))).toMatchObject({ code: "EEXIST" });
  expect(await files.moveEntry(project.at("full"), project.at("other"))).toMatchObject({ code: "EEXIST" });
  // A folder can't move into itself. Nothing has the target name, so the refusal comes from the
  // rename.
  expect(await files.moveEntry(project.at("full"), project.at("full/inner/x"))).toMatchObject({
    success: false,
  });
  // The words written after the file was created prove that neither the repeated creation nor the
  // refused move replaced it.
  expect(readFileSync(project.at("a"), "utf8")).toBe("words");

  for (const name of HARD_NAMES) {
    expect(await files.moveEntry(project.at("a"), project.at("other", name))).toEqual({ success: true });
    expect(await files.moveEntry(project.at("other", name), project.at("a"))).toEqual({ success: true });
  }
  // Where the disk ignores case, the target name already finds the folder itself, and that must
  // not count as something in the way.
  expect(await files.moveEntry(project.at("full"), project.at("Full"))).toEqual({ success: true });
});

test("a link is moved and removed itself, an opened folder never", async () => {
  const project = await openProject();
  const { files } = project.openPage();
  writeFileSync(project.outside("key"), "secret");
  symlinkSync(project.outside(), project.at("link"));
  expect(await files.moveEntry(project.at("link"), project.at("moved"))).toEqual({ success: true });
  expect(await files.trashEntries([project.at("moved")])).toEqual({ success: true, failed: [] });
  // The link is gone, while the file in the folder it led to is still there.
  expect([existsSync(project.at("moved")), existsSync(project.outside("key"))]).toEqual([false, true]);

  // An opened folder, a file outside, the home folder and the root must each be reported as failed
  // and stay.
  for (const path of [project.root, project.outside("key"), homedir(), "/"])
    expect(await files.trashEntries([path])).toMatchObject({ failed: [{ path }] });
  expect(await files.moveEntry(project.root, project.outside("x"))).toMatchObject({ success: false });
});

test("where there is no trash, the person can still delete for good", async () => {
  const project = await openProject();
  const { files } = project.openPage();
  mkdirSync(project.at("stuck"));
  writeFileSync(project.at("stuck", "a"), "");
  const path = project.at("stuck");
  // The failure has its own code, by which a page can tell that deleting for good is what remains.
  expect(await files.trashEntries([path])).toMatchObject({ failed: [{ path, code: "NO_TRASH" }] });
  expect(await files.deleteEntries([path])).toEqual({ success: true, failed: [] });
  expect(existsSync(path)).toBe(false);
});

import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createFileDialog } from "./fileDialog.ts";
import { createFileSystem } from "./fileSystem.ts";
import { createGrants } from "./grants.ts";
import { safeName } from "./safeName.ts";

let root: string;
const at = (...path: string[]) => join(root, ...path);
const read = (...path: string[]) => readFileSync(at(...path), "utf8");

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "norvane-files-"));
  for (const folder of ["project", "secret", "downloads", "agents"]) mkdirSync(at(folder));
  writeFileSync(at("secret", "key"), "key");
  symlinkSync(at("secret"), at("project", "link"));
});
afterEach(() => rmSync(root, { recursive: true }));

function open() {
  const grants = createGrants(at("folders.json"), at("agents"));
  return {
    grants,
    files: createFileSystem(grants, at("agents")),
    dialog: createFileDialog(grants, at("agents")),
  };
}

test("files are written only where the user opened the way", async () => {
  const { files, dialog, grants } = open();
  const canWrite = async (...path: string[]) => (await files.writeBinaryFile(at(...path), "YQ==")).success;
  expect(await canWrite("project", "a")).toBe(false);

  await dialog.choose({ kind: "open", paths: [at("project")] });
  await dialog.choose({ kind: "save", paths: [at("downloads", "report.pdf")] });
  expect([await canWrite("project", "a"), await canWrite("downloads", "report.pdf")]).toEqual([true, true]);
  expect(read("project", "a")).toBe("a");
  expect(await canWrite("project", `${"报".repeat(83)}.xlsx`)).toBe(true); // as long as a name can be
  for (const path of [
    ["downloads", "other"],
    ["project", "..", "secret", "key"],
    ["project", "link", "key"],
  ]) {
    expect(await canWrite(...path)).toBe(false);
  }

  const window = {};
  grants.setSpaceFolder(window, at("secret"));
  expect(await canWrite("secret", "a")).toBe(true);
  grants.setSpaceFolder(window, null);
  expect(await canWrite("secret", "a")).toBe(false);

  const afterRestart = open();
  expect(await afterRestart.files.writeBinaryFile(at("project", "b"), "")).toEqual({ success: true });
});

test("a replacement over many files changes each whole or not at all", async () => {
  const { files, dialog } = open();
  await dialog.choose({ kind: "open", paths: [at("project")] });
  writeFileSync(at("project", "a.txt"), "你 one two one");
  writeFileSync(at("project", "b.txt"), "one two");
  const edit = (name: string, expectedText: string, start?: number) => ({
    file: at("project", name),
    expectedText,
    replacement: "<>",
    ...(start === undefined ? {} : { byteRange: { start, end: start + expectedText.length } }),
  });

  const result = await files.replaceInFiles({
    rootPath: at("project"),
    edits: [
      edit("a.txt", "one", 12),
      edit("a.txt", "two"),
      edit("b.txt", "one"),
      edit("b.txt", "changed since"),
      edit("link/key", "key"),
    ],
  });

  expect(result).toMatchObject({ success: false, status: "partial", totalReplacements: 2 });
  expect(result.files.map(({ status }) => status)).toEqual(["success", "skipped", "failed"]);
  expect([read("project", "a.txt"), read("project", "b.txt"), read("secret", "key")]).toEqual([
    "你 one <> <>",
    "one two",
    "key",
  ]);
});

test("every space has a folder of its own, whatever it is called", async () => {
  const { files } = open();
  const folderOf = async (spaceName: string) =>
    (await files.ensureDefaultAgentDir({ organizationName: "../团队", spaceName })).path;
  const names = ["默认工作空间", "a/b", "a:b", "..", "", "con", "名".repeat(200)];
  const folders = await Promise.all(names.map(folderOf));

  expect(new Set(folders).size).toBe(names.length);
  for (const folder of folders) expect(folder).toMatch(new RegExp(`^${at("agents")}/[^/]+/[^/]+$`));
  expect(folders[0]).toBe(at("agents", safeName("../团队"), "默认工作空间"));
  expect(await folderOf("a/b")).toBe(folders[1]);
});

test("the dialog lists a folder without what can't be opened", async () => {
  symlinkSync(at("gone"), at("project", "broken"));
  writeFileSync(at("project", ".hidden"), "1234");
  const { path, parent, entries } = await open().dialog.list(at("project"));
  expect([path, parent]).toEqual([at("project"), root]);
  expect(
    entries.map(({ name, isFolder, hidden, size }) => [name, isFolder, hidden, size]).toSorted(),
  ).toEqual([
    [".hidden", false, true, 4],
    ["link", true, false, 0],
  ]);
  await expect(open().dialog.createFolder(at("project"), "../escaped")).rejects.toThrow();
});

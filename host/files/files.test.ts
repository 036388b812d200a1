/*
 * Runs the grants together with the file system, the dialog and the opener on real files in a
 * temporary folder. Before each test that folder is made anew, with a link in `project` that leads
 * out to `secret`. A test opens a way with `dialog.choose` or `grants.allowFolder` and then tries
 * what lies inside, beside and behind it. Calling `open` again builds everything anew over the
 * same `folders.json`, so it stands for a restart: only what was stored is still known.
 */
import {
  linkSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { homedir, tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { CheckpointOperations } from "#protocol/host/checkpoint.ts";
import { createFileOpener } from "../desktop/openFile.ts";
import { createFileDialog } from "./fileDialog.ts";
import { createFileSystem } from "./fileSystem.ts";
import { createGrants, type Owner } from "./grants.ts";
import { onlyWhereAllowed } from "./onlyWhereAllowed.ts";
import { safeName } from "../core/safeName.ts";
import { createWatching } from "./watching.ts";

let root: string;
/**
 * `join` resolves "..", so a path given with it arrives as the plain path it leads to.
 */
const at = (...path: string[]) => join(root, ...path);
const read = (...path: string[]) => readFileSync(at(...path), "utf8");

beforeEach(() => {
  // The system's temporary folder may itself be reached by a link, as on macOS, and the tests
  // compare with resolved paths.
  root = realpathSync(mkdtempSync(join(tmpdir(), "norvane-files-")));
  for (const folder of ["project", "secret", "downloads", "agents", "data"]) mkdirSync(at(folder));
  writeFileSync(at("secret", "key"), "key");
  symlinkSync(at("secret"), at("project", "link"));
});
afterEach(() => rmSync(root, { recursive: true }));

const ada: Owner = { accountId: "ada", organizationId: "team" };

/**
 * Another owner gets the same stored grants, which shows whether these are kept apart by account
 * and organisation.
 */
function open(owner = ada) {
  const grants = createGrants({
    file: at("data", "folders.json"),
    agentFolders: at("agents"),
    ownData: at("data"),
  });
  const page = async () => owner;
  return {
    grants,
    files: createFileSystem(
      grants,
      page,
      createWatching(() => undefined),
      {
        signal: new AbortController().signal,
        unsentBytes: 0,
      },
    ),
    dialog: createFileDialog(grants, page, at("agents")),
    opener: createFileOpener(grants, page),
  };
}

test("files are written only where the user opened the way", async () => {
  const { files, dialog } = open();
  const canWrite = async (...path: string[]) => (await files.writeBinaryFile(at(...path), "YQ==")).success;
  expect(await canWrite("project", "a")).toBe(false);

  await dialog.choose({ kind: "open", paths: [at("project")] });
  // Saving opens the one file that was named, not its folder: `downloads/other` stays closed
  // below.
  await dialog.choose({ kind: "save", paths: [at("downloads", "report.pdf")] });
  expect([await canWrite("project", "a"), await canWrite("downloads", "report.pdf")]).toEqual([true, true]);
  expect(read("project", "a")).toBe("a");
  // "报" takes 3 bytes in UTF-8, so the name has 83 × 3 + 5 = 254, just under the 255 that common
  // file systems allow.
  expect(await canWrite("project", `${"报".repeat(83)}.xlsx`)).toBe(true); // as long as a name can be
  // A neighbour of the saved file, a path that leaves the open folder, and a link in the open
  // folder that leads out of it.
  for (const path of [
    ["downloads", "other"],
    ["project", "..", "secret", "key"],
    ["project", "link", "key"],
  ]) {
    expect(await canWrite(...path)).toBe(false);
  }

  // Nothing is chosen this time, so the write succeeds only if the first choice was stored.
  const afterRestart = open();
  expect(await afterRestart.files.writeBinaryFile(at("project", "b"), "")).toEqual({ success: true });
});

test("what a workspace names opens nothing: the person is asked once, and can take the answer back", async () => {
  const { grants } = open();
  const counts = async (path: string, owner = ada) => (await grants.find(owner, path)) !== null;
  expect(await grants.isQuestion(ada, at("project"))).toBe(true);
  // Asking `isQuestion` already uses the question up, so the second call says no although nobody
  // has answered.
  expect(await grants.isQuestion(ada, at("project"))).toBe(false);
  expect(await counts(at("project"))).toBe(false);

  await grants.allowFolder(ada, at("project"));
  expect(await grants.list("ada")).toEqual([
    { folder: at("project"), organizationId: "team", isAllowed: true },
  ]);
  expect(await counts(at("project", "a"))).toBe(true);
  // A grant holds for one account in one organisation; changing either of them closes the folder.
  expect(await counts(at("project", "a"), { ...ada, organizationId: "other" })).toBe(false);
  expect(await counts(at("project", "a"), { ...ada, accountId: "bob" })).toBe(false);

  await grants.forget(ada, at("project"));
  expect(await counts(at("project", "a"))).toBe(false);
  // Forgetting also brings the question back, unlike refusing, which is still remembered after a
  // restart.
  expect(await grants.isQuestion(ada, at("project"))).toBe(true);
  await grants.refuseFolder(ada, at("project"));
  expect(await open().grants.isQuestion(ada, at("project"))).toBe(false);
});

test("the home folder, disks, the system and our own data never count, whoever chooses them", async () => {
  const { grants, dialog, files } = open();
  const closed = ["/", homedir(), dirname(homedir()), "/etc", "/usr/lib", at("data"), at("data", "host")];
  // Choosing them raises no error; they are simply not counted afterwards.
  await dialog.choose({ kind: "open", paths: closed });
  for (const folder of closed) {
    // The second argument of `expect` names the folder when the test fails, as the loop would
    // otherwise hide which one it was.
    expect(await grants.find(ada, folder), folder).toBeNull();
    expect(await grants.isQuestion(ada, folder), folder).toBe(false);
  }
  // The root contains both `data` and `project`. Opening it opens `project`, but our own data
  // stays closed even inside a chosen folder.
  await dialog.choose({ kind: "open", paths: [root] });
  expect(await files.writeBinaryFile(at("data", "credentials.json"), "YQ==")).toMatchObject({
    success: false,
  });
  expect(await files.writeBinaryFile(at("project", "a"), "YQ==")).toEqual({ success: true });
});

test("checkpoints keep to the folders that count", async () => {
  const { grants } = open();
  // Only `restore` is needed here, hence the cast. As a mock it also shows whether it was reached.
  const restore = vi.fn(async () => ({ success: true }));
  const checkpoints = onlyWhereAllowed(
    { restore } as unknown as CheckpointOperations,
    grants,
    async () => ada,
  );
  expect(await checkpoints.restore(at("project"), "a")).toMatchObject({ success: false });
  // The refusal has to come before the work: a failed answer after a restore would be too late.
  expect(restore).not.toHaveBeenCalled();
  await grants.allowFolder(ada, at("project"));
  expect(await checkpoints.restore(at("project"), "a")).toEqual({ success: true });
  // The link lies in the allowed folder, but what counts is where it leads.
  expect(await checkpoints.restore(at("project", "link"), "a")).toMatchObject({ success: false });
});

test("a replacement over many files changes each whole or not at all", async () => {
  const { files, dialog } = open();
  await dialog.choose({ kind: "open", paths: [at("project")] });
  // Positions are bytes: "你" fills 0 to 2, the first "one" 4 to 6, "two" 8 to 10 and the second
  // "one" 12 to 14. Counted in characters the second "one" would start at 10, so 12 tells the two
  // ways apart.
  writeFileSync(at("project", "a.txt"), "你 one two one");
  writeFileSync(at("project", "b.txt"), "one two");
  // The end is reckoned from the text's length, which equals its bytes only while the expected
  // text is ASCII. Without a start the edit carries no range.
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

  // Both edits of `a.txt` count. In `b.txt` "one" would have fitted, but "changed since" doesn't,
  // so neither is applied or counted.
  expect(result).toMatchObject({ success: false, status: "partial", totalReplacements: 2 });
  // One result for each file, in the order they were first named: `a.txt`, `b.txt`, `link/key`.
  expect(result.files.map(({ status }) => status)).toEqual(["success", "skipped", "failed"]);
  expect([read("project", "a.txt"), read("project", "b.txt"), read("secret", "key")]).toEqual([
    "你 one <> <>",
    "one two",
    "key",
  ]);
});

test("a replacement respects what is write-protected, and reaches a file under all its names", async () => {
  const { files, dialog } = open();
  await dialog.choose({ kind: "open", paths: [at("project")] });
  writeFileSync(at("project", "shared.txt"), "one");
  // Two names for one file on disk. Putting a new file in place of `shared.txt` would leave the
  // old text under the other name, so this one is read at the end.
  linkSync(at("project", "shared.txt"), at("project", "other name.txt"));
  // Nobody may write to it, though its folder would allow replacing it.
  writeFileSync(at("project", "fixed.txt"), "one", { mode: 0o444 });
  const edits = ["shared.txt", "fixed.txt"].map((name) => ({
    file: at("project", name),
    expectedText: "one",
    replacement: "two",
  }));
  const result = await files.replaceInFiles({ rootPath: at("project"), edits });
  expect(result.files).toMatchObject([{ status: "success" }, { status: "failed", code: "EACCES" }]);
  expect([read("project", "other name.txt"), read("project", "fixed.txt")]).toEqual(["two", "one"]);
});

test("every space has a folder of its own, whatever it is called", async () => {
  const { files } = open();
  const folderOf = async (spaceName: string) =>
    (await files.ensureDefaultAgentDir({ organizationName: "../团队", spaceName })).path;
  // Names with separators, a way up, nothing at all, a device name of Windows and 600 bytes of
  // UTF-8. "a/b" and "a:b" must not end in the same folder either.
  const names = ["默认工作空间", "a/b", "a:b", "..", "", "con", "名".repeat(200)];
  // All are asked for at once, so they must also stay apart when made at the same time.
  const folders = await Promise.all(names.map(folderOf));

  expect(new Set(folders).size).toBe(names.length);
  // Exactly two levels below `agents`, so neither the organisation's "../" nor a "/" in a space's
  // name leads elsewhere.
  for (const folder of folders) expect(folder).toMatch(new RegExp(`^${at("agents")}/[^/]+/[^/]+$`));
  expect(folders[0]).toBe(at("agents", safeName("../团队"), "默认工作空间"));
  expect(await folderOf("a/b")).toBe(folders[1]);
});

test("people and organisations of one name share no folder", async () => {
  const organizationName = "Personal";
  const request = { organizationName, spaceName: "Home" };
  // Each call starts anew, so whose folder is whose must come from what was stored. The owner has
  // no organisation; the request names it.
  const folderOf = async (accountId: string, organizationId?: string) =>
    (
      await open({ accountId, organizationId: null }).files.ensureDefaultAgentDir({
        ...request,
        organizationId,
      })
    ).path;

  // One after another, since the order decides: the first gets the plain name, and later ones of
  // the same name must get another.
  const folders = [await folderOf("ada", "o1"), await folderOf("bob", "o2"), await folderOf("ada", "o3")];
  expect(folders[0]).toBe(at("agents", organizationName, "Home"));
  expect(new Set(folders).size).toBe(3);
  expect([await folderOf("ada", "o1"), await folderOf("bob", "o2"), await folderOf("ada", "o3")]).toEqual(
    folders,
  );

  // made for an organisation that is being created, which gets it by working there
  const { grants } = open();
  const forNew = (await folderOf("ada"))!;
  // Until an organisation takes it, the same folder is given again instead of a second one.
  expect(await folderOf("ada")).toBe(forNew);
  expect(await grants.isQuestion({ accountId: "ada", organizationId: "o4" }, forNew)).toBe(false);
  expect(await grants.find({ accountId: "ada", organizationId: "o4" }, forNew)).not.toBeNull();
  // Depends on the two lines before: now that `o4` has the folder, the next request without an
  // organisation needs a new one.
  expect(await folderOf("ada")).not.toBe(forNew);
});

test("the dialog lists a folder without what can't be opened", async () => {
  // Leads nowhere, so it is missing from the list below, while the link to `secret` appears as a
  // folder.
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

test("pages read only where the user opened the way", async () => {
  const { files, dialog, opener } = open();
  const [project, secret] = [at("project"), at("secret", "key")];
  expect(await files.pathExists(project)).toMatchObject({ success: false, exists: false });
  await dialog.choose({ kind: "open", paths: [project] });
  await files.writeBinaryFile(at("project", "说明.txt"), Buffer.from("你好").toString("base64"));
  await files.writeBinaryFile(at("project", "run.desktop"), "YQ==");

  expect(await files.pathExists(project)).toMatchObject({ exists: true, isDirectory: true, isEmpty: false });
  expect(await files.pathExists(at("project", "none"))).toMatchObject({ success: true, exists: false });
  const preview = (path: string, maxBytes?: number) =>
    files.readFilePreview(path, maxBytes === undefined ? {} : { maxBytes });
  expect(await preview(at("project", "说明.txt"), 4)).toEqual({
    success: true,
    content: "你",
    truncated: true,
  });
  // A limit of 0 must not hide that this is a folder.
  expect(await preview(project, 0)).toMatchObject({ success: false, code: "EISDIR" });
  expect(await preview(at("project", "none"))).toMatchObject({ success: false, code: "ENOENT" });
  expect((await files.readBinaryFile(at("project", "说明.txt"))).data).toEqual(Buffer.from("你好"));

  expect(await preview(secret)).toMatchObject({ success: false, code: "EACCES" });
  await expect(files.readBinaryFile(secret)).rejects.toThrow("not opened");
  expect(await opener.openPath(secret)).toMatchObject({ success: false });
  // The file lies in an open folder and is still refused, as opening a `.desktop` file would start
  // a program.
  expect(await opener.openPath(at("project", "run.desktop"))).toMatchObject({
    success: false,
    error: expect.stringContaining("program"),
  });
});

test("a single file that the person chose stays open over a restart, as long as a tab shows it", async () => {
  const before = open();
  await before.dialog.choose({ kind: "open", paths: [at("secret", "key")] });
  await before.files.keepChosenFiles([]);
  const canRead = async ({ files }: ReturnType<typeof open>) =>
    (await files.readFilePreview(at("secret", "key"))).success;
  // In the run in which the file was chosen, an empty list doesn't close it.
  expect(await canRead(before)).toBe(true);

  const after = open();
  await after.files.keepChosenFiles([at("secret", "key")]);
  expect([await canRead(after), await canRead(open({ ...ada, accountId: "bob" }))]).toEqual([true, false]);
  // After a restart the list decides: a file that is no longer in it is closed at once.
  await after.files.keepChosenFiles([]);
  expect(await canRead(after)).toBe(false);
});

// The endings are tried plainly, behind a path that leads upwards, and before a space, which
// Windows drops from the end of a name.
test.each(["run.exe", "../run.desktop", "run.exe "])(
  "an uploaded program named %j isn't opened",
  async (name) => {
    expect(await open().opener.openCopy(name, Buffer.from("x"))).toMatchObject({
      success: false,
      error: expect.stringContaining("program"),
    });
  },
);

test("a lost folder is looked for beside where it was, and in today's home folder", async () => {
  // `homedir` follows HOME on Unix, so `bob` becomes today's home folder while the lost paths
  // still name `ada`.
  vi.stubEnv("HOME", at("bob"));
  // Registered at once, so that HOME is restored even if an expectation below fails.
  onTestFinished(() => void vi.unstubAllEnvs());
  mkdirSync(at("bob", "Documents", "Shop"), { recursive: true });
  const { dialog } = open();
  const startAt = async (...path: string[]) => (await dialog.open({ folder: at(...path) })).folder;
  expect(await startAt("ada", "Documents", "Shop")).toBe(at("bob", "Documents", "Shop"));
  // Not found in the home folder either, so the nearest folder that still exists is taken; for
  // `ada/Plans` that is the root.
  expect(await startAt("project", "Shop")).toBe(at("project"));
  expect(await startAt("ada", "Plans")).toBe(root);
});

/*
 * Checks that text files survive being read and written through a page's `files`, using real files
 * in a project that each test opens for itself. The usual path is bytes put on the disk with
 * node:fs, a `readText`, its answer handed back to `writeText`, and a look at the disk afterwards.
 * The `version` in an answer ties these calls together: a write is taken only while the file still
 * has that version, and null means that no file may be there yet. Refusals come back as answers
 * with a `code`, so they are compared, not caught.
 */
import {
  chmodSync,
  linkSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { expect, test } from "vitest";
import { openProject } from "./testing.ts";

/**
 * 中文 and a line feed in GB18030. The bytes can't pass for UTF-8: 0xd6 would begin a letter of two
 * bytes, and 0xd0 can't continue one.
 */
const GB = Buffer.from([0xd6, 0xd0, 0xce, 0xc4, 0x0a]);

// Only the fields named in a row's form are compared, so a row may leave out `lineEnd`. The text
// is what the editor gets, with "\n" for each line end and without the mark.
test.each([
  ["plain text", Buffer.from("a\nb\n"), { encoding: "utf-8", lineEnd: "\n", hasBom: false }, "a\nb\n"],
  [
    "Windows lines",
    Buffer.from("a\r\nb\r\n"),
    { encoding: "utf-8", lineEnd: "\r\n", hasBom: false },
    "a\nb\n",
  ],
  ["a mark at the start", Buffer.from("\uFEFFa\n"), { encoding: "utf-8", hasBom: true }, "a\n"],
  ["UTF-16", Buffer.from("\uFEFFaé\r\n", "utf16le"), { encoding: "utf-16le", hasBom: true }, "aé\n"],
  ["GB18030", GB, { encoding: "gb18030", hasBom: false }, "中文\n"],
  ["windows-1252", Buffer.from("caf\xe9", "latin1"), { encoding: "windows-1252" }, "café"],
  ["nothing", Buffer.alloc(0), { encoding: "utf-8", lineEnd: "\n" }, ""],
])("%s comes back from an editor byte by byte", async (_, bytes, form, text) => {
  const project = await openProject();
  const { files } = project.openPage();
  writeFileSync(project.at("a"), bytes);
  const read = await files.readText(project.at("a"));
  expect(read).toMatchObject({ success: true, text, isWritable: true, ...form });
  if (!read.success) return;
  expect(await files.writeText(project.at("a"), { ...read, text: `${text}x` })).toMatchObject({
    success: true,
  });
  const again = await files.readText(project.at("a"));
  expect(again).toMatchObject({ text: `${text}x`, ...form });
  // The old text needs the new version: the write of the longer text has changed the file, so the
  // version in `read` would be answered with "CHANGED" and the bytes would stay one letter too
  // long.
  await files.writeText(project.at("a"), { ...read, ...(again.success && { version: again.version }) });
  expect(readFileSync(project.at("a"))).toEqual(bytes);
});

test("mixed line ends become the more frequent one, and the editor is told", async () => {
  const project = await openProject();
  const { files } = project.openPage();
  writeFileSync(project.at("a"), "a\r\nb\nc\r\n");
  const read = await files.readText(project.at("a"));
  // Two "\r\n" stand against one "\n", so the former wins and the lone "\n" after b is what
  // changes on writing.
  expect(read).toMatchObject({ lineEnd: "\r\n", hasMixedLineEnds: true });
  if (read.success) await files.writeText(project.at("a"), read);
  expect(readFileSync(project.at("a"), "utf8")).toBe("a\r\nb\r\nc\r\n");
});

test("nobody's words are written over", async () => {
  const project = await openProject();
  // Two pages, so that the refusal has to come from the state of the file and not from what one
  // page remembers.
  const [one, other] = [project.openPage().files, project.openPage().files];
  const file = { text: "one", encoding: "utf-8", lineEnd: "\n", hasBom: false } as const;
  // The folder `new` doesn't exist either; a null version lets the write make it.
  const first = await one.writeText(project.at("new", "a"), { ...file, version: null });
  expect(first).toMatchObject({ success: true });
  expect(await other.writeText(project.at("new", "a"), { ...file, version: null })).toMatchObject({
    code: "CHANGED",
  });

  const version = first.success ? first.version : "";
  // Both writes carry the same version, and the queue for the path runs them one after the other.
  // The second then finds another version than its own. "one" and "two" are equally long, so the
  // size alone wouldn't show it.
  const answers = await Promise.all(
    ["two", "three"].map((text) => one.writeText(project.at("new", "a"), { ...file, text, version })),
  );
  // whichever came first
  const written = answers.findIndex(({ success }) => success);
  // Also fails if neither write succeeded: `written` is then -1, and there is no third answer to
  // match.
  expect(answers[1 - written]).toMatchObject({ code: "CHANGED" });
  expect(readFileSync(project.at("new", "a"), "utf8")).toBe(["two", "three"][written]);

  rmSync(project.at("new", "a"));
  // A file that has gone counts as changed too, so a write with a version doesn't bring it back.
  expect(await one.writeText(project.at("new", "a"), { ...file, version })).toMatchObject({
    code: "CHANGED",
  });
});

test("a letter that the file's encoding lacks is refused", async () => {
  const project = await openProject();
  const { files } = project.openPage();
  writeFileSync(project.at("a"), "caf\xe9", "latin1");
  const read = await files.readText(project.at("a"));
  if (!read.success) throw new Error(read.error);
  // `writeText` decodes what it has encoded and compares the two before it opens the file, so the
  // old bytes are untouched.
  expect(await files.writeText(project.at("a"), { ...read, text: "中" })).toMatchObject({ code: "ENCODING" });
  expect(readFileSync(project.at("a"), "latin1")).toBe("caf\xe9");
});

test("a file with several names stays one file", async () => {
  const project = await openProject();
  const { files } = project.openPage();
  writeFileSync(project.at("a"), "a long text");
  linkSync(project.at("a"), project.at("b"));
  const read = await files.readText(project.at("a"));
  if (read.success) await files.writeText(project.at("a"), { ...read, text: "short" });
  // The file is overwritten in its place, which must also cut it: "short" over "a long text" would
  // otherwise leave "shortg text".
  expect(readFileSync(project.at("b"), "utf8")).toBe("short");
  expect(statSync(project.at("b")).nlink).toBe(2);
});

test("a link opens as the file to which it leads, and is compared by its own text", async () => {
  const project = await openProject();
  const { files } = project.openPage();
  writeFileSync(project.at("a"), "words\n");
  symlinkSync("a", project.at("inner"));
  symlinkSync("/etc/passwd", project.at("outer"));
  expect(await files.readText(project.at("a"), { asKept: true })).toMatchObject({ text: "words\n" });
  expect(await files.readText(project.at("inner"))).toMatchObject({ text: "words\n", isLink: true });
  // With `asKept` the answer is the link's target as it was written, here the relative "a", and
  // not the words behind it.
  expect(await files.readText(project.at("inner"), { asKept: true })).toMatchObject({ text: "a" });
  expect(await files.readText(project.at("outer"))).toMatchObject({ code: "EACCES" });
  // Reading the link itself touches nothing outside the project, so this works where following it
  // is refused.
  expect(await files.readText(project.at("outer"), { asKept: true })).toMatchObject({ text: "/etc/passwd" });
});

test("what is no text, too large, write-protected or closed says so", async () => {
  const project = await openProject();
  const { files } = project.openPage();
  mkdirSync(project.at("folder"));
  writeFileSync(project.at("binary"), Buffer.from([1, 0, 2]));
  // One byte above the limit; a file of exactly 20 MiB still passes the size check.
  writeFileSync(project.at("large"), Buffer.alloc(20 * 1024 * 1024 + 1, "a"));
  writeFileSync(project.outside("key"), "secret");
  symlinkSync(project.outside("key"), project.at("link"));
  // what can't be read as UTF-16 would be lost
  writeFileSync(project.at("damaged"), Buffer.from([0xff, 0xfe, 0x41, 0x00, 0x42]));
  writeFileSync(project.at("protected"), "a");
  // The mode itself is looked at, not just whether access is granted, so this also holds for a
  // user whom the system lets write anywhere.
  chmodSync(project.at("protected"), 0o444);

  const codes = ["binary", "large", "link", "none", "folder"].map(async (name) => {
    const read = await files.readText(project.at(name));
    return read.success ? "read" : read.code;
  });
  expect(await Promise.all(codes)).toEqual(["BINARY", "TOO_LARGE", "EACCES", "ENOENT", "EISDIR"]);
  // After the mark and one letter a single byte is left over, half a UTF-16 unit. Encoding the
  // decoded text again gives other bytes than before, and so the file is only shown.
  expect(await files.readText(project.at("damaged"))).toMatchObject({ isWritable: false });
  const read = await files.readText(project.at("protected"));
  expect(read).toMatchObject({ isWritable: false });
  if (read.success)
    expect(await files.writeText(project.at("protected"), read)).toMatchObject({ code: "EACCES" });
});

test.runIf(process.platform === "linux")(
  "a file whose name is no text is listed, found, edited, renamed and deleted like any other",
  async () => {
    const project = await openProject();
    const { files } = project.openPage();
    // latin1 makes one byte of each letter, so "\xd6" is the byte 0xd6 on the disk, where a string
    // would be written as UTF-8.
    const raw = (name: string) => Buffer.from(project.at(name), "latin1");
    mkdirSync(raw("\xd6\xd0"));
    writeFileSync(raw("\xd6\xd0/caf\xe9.txt"), "old words\n");

    const [folder] = await namesIn(files, project.root);
    const [path = ""] = await namesIn(files, folder!);
    expect([folder, path]).toEqual([project.at("\udcd6\udcd0"), `${folder}/caf\udce9.txt`]);
    const listed = await files.listFiles(project.root);
    expect(listed).toMatchObject({ files: "\udcd6\udcd0/caf\udce9.txt" });
    const query = { query: "words", isRegex: false, isCaseSensitive: false, isWholeWord: false, total: 9 };
    const found = await files.searchText({ rootPath: project.root, ...query });
    expect(found).toMatchObject({ hits: [{ file: path }] });

    const read = await files.readText(path);
    if (!read.success) throw new Error(read.error);
    expect(await files.writeText(path, { ...read, text: "new\n" })).toMatchObject({ success: true });
    expect(readFileSync(raw("\xd6\xd0/caf\xe9.txt"), "utf8")).toBe("new\n");
    expect(await files.moveEntry(path, `${folder}/café.txt`)).toEqual({ success: true });
    expect(await files.moveEntry(folder!, project.at("中"))).toEqual({ success: true });
    // An ordinary string finds the file only if both renames wrote real UTF-8 names.
    expect(readFileSync(project.at("中/café.txt"), "utf8")).toBe("new\n");

    writeFileSync(raw("\xff"), "");
    expect(await files.deleteEntries([project.at("\udcff")])).toEqual({ success: true, failed: [] });
    expect(await namesIn(files, project.root)).toEqual([project.at("中")]);
  },
);

/**
 * Gives whole paths, not bare names. A folder that can't be read gives an empty list, which then
 * fails the caller's comparison.
 */
async function namesIn(
  files: ReturnType<Awaited<ReturnType<typeof openProject>>["openPage"]>["files"],
  folder: string,
) {
  const read = await files.readDir(folder);
  return read.success ? read.entries.map(({ path }) => path) : [];
}

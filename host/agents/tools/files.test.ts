/*
 * Runs the file tools against real files in a folder that is started afresh for each test, and
 * checks both the answers and what is on the disk afterwards. Most tests write files with
 * `test.write`, call a tool by its name with `test.call`, and compare the result with `success` or
 * `failure`. Where the words that a model gets matter, the result goes through `wordsForModel` as
 * JSON. The order of calls counts: an existing file can be changed only after the same agent has
 * read or written it, so the tests of changes begin with `read_file`.
 */
import {
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import sharp from "sharp";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { wordsForModel } from "./result.ts";
import { startTestTools, type TestTools } from "./testing.ts";

/**
 * Set anew before each test. The tables of `it.each` are built before that, so their functions are
 * handed a path instead of reading `test.folder` themselves.
 */
let test: TestTools;
beforeEach(async () => {
  test = await startTestTools();
});
afterEach(() => test.close());

const read = (path: string) => readFileSync(join(test.folder, path), "utf8");
/**
 * Only the named fields of `data` are compared, but another field beside `success` and `data`
 * would fail.
 */
const success = (data: object) => ({ success: true, data: expect.objectContaining(data) });
/**
 * The message stays open here, so tests that care for its words use `toMatchObject` instead.
 */
const failure = (error_kind: string) => expect.objectContaining({ success: false, error_kind });

describe("reading", () => {
  it("gives the lines asked for, numbered for the model", async () => {
    test.write("a.ts", "one\r\ntwo\r\nthree\r\n");
    // Lines count from 1, so offset 2 is "two". The line end after "three" begins no fourth line,
    // and the `\r` is no part of the content.
    const result = await test.call("read_file", { path: "a.ts", offset: 2, limit: 1 });
    expect(result).toEqual(success({ content: "two", start_line: 2, num_lines: 1, total_lines: 3 }));
    const words = wordsForModel("", test.session, "read_file", JSON.stringify(result));
    // Number, tab, text: the number is the line's place in the file, not in the excerpt.
    expect(words.text).toBe("2\ttwo\n\n(lines 2–2 of 3)");
  });

  it("gives long paragraphs whole, and of one that a small model can't hold the beginning", async () => {
    // One line of 4,000 characters, which a run with the usual context window must get uncut.
    const paragraph = "条款".repeat(2_000);
    test.write("contract.md", `${paragraph}\nEnd`);
    expect(await test.call("read_file", { path: "contract.md" })).toEqual(
      success({ content: `${paragraph}\nEnd` }),
    );
    const small = test.run({ modelContextWindow: 8_192 });
    // At least 500 pairs, so 1,000 characters, must remain before the mark. The `.*` lets the cut
    // fall within a pair.
    const content = expect.stringMatching(/^(条款){500,}.* \(line cut\)/);
    expect(await test.call("read_file", { path: "contract.md" }, small)).toEqual(success({ content }));
  });

  // Each function makes something at the path `a`, or leaves it missing, and the last column is
  // the kind of error that reading it must give.
  it.each([
    ["nothing", () => undefined, "resource_not_found"],
    ["a folder", (file: string) => mkdirSync(file), "invalid_param_format"],
    ["no text", (file: string) => writeFileSync(file, Buffer.from([1, 0, 2])), "invalid_param_format"],
    [
      "3 GB",
      (file: string) => {
        // `truncateSync` needs a file that exists, so an empty one is made first.
        writeFileSync(file, "");
        // Lengthens the file to 3,000,000,000 bytes without the test having to hold or write them.
        truncateSync(file, 3e9);
      },
      "param_too_large",
    ],
  ])("says in words that there is %s", async (_what, make, kind) => {
    make(join(test.folder, "a"));
    expect(await test.call("read_file", { path: "a" })).toEqual(failure(kind));
  });

  // The third column is a part of the message that names the next step. In the first row the quote
  // in the name must be escaped for a shell: `it's.doc` becomes `'it'\''s.doc'`.
  it.each([
    ["it's.doc", "\xd0\0", "--convert-to docx 'it'\\''s.doc'"],
    ["sums.xlsx", "PK\0", "import_table_file"],
    ["data.bin", "\0", "`file`"],
    ["cut.png", "\x89PNG", "damaged"],
  ])("tells which way leads to the words of %s", async (name, content, way) => {
    // Latin-1 makes one byte of each character. As UTF-8, `\xd0` would become two bytes and the
    // file would begin differently.
    test.write(name, Buffer.from(content, "latin1"));
    const result = await test.call("read_file", { path: name });
    expect(result).toMatchObject({ success: false, error: { message: expect.stringContaining(way) } });
  });

  // The second row has characters of four bytes in GB18030, which take two UTF-16 units each in a
  // string. In the last row `ff fe` is the byte order mark, which must not show up in the content.
  it.each([
    ["GB18030", [0xc4, 0xe3, 0xba, 0xc3, 0xa3, 0xac, 0x41, 0x6e, 0x6e], "你好，Ann"],
    ["GB18030", [0xc3, 0xfb, 0x95, 0x34, 0xb2, 0x35, 0x95, 0x34, 0xb2, 0x35], "名𠮷𠮷"],
    ["WINDOWS-1252", [0xe9, 0x74, 0xe9, 0x20, 0xe0, 0x20, 0x4e, 0xee, 0x6d, 0x65, 0x73], "été à Nîmes"],
    ["UTF-16", [0xff, 0xfe, 0x41, 0x00, 0xe9, 0x00], "Aé"],
  ])("gives the words of a file in %s, and says so", async (encoding, bytes, content) => {
    test.write("old.txt", Buffer.from(bytes));
    const result = await test.call("read_file", { path: "old.txt" });
    expect(result).toEqual(success({ content, encoding }));
    const { text } = wordsForModel("", test.session, "read_file", JSON.stringify(result));
    // The model also gets the command that converts the file, with the same name of the encoding
    // as in the result.
    expect(text).toContain(`iconv -f ${encoding} -t UTF-8`);
  });

  it("shows a picture as it was, whatever becomes of the file", async () => {
    const create = { width: 8, height: 8, channels: 3, background: "red" } as const;
    const bytes = await sharp({ create }).png().toBuffer();
    test.write("a.png", bytes);
    const result = await test.call("read_file", { path: "a.png" });
    // With the file gone before the words are made, the picture can't be read from its old place
    // any more.
    rmSync(join(test.folder, "a.png"));
    const accounts = join(test.ownData, "accounts");
    const { pictures } = wordsForModel(accounts, test.session, "read_file", JSON.stringify(result));
    // The data must equal the bytes written, so a picture this small may not be encoded anew.
    expect(pictures).toEqual([{ name: join(test.folder, "a.png"), mediaType: "image/png", data: bytes }]);
    // what came from elsewhere names no file of this computer
    const forged = {
      success: true,
      data: { picture: { media_type: "image/png", file: "../../../folders.json" } },
    };
    const words = wordsForModel(accounts, test.session, "read_file", JSON.stringify(forged));
    expect(words.pictures).toBeUndefined();
  });
});

describe("searching", () => {
  it("finds names and lines, and passes over what is ignored, secret or no business of the folder", async () => {
    test.write("src/a.ts", "const key = 1;\n");
    test.write("build/a.ts", "const key = 2;\n");
    test.write(".gitignore", "build\n");
    // Each of these holds "key" and would be a match if its name didn't keep it out.
    for (const name of [".env", "id_rsa", "credentials"]) test.write(name, "key=3\n");
    // A leading dot alone hides nothing: this file must be found, unlike `.env`.
    test.write(".github/ci.yml", "key: 4\n");
    mkdirSync(join(test.base, "other"));
    writeFileSync(join(test.base, "other", "b.ts"), "key");
    // `b.ts` would match both searches below, so it would show up if either followed the link.
    symlinkSync(join(test.base, "other"), join(test.folder, "linked"));
    expect(await test.call("grep_search", { pattern: "KEY", case_insensitive: true })).toEqual(
      success({ output: ".github/ci.yml:1:key: 4\nsrc/a.ts:1:const key = 1;", total_files: 2 }),
    );
    // A pattern without a folder matches at any depth, here in `src`.
    expect(await test.call("glob_search", { glob_pattern: "*.ts" })).toEqual(
      success({ files: ["src/a.ts"], total_files: 1 }),
    );
    // "é" takes two bytes in UTF-8, so "needle" begins at character 2,000 but at byte 2,500. An
    // excerpt that mixed up the two counts could miss it.
    test.write("min.js", `${"é=1;".repeat(500)}needle${";".repeat(2_000)}`);
    // Both ends are cut, with at least 90 characters kept before the match.
    const output = expect.stringMatching(/^min\.js:1:… .{90,}needle;+ …$/);
    expect(await test.call("grep_search", { pattern: "needle" })).toEqual(success({ output }));
    // Finding nothing is a success with words of its own, while a pattern that is no valid
    // expression, below, is a failure.
    expect(await test.call("grep_search", { pattern: "nothing like it" })).toEqual(
      success({ output: "No matches found.", total_matches: 0 }),
    );
    expect(await test.call("grep_search", { pattern: "(" })).toEqual(failure("invalid_param_format"));
  });

  it("lists folders with the sizes of files", async () => {
    test.write("src/a.ts", "1234");
    // A folder comes before what it holds and has no size. Depth 2 is what brings in `src/a.ts`.
    const entries = [
      { path: "src", type: "folder" },
      { path: "src/a.ts", type: "file", size: 4 },
    ];
    expect(await test.call("list_directory", { depth: 2 })).toEqual(success({ entries, truncated: false }));
  });

  it("lists the first files of a large folder by their names, and says how many are missing", async () => {
    // The names run from 1000 to 1619, all of four digits, so their order as text is that of the
    // numbers.
    for (let number = 0; number < 620; number++) test.write(`${1_000 + number}.jpg`, "");
    const result = await test.call("list_directory", {});
    const { text } = wordsForModel("", test.session, "list_directory", JSON.stringify(result));
    const lines = text.split("\n");
    expect([lines[0], lines[499], lines[500]]).toEqual([
      "1000.jpg  0",
      "1499.jpg  0",
      "(120 more aren't shown; `ls` shows them all)",
    ]);
  });

  it("a folder is no file", async () => {
    const message = "This is a folder. Use list_directory.";
    expect(await test.call("read_file", { path: "." })).toMatchObject({ error: { message } });
  });
});

describe("changing", () => {
  it("keeps line ends, the byte order mark and everything else of a file", async () => {
    test.write("a.txt", "\uFEFFone\r\ntwo\r\nthree\r\n");
    await test.call("read_file", { path: "a.txt" });
    // The agent writes `\n` although the file has `\r\n`. The text must be found all the same, and
    // its replacement gets the file's line ends.
    const edit = { path: "a.txt", old_string: "one\ntwo", new_string: "1\n2" };
    expect(await test.call("edit_file", edit)).toEqual(success({ replacements: 1 }));
    expect(read("a.txt")).toBe("\uFEFF1\r\n2\r\nthree\r\n");
    // There is no second read: a successful edit has to count as knowing the new content. Neither
    // the mark nor `\r` is in `contents`, yet both must be kept.
    await test.call("write_file", { path: "a.txt", contents: "new\ntext\n" });
    expect(read("a.txt")).toBe("\uFEFFnew\r\ntext\r\n");
  });

  it("makes several changes or none", async () => {
    test.write("a.txt", "a b a");
    await test.call("read_file", { path: "a.txt" });
    const edit = (...edits: object[]) => test.call("edit_file", { path: "a.txt", edits });
    // `$&` stands for the matched text in `String.replace`, so it shows whether the new text is
    // put in literally.
    const change = { old_string: "b", new_string: "$&" };
    // "a" occurs twice, which is refused without `replace_all`. The change before it would work,
    // so the untouched file proves that nothing is written until every change has been found
    // possible.
    expect(await edit(change, { old_string: "a", new_string: "c" })).toEqual(failure("invalid_param_format"));
    expect(await edit(change, { old_string: "x", new_string: "c" })).toEqual(failure("resource_not_found"));
    expect(read("a.txt")).toBe("a b a");
    // "a b a" becomes "a $& a", and then "c $& c".
    await edit(change, { old_string: "a", new_string: "c", replace_all: true });
    expect(read("a.txt")).toBe("c $& c");
  });

  it("takes no text out that the agent only forgot to replace", async () => {
    test.write("a.txt", "keep");
    await test.call("read_file", { path: "a.txt" });
    const edit = { path: "a.txt", old_string: "keep" };
    // A missing `new_string` is an error and not a deletion. Once it is given, the same edit goes
    // through.
    expect(await test.call("edit_file", edit)).toEqual(failure("missing_required_param"));
    expect(read("a.txt")).toBe("keep");
    await test.call("edit_file", { ...edit, new_string: "" });
    expect(read("a.txt")).toBe("");
  });

  it("shows where the text stands with other spaces, or without the numbers of lines", async () => {
    test.write("a.ts", "one\n\tif (a) {\n\t\tgo();\n\t}\n");
    await test.call("read_file", { path: "a.ts" });
    // The first text has four spaces for each tab; the second was copied with the line numbers and
    // tabs that reading puts before each line.
    for (const old_string of ["    if (a) {\n        go();", "2\t\tif (a) {\n3\t\t\tgo();"]) {
      const result = await test.call("edit_file", { path: "a.ts", old_string, new_string: "x" });
      // The message ends with the lines as they really stand, tabs included, so the agent can copy
      // them.
      const message = expect.stringMatching(/from line 2 on.*:\n\tif \(a\) \{\n\t\tgo\(\);$/);
      expect(result).toMatchObject({ error: { message } });
    }
  });

  it("touches nothing that the agent doesn't know as it is now", async () => {
    const file = test.write("a.txt", "old");
    const edit = { path: "a.txt", old_string: "o", new_string: "O" };
    const write = { path: "a.txt", contents: "new" };
    // Nothing was read yet, so there is no hash to compare with.
    expect(await test.call("edit_file", edit)).toEqual(failure("tool_stale_read"));
    expect(await test.call("write_file", write)).toEqual(failure("tool_stale_read"));
    await test.call("read_file", { path: "a.txt" });
    // Written past the tools, as another program would, so the remembered hash no longer fits.
    writeFileSync(file, "old, and what the person added");
    expect(await test.call("edit_file", edit)).toEqual(failure("tool_stale_read"));
    expect(await test.call("write_file", write)).toEqual(failure("tool_stale_read"));
    expect(read("a.txt")).toBe("old, and what the person added");
  });

  it("leaves alone what can't be written back byte by byte", async () => {
    test.write("a.txt", Buffer.from([0x61, 0xe9, 0x62])); // "aéb" of an old program
    await test.call("read_file", { path: "a.txt" });
    // A lone `e9` is no valid UTF-8. Reading the file works, but an edit is refused even though it
    // doesn't touch that byte.
    const result = await test.call("edit_file", { path: "a.txt", old_string: "a", new_string: "b" });
    expect(result).toEqual(failure("invalid_param_format"));
  });

  it("shows what changed as a patch", async () => {
    const file = test.write("a.txt", "one\ntwo\n");
    await test.call("read_file", { path: "a.txt" });
    const result = await test.call("edit_file", { path: "a.txt", old_string: "two", new_string: "three" });
    const unified_diff = "@@ -1,2 +1,2 @@\n one\n-two\n+three\n";
    const counts = { added_lines: 1, removed_lines: 1 };
    // Changes are kept under the full path, although the call gave a relative one.
    expect(result).toEqual(success({ changes: { [file]: { unified_diff, ...counts } } }));
  });

  it("counts all lines of a change that is too long to be shown whole", async () => {
    // 46 characters a line make 230,000, nearly twice what the whole result may have. The file is
    // new, so no read is needed before.
    const contents = "A line of some forty letters, as many as here\n".repeat(5_000);
    const result = await test.call("write_file", { path: "a.txt", contents });
    const change = expect.objectContaining({ added_lines: 5_000, removed_lines: 0, is_cut: true });
    expect(result).toEqual(success({ changes: { [join(test.folder, "a.txt")]: change } }));
    expect(JSON.stringify(result).length).toBeLessThan(120_000);
  });
});

it("a link is deleted, and not what it leads to", async () => {
  test.write("real/a.txt", "a");
  // The target is relative to the folder of the link, so it means `real` beside it.
  symlinkSync("real", join(test.folder, "linked"));
  // The link leads out of the folder, but deleting concerns only the link itself, which lies
  // inside.
  symlinkSync("/etc", join(test.folder, "system"));
  expect(await test.call("delete_file", { path: "linked" })).toEqual(success({}));
  expect(await test.call("delete_file", { path: "system" })).toEqual(success({}));
  expect(read("real/a.txt")).toBe("a");
  expect(existsSync(join(test.folder, "linked"))).toBe(false);
});

it("calls are understood as other programs' tools take them", async () => {
  // Other names for `path` and `contents`. Further down, a number comes as text and a list as JSON
  // in a string.
  const write = { file_path: "a.txt", content: "one\ntwo\n" };
  expect(await test.call("write_file", write)).toEqual(success({ created: true }));
  expect(await test.call("read_file", { filename: "a.txt", limit: "1" })).toEqual(
    success({ content: "one" }),
  );
  const edits = JSON.stringify([{ old_string: "one", new_string: "1" }]);
  expect(await test.call("edit_file", { path: "a.txt", edits })).toEqual(success({ replacements: 1 }));
  const edit = { path: "a.txt", old_str: "two", new_str: "2" };
  expect(await test.call("edit_file", edit)).toEqual(success({ replacements: 1 }));
  expect(read("a.txt")).toBe("1\n2\n");
});

it("a wrong call is told what is wrong with it", async () => {
  expect(await test.call("read_file", {})).toEqual(failure("missing_required_param"));
  // Leniency has its bounds: "1" passes for a number above, but a number doesn't pass for a path.
  expect(await test.call("read_file", { path: 5 })).toEqual(failure("invalid_param_format"));
  const small = test.run({ modelContextWindow: 8_192 });
  // The answer to an unknown tool lists the ones this run has, so the model can choose again.
  expect(await test.call("fly", {}, small)).toMatchObject({
    error_kind: "host_unsupported",
    error: { message: expect.stringMatching(/"fly"\. You have: read_file, /) },
  });
  expect(await test.call("todo", { action: "update", id: "9" })).toMatchObject({
    error: { message: expect.stringContaining("No list is open.") },
  });
});

it("a working folder that has vanished is missed, and not made anew", async () => {
  rmSync(test.folder, { recursive: true });
  const calls: [string, object][] = [
    ["list_directory", {}],
    ["read_file", { path: "a.txt" }],
    ["write_file", { path: "a.txt", contents: "a" }],
    ["run_terminal_command", { command: "ls" }],
  ];
  for (const [name, input] of calls)
    expect(await test.call(name, { ...input })).toEqual(failure("cwd_not_found"));
  // Writing must not create the missing parent folder, which would hide that the person's folder
  // is gone.
  expect(existsSync(test.folder)).toBe(false);
});

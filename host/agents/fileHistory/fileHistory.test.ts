import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createCheckpoints } from "../../checkpoints/checkpoints.ts";
import { written } from "../../files/written.ts";
import type { SessionRef } from "../contracts.ts";
import { sessionFolder } from "../sessionFolder.ts";
import { actionsOf, decideAll, startTestTools, type TestTools } from "../tools/testing.ts";

let test: TestTools;
beforeEach(async () => {
  test = await startTestTools();
});
afterEach(() => test.close());

/** What was noted of each file, as "path: before > after", by step. */
async function steps(session: SessionRef = test.session) {
  const { contents } = createCheckpoints(join(test.ownData, "checkpoints"), test.ownData);
  const all = await test.runner.files.steps(session);
  const textOf = async (file: { blob: string } | null) =>
    file ? String((await contents.read(test.folder, [file.blob])).get(file.blob)) : "-";
  return Promise.all(
    all.map(({ changes }) =>
      Promise.all(
        changes.map(
          async ({ path, before, after, reason }) =>
            `${path}: ${reason ?? `${await textOf(before)} > ${await textOf(after)}`}`,
        ),
      ),
    ),
  );
}

const command = (text: string, run = test.run()) => test.call("run_terminal_command", { command: text }, run);

it("notes what each call does to files, also to ignored ones that it names", async () => {
  test.write("a.txt", "a");
  test.write(".gitignore", "*.log");
  const run = test.run();
  await test.callAll(
    [
      ["read_file", { path: "a.txt" }],
      ["write_file", { path: "a.txt", contents: "b" }],
      ["write_file", { path: "new.log", contents: "new" }],
      ["run_terminal_command", { command: "printf c > a.txt; printf d > d.txt" }],
    ],
    run,
  );
  const files = await test.runner.endRun(run);
  expect(await steps()).toEqual([["a.txt: a > b"], ["new.log: - > new"], ["a.txt: b > c", "d.txt: - > d"]]);
  expect(files).toMatchObject({
    checkpointHash: expect.any(String),
    checkpointFolder: test.folder,
    summary: { changed: 3, insertions: 3, deletions: 1 },
  });
});

it("leaves out what the person saves while a command runs", async () => {
  test.write("a.txt", "a");
  const run = test.run();
  const working = command("printf b > b.txt; until [ -e go ]; do sleep 0.01; done", run);
  await expect.poll(() => existsSync(join(test.folder, "b.txt"))).toBe(true);
  test.write("a.txt", "the person's");
  written(test.folder, ["a.txt", "go"]);
  test.write("go", "");
  await working;
  await test.runner.endRun(run);
  expect(await steps()).toEqual([["b.txt: - > b"]]);
});

it("notes what a command writes behind its call, and nothing of what happened beside it", async () => {
  const run = test.run();
  const wait = "until [ -e go ]; do sleep 0.01; done";
  const input = {
    command: `printf a > a.txt; ${wait}; printf b >> a.txt; printf b > b.txt`,
    run_in_background: true,
  };
  await test.call("run_terminal_command", input, run);
  await expect.poll(() => existsSync(join(test.folder, "a.txt"))).toBe(true);
  await test.call("write_file", { path: "tool.txt", contents: "c" }, run);
  test.write("own.txt", "the person's");
  written(test.folder, ["own.txt", "go"]);
  test.write("go", "");
  const left = async () => (await steps()).flat();
  await expect.poll(left).toContain("b.txt: - > b");
  expect((await left()).filter((one) => !/^[ab].txt/.test(one))).toEqual(["tool.txt: - > c"]);
  expect((await left()).at(-2)).toMatch(/^a.txt: .* > ab$/);
});

it("takes nobody's word for a file that changed while two conversations were at work", async () => {
  const run = test.run();
  const other = { ...test.run(), session: { ...test.session, sessionId: "other" } };
  const working = command("printf 1 > one.txt; until [ -e go ]; do sleep 0.01; done", run);
  await expect.poll(() => existsSync(join(test.folder, "one.txt"))).toBe(true);
  await command("printf 2 > two.txt; touch go", other);
  await working;
  await Promise.all([run, other].map(test.runner.endRun));
  expect(await steps()).toEqual([["one.txt: - > 1"], ["go: changed_between", "two.txt: changed_between"]]);
  expect(await steps(other.session)).toEqual([["go: changed_between", "two.txt: changed_between"]]);
});

it("reads what earlier versions have noted of whole runs", async () => {
  const checkpoints = createCheckpoints(join(test.ownData, "checkpoints"), test.ownData);
  test.write("a.txt", "a");
  const { treeHash: before } = await checkpoints.writeTree(test.folder);
  test.write("a.txt", "b");
  const { treeHash: after } = await checkpoints.writeTree(test.folder);
  const line = { runId: "r", messageId: "m", folder: test.folder, before, at: "" };
  const folder = sessionFolder(join(test.ownData, "accounts"), test.session);
  mkdirSync(folder, { recursive: true });
  const lines = [line, { ...line, after }].map((one) => JSON.stringify(one));
  writeFileSync(join(folder, "file-history.jsonl"), lines.join("\n"));
  expect(await steps()).toEqual([["a.txt: a > b"]]);
});

it("asks before anything is deleted that it could not keep", async () => {
  await test.close();
  const checkpoints = createCheckpoints("/nowhere", "/nowhere");
  test = await startTestTools({
    checkpoints: {
      ...checkpoints,
      contents: { ...checkpoints.contents, keep: () => Promise.reject(new Error("Git is not installed.")) },
    },
  });
  test.write("a.txt", "a");
  test.state.answer = decideAll("approve");
  expect(await test.call("delete_file", { path: "a.txt" })).toMatchObject({ success: true });
  expect(actionsOf(test.state.asked[0])[0]).toMatchObject({ lost_paths: [join(test.folder, "a.txt")] });
});

it.each([
  ["a file that it keeps", "a.txt", true],
  ["a folder of such files", "src", true],
  ["what a build makes again", "node_modules", true],
  ["an ignored file", "notes.log", false],
  ["a folder with an ignored file", "logs", false],
  ["a recording", "film.mov", false],
  ["a folder with a recording", "films", false],
  ["the results of a long calculation", "out", false],
])("%s is deleted without a question: %s %s", async (_what, path, isQuiet) => {
  test.write(".gitignore", "*.log\nnode_modules\nout\n");
  for (const film of ["film.mov", "films/film.mov"]) test.write(film, Buffer.alloc(2 * 1024 * 1024));
  for (const file of [
    "a.txt",
    "src/a.txt",
    "node_modules/a/a.js",
    "notes.log",
    "out/results.csv",
    "logs/a.txt",
    "logs/deep/a.log",
  ])
    test.write(file, "a");
  await test.call("delete_file", { path });
  expect(test.state.asked).toHaveLength(isQuiet ? 0 : 1);
});

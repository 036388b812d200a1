import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createCheckpoints } from "../../checkpoints/checkpoints.ts";
import { sessionFolder } from "../sessionFolder.ts";
import { actionsOf, decideAll, startTestTools, type TestTools } from "../tools/testing.ts";

let test: TestTools;
beforeEach(async () => {
  test = await startTestTools();
});
afterEach(() => test.close());

const entries = () => {
  const folder = sessionFolder(join(test.ownData, "accounts"), test.session);
  const lines = readFileSync(join(folder, "file-history.jsonl"), "utf8").trim().split("\n");
  return lines.map((line) => JSON.parse(line));
};

it("keeps how files were before a run changed them, and after it", async () => {
  test.write("a.txt", "before");
  const run = test.run();
  await test.callAll(
    [
      ["read_file", { path: "a.txt" }],
      ["write_file", { path: "a.txt", contents: "between" }],
    ],
    run,
  );
  expect(entries()).toMatchObject([{ runId: run.runId, folder: test.folder }]);
  await test.call("write_file", { path: "a.txt", contents: "after" }, run);
  await test.runner.endRun(run);

  const [, whole, ...more] = entries();
  expect(more).toEqual([]);
  const checkpoints = createCheckpoints(join(test.ownData, "checkpoints"), test.ownData);
  const { diffs } = await checkpoints.diff(test.folder, whole.after, whole.before);
  expect(diffs).toEqual([{ relativePath: "a.txt", before: "before", after: "after" }]);
});

it("keeps only the files that a call names, and the whole folder before a command", async () => {
  for (const name of ["a.txt", "b.txt"]) test.write(name, name);
  const run = test.run();
  await test.call("write_file", { path: "new.txt", contents: "new" }, run);
  await test.call("delete_file", { path: "a.txt" }, run);
  await test.call("run_terminal_command", { command: "touch c.txt" }, run);
  expect(entries().map(({ paths }) => paths)).toEqual([["new.txt"], ["a.txt"], undefined]);
  const checkpoints = createCheckpoints(join(test.ownData, "checkpoints"), test.ownData);
  const [nothing, named, whole] = entries().map(({ before }) => before);
  const filesSince = async (state: string) =>
    (await checkpoints.diff(test.folder, state, nothing)).diffs?.map(({ relativePath }) => relativePath);
  expect([await filesSince(named), await filesSince(whole)]).toEqual([["a.txt"], ["b.txt", "new.txt"]]);
});

it("asks before anything is deleted that it could not keep", async () => {
  await test.close();
  const checkpoints = createCheckpoints("/nowhere", "/nowhere");
  test = await startTestTools({
    checkpoints: {
      ...checkpoints,
      writeTree: async () => ({ success: false, error: "Git is not installed." }),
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

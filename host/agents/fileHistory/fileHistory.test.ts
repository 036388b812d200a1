import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createCheckpoints } from "../../checkpoints/checkpoints.ts";
import { sessionFolder } from "../sessionFolder.ts";
import { startTestTools, type TestTools } from "../tools/testing.ts";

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

it.each([
  ["a file that it keeps", "a.txt", true],
  ["a folder of such files", "src", true],
  ["what a build makes again", "node_modules", true],
  ["an ignored file", "notes.log", false],
  ["a folder with an ignored file", "logs", false],
])("%s is deleted without a question: %s %s", async (_what, path, isQuiet) => {
  test.write(".gitignore", "*.log\nnode_modules\n");
  for (const file of [
    "a.txt",
    "src/a.txt",
    "node_modules/a/a.js",
    "notes.log",
    "logs/a.txt",
    "logs/deep/a.log",
  ])
    test.write(file, "a");
  await test.call("delete_file", { path });
  expect(test.state.asked).toHaveLength(isQuiet ? 0 : 1);
});

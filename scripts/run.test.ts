import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { expect, test } from "vitest";

test("git commands never reach the repository whose hook runs the tests", () => {
  const folder = mkdtempSync(join(tmpdir(), "norvane-run-"));
  writeFileSync(join(folder, "task.ts"), "console.log(Object.keys(process.env).join())");
  const task = relative(import.meta.dirname, join(folder, "task"));
  const env = { ...process.env, GIT_DIR: folder, GIT_INDEX_FILE: "index", GIT_AUTHOR_NAME: "Ada" };
  const names = execFileSync(process.execPath, [join(import.meta.dirname, "run.mjs"), task], {
    env,
  })
    .toString()
    .trim();
  expect(names.split(",").filter((name) => /^GIT_(DIR|INDEX|AUTHOR_NAME)/.test(name))).toEqual([
    "GIT_AUTHOR_NAME",
  ]);
  rmSync(folder, { recursive: true });
});

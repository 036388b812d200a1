/*
 * Runs run.mjs as a separate Node process in throwaway folders, and judges it by its output, its
 * exit status and the files it leaves. One test gives it a task that prints the names of its
 * environment variables. The other copies it into a small npm project whose lock file names first
 * a missing archive, then a real one.
 */
import { execFileSync, spawnSync } from "node:child_process";
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { expect, onTestFinished, test } from "vitest";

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
  // The pattern lets all three variables set above through, so GIT_DIR and GIT_INDEX_FILE must be
  // gone while GIT_AUTHOR_NAME is kept.
  expect(names.split(",").filter((name) => /^GIT_(DIR|INDEX|AUTHOR_NAME)/.test(name))).toEqual([
    "GIT_AUTHOR_NAME",
  ]);
  rmSync(folder, { recursive: true });
});

test("new packages take the place of those in use only when all of them have come", () => {
  const folder = mkdtempSync(join(tmpdir(), "norvane-run-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const write = (path: string, content: unknown) =>
    writeFileSync(join(folder, path), JSON.stringify(content));
  for (const name of ["scripts", "boat", "node_modules/boat"])
    mkdirSync(join(folder, name), { recursive: true });
  copyFileSync(join(import.meta.dirname, "run.mjs"), join(folder, "scripts/run.mjs"));
  writeFileSync(join(folder, "scripts/sail.ts"), "console.log('sails')");
  const before = { packages: { "node_modules/boat": { version: "1.0.0" } } };
  write("node_modules/.package-lock.json", before);
  write("node_modules/boat/package.json", { name: "boat", version: "1.0.0" });
  write("boat/package.json", { name: "boat", version: "2.0.0" });
  // This writes boat-2.0.0.tgz into the folder, while node_modules still holds 1.0.0.
  execFileSync("npm", ["pack", "--silent", "./boat"], { cwd: folder });

  const sail = (boat: string) => {
    const root = { name: "harbour", version: "1.0.0", dependencies: { boat } };
    write("package.json", root);
    const locked = { version: "2.0.0", resolved: boat };
    write("package-lock.json", {
      ...root,
      lockfileVersion: 3,
      packages: { "": root, "node_modules/boat": locked },
    });
    // Unlike execFileSync this doesn't throw on a failing status, which is part of the answer.
    const { stdout, status } = spawnSync(process.execPath, [join(folder, "scripts/run.mjs"), "sail"], {
      encoding: "utf8",
    });
    const { version } = JSON.parse(readFileSync(join(folder, "node_modules/boat/package.json"), "utf8"));
    return { status, sails: stdout.includes("sails"), version };
  };
  // The failing run comes first: after the good one 2.0.0 would be in place already, and a kept
  // 1.0.0 couldn't be seen.
  expect(sail(`file:${folder}/missing.tgz`)).toEqual({ status: 1, sails: false, version: "1.0.0" });
  expect(sail(`file:${folder}/boat-2.0.0.tgz`)).toEqual({ status: 0, sails: true, version: "2.0.0" });
  // Without a .cache folder this is false and fails too: it must exist and be empty.
  expect(existsSync(join(folder, ".cache")) && readdirSync(join(folder, ".cache"))).toEqual([]);
});

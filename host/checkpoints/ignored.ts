import { execFile } from "node:child_process";
import { rmSync } from "node:fs";
import { mkdtemp } from "node:fs/promises";
import { devNull, tmpdir } from "node:os";
import { join } from "node:path";
import { createGit, lines, list } from "./git.ts";

/** Which of these paths the folder's own rules leave out of every state. */
export async function findIgnored(folder: string, paths: readonly string[]): Promise<Set<string>> {
  const names = paths.filter(Boolean);
  if (names.length === 0) return new Set();
  const env = {
    ...process.env,
    GIT_DIR: await emptyRepository(),
    GIT_WORK_TREE: folder,
    GIT_CONFIG_GLOBAL: devNull,
    GIT_CONFIG_NOSYSTEM: "1",
  };
  const args = ["check-ignore", "--no-index", "--stdin", "-z"];
  return new Promise((resolve, reject) => {
    const options = { cwd: folder, env, encoding: "buffer", maxBuffer: Infinity } as const;
    const checking = execFile("git", args, options, (error, output) => {
      if (!error || error.code === 1) resolve(new Set(lines(output)));
      else reject(error);
    });
    checking.stdin?.on("error", () => undefined); // git may have ended already
    checking.stdin?.end(list(names));
  });
}

let making: Promise<string> | undefined;

/** Git tells rules only where it has a repository; ours must not depend on what the folder's own one says. */
const emptyRepository = () =>
  (making ??= (async () => {
    const repository = await mkdtemp(join(tmpdir(), "norvane-rules-"));
    process.once("exit", () => rmSync(repository, { recursive: true, force: true }));
    await createGit({ repository, folder: repository, ownData: repository })([
      "init",
      "--quiet",
      "--template=",
    ]);
    return repository;
  })());

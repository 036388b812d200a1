/*
 * Sets up a real git repository in an opened project for tests, reachable in two ways: through the
 * operations that a page gets, and through the git program itself. Both work on the same folder,
 * so a test can change it with one and look with the other.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { ada, openProject } from "../files/testing.ts";
import { createGitOperations } from "./operations.ts";
import { createOwnIndexes } from "./ownIndex.ts";
import { createProgramAnswers } from "./programs.ts";
import { createGitRunner } from "./run.ts";
import { createStatusReader } from "./status.ts";

const AUTHOR = ["-c", "user.name=Ada", "-c", "user.email=ada@example.com"];

/** An opened folder with a repository in it, its git as a page has it, and git as in a terminal. */
export async function openRepository({ isInUse = false } = {}) {
  const project = await openProject();
  // Lies beside the root, so that accounts and indexes don't turn up as new files in the
  // repository's status.
  const data = join(project.root, "..", "data");
  const answers = createProgramAnswers(join(data, "accounts"));
  const runner = createGitRunner(createOwnIndexes(join(data, "indexes")), answers);
  const { git, repositoryPrograms } = createGitOperations({
    git: runner,
    answers,
    grants: project.grants,
    ownerOfPage: async () => ada,
    readStatus: createStatusReader(runner),
    isInUse: async () => isInUse,
  });
  // Throws when git fails. Trimming also takes a blank from the front: " M a" arrives as "M a".
  const shell = (...args: string[]) =>
    execFileSync("git", [...AUTHOR, ...args], { cwd: project.root, encoding: "utf8", stdio: "pipe" }).trim();
  const write = (path: string, content: string | Uint8Array) => {
    mkdirSync(dirname(project.at(path)), { recursive: true });
    writeFileSync(project.at(path), content);
  };
  shell("init", "-q", "-b", "main");
  return {
    ...project,
    git,
    repositoryPrograms,
    shell,
    write,
    // Stages whatever has changed in the folder, not only these files; without any change it still
    // makes a commit.
    commit(files: Record<string, string>, message = "change") {
      for (const [path, content] of Object.entries(files)) write(path, content);
      shell("add", "-A");
      shell("commit", "-q", "--allow-empty", "-m", message);
      return shell("rev-parse", "HEAD");
    },
  };
}

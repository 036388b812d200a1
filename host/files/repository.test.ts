/*
 * Builds real git repositories in a temporary folder and checks which one `findRepository` names
 * for a folder, and when it answers null. The first test uses links that git itself sets up, the
 * second `.git` files written by hand.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { findRepository } from "./repository.ts";

let top: string;
// Resolved, because `findRepository` expects paths without links and the system's temporary folder
// may be reached through one.
beforeEach(() => (top = realpathSync(mkdtempSync(join(tmpdir(), "norvane-repository-")))));
afterEach(() => rmSync(top, { recursive: true }));

function createRepository(name: string) {
  const folder = join(top, name);
  mkdirSync(join(folder, "part"), { recursive: true });
  writeFileSync(join(folder, "part", "a.txt"), "a");
  const git = (...args: string[]) => execFileSync("git", args, { cwd: folder, stdio: "pipe" });
  git("init", "-q");
  git("add", ".");
  git("-c", "user.name=a", "-c", "user.email=a@b.c", "commit", "-qm", "First");
  return { folder, git, gitFolder: join(folder, ".git") };
}

test("a part, a working tree and a submodule belong to the repository that knows them", async () => {
  const { folder, git, gitFolder } = createRepository("main");
  const library = createRepository("library");
  const tree = join(top, "tree");
  git("worktree", "add", "-q", tree);
  // Git may refuse to clone a submodule from a local path unless the file protocol is allowed.
  git("-c", "protocol.file.allow=always", "submodule", "--quiet", "add", library.folder, "library");

  expect(await findRepository(join(folder, "part"), top)).toEqual({ folder, gitFolder });
  expect(await findRepository(tree, top)).toEqual({ folder, gitFolder });
  // This history's folder is called `library`, not `.git`, so its parent isn't taken for the
  // working folder.
  expect(await findRepository(join(folder, "library"), top)).toMatchObject({
    gitFolder: join(gitFolder, "modules", "library"),
  });
  expect(await findRepository(folder, top)).toBeNull();
  expect(await findRepository(join(folder, "part"), join(folder, "part"))).toBeNull();
});

test("a file that names somebody else's history opens nothing", async () => {
  const { gitFolder } = createRepository("other");
  const folder = join(top, "copied");
  mkdirSync(join(folder, "forged"), { recursive: true });
  writeFileSync(join(folder, ".git"), `gitdir: ${gitFolder}\n`);
  expect(await findRepository(folder, top)).toBeNull();

  // Now `forged` names the other history and points back at `copied/.git`, yet it doesn't lie
  // inside that history, so it still counts for nothing.
  writeFileSync(join(folder, ".git"), "gitdir: forged\n");
  writeFileSync(join(folder, "forged", "commondir"), gitFolder);
  writeFileSync(join(folder, "forged", "gitdir"), join(folder, ".git"));
  expect(await findRepository(folder, top)).toBeNull();
});

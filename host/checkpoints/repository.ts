import { appendFile, mkdir, rm, stat, writeFile } from "node:fs/promises";
import { devNull } from "node:os";
import { join } from "node:path";
import { createGit, type Git, type GitFolders } from "./git.ts";

const CONFIG = `[core]
  bare = false
  autocrlf = false
  safecrlf = false
  fsmonitor = false
  longpaths = true
  hooksPath = ${JSON.stringify(devNull)}
  attributesFile = ${JSON.stringify(devNull)}
  excludesFile = ${JSON.stringify(devNull)}
[gc]
  auto = 0
[submodule]
  recurse = false
`;

/** Files come back byte by byte, whatever the folder's own attributes ask for. */
const ATTRIBUTES = "* -text -eol -ident -filter -working-tree-encoding\n";

/** What a package manager makes again from the rest. */
export const REMADE_FOLDERS = ["node_modules", ".venv", "__pycache__"];

/** Opens the repository of a folder, after making it when it is new. */
export async function openRepository(folders: GitFolders): Promise<Git> {
  const { repository } = folders;
  const git = createGit(folders);
  if (!(await exists(join(repository, "HEAD")))) {
    await mkdir(repository, { recursive: true, mode: 0o700 });
    await git(["init", "--quiet", "--template="]);
    await mkdir(join(repository, "info"), { recursive: true });
    // after what git noted there: whether this disk tells "a" from "A" decides which files a restore removes
    await appendFile(join(repository, "config"), CONFIG);
    await writeFile(join(repository, "info", "attributes"), ATTRIBUTES);
    await writeFile(join(repository, "info", "exclude"), REMADE_FOLDERS.map((name) => `${name}/\n`).join(""));
  }
  // left behind by a crash: nobody else works here
  await rm(join(repository, "index.lock"), { force: true });
  return git;
}

async function exists(path: string): Promise<boolean> {
  return stat(path).then(
    () => true,
    () => false,
  );
}

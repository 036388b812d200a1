import { type ChildProcess, spawn } from "node:child_process";
import { devNull } from "node:os";
import { join } from "node:path";

export interface GitFolders {
  /** Our own repository, apart from any that the user has. */
  repository: string;
  /** The folder whose files it keeps. */
  folder: string;
  /** Norvane's own data. Where the folder holds it, as a home folder does, it stays out of every snapshot. */
  ownData: string;
}

export type Git = (args: string[], input?: string | Buffer) => Promise<Buffer>;

const TIME_LIMIT_MS = 5 * 60_000;

/** Nobody waits for them any more once the host has ended. */
const running = new Set<ChildProcess>();
process.once("exit", () => {
  for (const git of running) git.kill();
});

/**
 * Runs git for a folder that may hold anything: only our own settings count, so nothing in it can name a
 * program to run or change what is stored.
 */
export function createGit({ repository, folder }: GitFolders, indexFile = join(repository, "index")): Git {
  const environment = {
    ...withoutGitSettings(process.env),
    GIT_DIR: repository,
    GIT_WORK_TREE: folder,
    GIT_INDEX_FILE: indexFile,
    GIT_CONFIG_GLOBAL: devNull,
    GIT_CONFIG_NOSYSTEM: "1",
    GIT_ATTR_NOSYSTEM: "1",
    GIT_LITERAL_PATHSPECS: "1",
    GIT_TERMINAL_PROMPT: "0",
    GIT_AUTHOR_NAME: "Norvane",
    GIT_AUTHOR_EMAIL: "checkpoints@norvane.invalid",
    GIT_COMMITTER_NAME: "Norvane",
    GIT_COMMITTER_EMAIL: "checkpoints@norvane.invalid",
    LC_ALL: "C",
  };

  return (args, input = "") =>
    new Promise((resolve, reject) => {
      const git = spawn("git", args, { cwd: folder, env: environment, timeout: TIME_LIMIT_MS });
      running.add(git);
      const output: Buffer[] = [];
      const complaints: Buffer[] = [];
      git.stdout.on("data", (bytes: Buffer) => output.push(bytes));
      git.stderr.on("data", (bytes: Buffer) => complaints.push(bytes));
      git.stdin.on("error", () => undefined); // git may end before it has read everything
      git.once("error", (error: NodeJS.ErrnoException) =>
        reject(error.code === "ENOENT" ? new Error("Git is not installed, or the folder is gone.") : error),
      );
      git.once("close", (code) => {
        running.delete(git);
        if (code === 0) resolve(Buffer.concat(output));
        else
          reject(
            new Error(`git ${args[0]}: ${String(Buffer.concat(complaints)).trim() || `exit code ${code}`}`),
          );
      });
      git.stdin.end(input);
    });
}

let finding: Promise<boolean> | undefined;

/** Without it nothing is kept. */
export const hasGit = (): Promise<boolean> =>
  (finding ??= new Promise((resolve) => {
    spawn("git", ["--version"], { stdio: "ignore" })
      .once("error", () => resolve(false))
      .once("exit", () => resolve(true));
  }));

function withoutGitSettings(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(environment).filter(([name]) => !/^GIT_/i.test(name)));
}

export const lines = (output: Buffer) => String(output).split("\0").filter(Boolean);
/** The other way round, for git's input. */
export const list = (paths: string[]) => paths.map((path) => `${path}\0`).join("");
export const text = (output: Buffer) => String(output).trim();

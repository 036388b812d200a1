import { type ChildProcess, spawn } from "node:child_process";
import { devNull } from "node:os";
import { join } from "node:path";
import { nameFromBytes } from "#protocol/diskNames.ts";
import { onDisk, toBytes } from "../core/diskNames.ts";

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

/** The runs of git, for which nobody waits any more once the host has ended. */
const running = new Map<ChildProcess, () => void>();
process.once("exit", () => {
  for (const end of running.values()) end();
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

  return async (args, input = "") => {
    const { output } = await runGit(args, { cwd: folder, env: environment, input, limitMs: TIME_LIMIT_MS });
    return output;
  };
}

export interface GitRun {
  cwd: string;
  env: NodeJS.ProcessEnv;
  limitMs: number;
  input?: string | Buffer;
  /** How much output is waited for. */
  maxBytes?: number;
  /**
   * Whether git runs with what it may start away from the terminal in which Norvane was started, which could be asked
   * for a password.
   */
  isApart?: boolean;
}

/** How git ended, with its own words. */
export class GitFailure extends Error {
  readonly complaint: string;
  readonly exitCode: number | null;

  constructor(command: string, complaint: string, exitCode: number | null) {
    super(`git ${command}: ${complaint || `exit code ${exitCode}`}`);
    this.complaint = complaint;
    this.exitCode = exitCode;
  }
}

export function runGit(args: readonly string[], run: GitRun): Promise<{ output: Buffer; isCut: boolean }> {
  const { cwd, env, limitMs, input = "", maxBytes = Infinity, isApart = false } = run;
  return new Promise((resolve, reject) => {
    const isText = args.every((arg) => typeof onDisk(arg) === "string");
    // Node hands over nothing but text
    const [program, all] = isText ? ["git", args] : ["xargs", ["-0", "git"]];
    const git = spawn(program, all, { cwd, env, detached: isApart && process.platform !== "win32" });
    const end = () => endGit(git, isApart);
    running.set(git, end);
    const timer = setTimeout(end, limitMs);
    const output: Buffer[] = [];
    const complaints: Buffer[] = [];
    let length = 0;
    git.stdout.on("data", (bytes: Buffer) => {
      if (length > maxBytes) return;
      output.push(bytes);
      length += bytes.length;
      if (length > maxBytes) end();
    });
    git.stderr.on("data", (bytes: Buffer) => complaints.push(bytes));
    git.stdin.on("error", () => undefined); // git may end before it has read everything
    git.once("error", (error: NodeJS.ErrnoException) => {
      clearTimeout(timer);
      running.delete(git);
      reject(error.code === "ENOENT" ? new GitMissing() : error);
    });
    git.once("close", (code) => {
      clearTimeout(timer);
      running.delete(git);
      const isCut = length > maxBytes;
      if (code === 0 || isCut) resolve({ output: Buffer.concat(output).subarray(0, maxBytes), isCut });
      else reject(new GitFailure(args[0] ?? "", String(Buffer.concat(complaints)).trim(), code));
    });
    git.stdin.end(isText ? input : list(args));
  });
}

export class GitMissing extends Error {
  constructor() {
    super("Git is not installed, or the folder is gone.");
  }
}

/** Ends git, which takes its locks away when it is asked to. */
function endGit(git: ChildProcess, isApart: boolean) {
  if (isApart && git.pid && process.platform !== "win32") {
    try {
      process.kill(-git.pid);
      return;
    } catch {
      // it has ended already
    }
  }
  git.kill();
}

let finding: Promise<boolean> | undefined;

/** Whether this computer has git. Without it no states of files are kept. */
export const hasGit = (): Promise<boolean> =>
  (finding ??= new Promise((resolve) => {
    spawn("git", ["--version"], { stdio: "ignore" })
      .once("error", () => resolve(false))
      .once("exit", () => resolve(true));
  }));

export function withoutGitSettings(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(environment).filter(([name]) => !/^GIT_/i.test(name)));
}

export const lines = (output: Buffer) => nameFromBytes(output).split("\0").filter(Boolean);
/** The other way round, for git's input. */
export const list = (paths: readonly string[]) => toBytes(paths.map((path) => `${path}\0`).join(""));
export const text = (output: Buffer) => String(output).trim();

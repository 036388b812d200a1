import { existsSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { nameFromBytes } from "#protocol/diskNames.ts";
import type { BranchMeta, FullStatus, StatusEntries } from "#protocol/host/git.ts";
import { errorCode } from "../core/failure.ts";
import type { GitRunner, OpenedRepository } from "./run.ts";

export interface StatusEntry {
  /** The file's path below the root; a repository that git doesn't know yet ends with "/". */
  path: string;
  /** The file's state as in git's short status, with a blank for "unchanged". */
  x: string;
  y: string;
  /** The file's name before it was renamed. */
  from?: string;
  isUnmerged?: true;
  /** Whether this is no file, but another repository within this one. */
  isRepository?: true;
}

export interface Status {
  entries: StatusEntry[];
  /** How many files have changed, with those for which there is no entry. */
  count: number;
  meta: Omit<BranchMeta, "state">;
  isCut: boolean;
}

const MAX_ENTRIES = 10_000;
const MAX_STATUS_BYTES = 16 * 1024 * 1024;
/** Options for differences without what a repository would start. */
export const DIFFERENCES = [
  "diff",
  "--no-color",
  "--no-ext-diff",
  "--no-textconv",
  "--ignore-submodules=dirty",
  "--relative",
];

export async function readStatus(
  git: GitRunner,
  repository: OpenedRepository,
  { maxBytes = Infinity, maxEntries = Infinity } = {},
): Promise<Status> {
  const args = ["status", "--porcelain=v2", "-z", "--branch", "--ignore-submodules=dirty"];
  // with a path git forgets what it knows of new files
  if (repository.prefix) args.push("--", ".");
  const { output, isCut } = await git.look(repository, args, { withIndex: true, maxBytes });
  return { ...parseStatus(nameFromBytes(output), repository.prefix, maxEntries), isCut };
}

type Opened = Extract<FullStatus, { isRepo: true }>;

/**
 * Reads the status for all who ask. Whoever comes while it is being read gets the next one: that one may be older than
 * what made them ask.
 */
export function createStatusReader(git: GitRunner) {
  const nexts = new Map<string, Promise<Opened>>();
  const running = new Map<string, Promise<unknown>>();
  return (repository: OpenedRepository): Promise<Opened> => {
    const key = JSON.stringify([repository.root, repository.accountId]);
    const known = nexts.get(key);
    if (known) return known;
    const next = (async () => {
      await running.get(key)?.catch(() => undefined);
      // those who ask at the same moment
      await setImmediate();
      nexts.delete(key);
      const reading = readFullStatus(git, repository);
      running.set(key, reading);
      return reading.finally(() => running.get(key) === reading && running.delete(key));
    })();
    nexts.set(key, next);
    return next;
  };
}

async function readFullStatus(git: GitRunner, repository: OpenedRepository): Promise<Opened> {
  const [status, diffStat, state] = await Promise.all([
    readStatus(git, repository, { maxBytes: MAX_STATUS_BYTES, maxEntries: MAX_ENTRIES }),
    countLines(git, repository),
    readState(git, repository),
  ]);
  return {
    isRepo: true,
    status: { entries: toEntries(status.entries) },
    branch: status.meta.branch,
    branchMeta: { ...status.meta, state },
    ...(diffStat && { diffStat: { total: { changed: status.count, ...diffStat } } }),
    ...((status.isCut || status.entries.length < status.count) && { isCut: true }),
  };
}

function toEntries(entries: readonly StatusEntry[]): StatusEntries {
  const byPath = new Map<string, StatusEntries[string]>();
  for (const { path, x, y, from, isRepository } of entries) {
    const staged = byPath.get(path);
    const entry = { x, y, ...(from && { from }), ...(isRepository && { isRepository }) };
    // git was told to forget a file that is still there: that is both deleted and new
    byPath.set(path, staged ? { ...staged, y } : entry);
  }
  return Object.fromEntries(byPath);
}

/**
 * Reads `status --porcelain=v2 -z --branch`, whose paths begin at the repository's top. After somebody has unpacked a
 * million files, most of them are only counted.
 */
export function parseStatus(output: string, prefix: string, maxEntries = Infinity): Omit<Status, "isCut"> {
  const meta: Status["meta"] = {
    branch: null,
    upstream: null,
    ahead: 0,
    behind: 0,
    head: null,
    isDetached: false,
  };
  const entries: StatusEntry[] = [];
  let count = 0;
  let at = 0;
  /** The next piece; nothing at the end: the last one may have been cut off. */
  const next = () => {
    const end = output.indexOf("\0", at);
    const begin = at;
    at = end < 0 ? output.length : end + 1;
    return end < 0 ? undefined : ([begin, end] as const);
  };
  for (let place = next(); place; place = next()) {
    const kind = output[place[0]];
    if (kind === "#") readHeader(output.slice(...place), meta);
    const fields = FIELDS_BEFORE_PATH[kind ?? ""];
    if (fields === undefined) continue;
    // a renamed file is followed by its old name
    const former = kind === "2" ? next() : undefined;
    if (++count > maxEntries) continue;
    const line = output.slice(...place);
    const path = withoutFields(line, fields).slice(prefix.length);
    if (kind === "?") {
      entries.push({ path, x: "?", y: "?", ...(path.endsWith("/") && { isRepository: true }) });
      continue;
    }
    const [x = " ", y = " "] = line.slice(2, 4).replaceAll(".", " ");
    const from = former && output.slice(...former).slice(prefix.length);
    entries.push({
      path,
      x,
      y,
      ...(from && { from }),
      ...(kind === "u" && { isUnmerged: true }),
      ...(line[5] === "S" && { isRepository: true }),
    });
  }
  return { entries, count, meta };
}

const FIELDS_BEFORE_PATH: Record<string, number> = { "1": 8, "2": 9, u: 10, "?": 1 };

function withoutFields(line: string, count: number): string {
  let at = 0;
  for (let passed = 0; passed < count; passed++) at = line.indexOf(" ", at) + 1;
  return line.slice(at);
}

function readHeader(line: string, meta: Status["meta"]) {
  const [, name, value = ""] = /^# (\S+) (.*)$/s.exec(line) ?? [];
  if (name === "branch.oid") meta.head = value === "(initial)" ? null : value;
  if (name === "branch.head") {
    meta.isDetached = value === "(detached)";
    meta.branch = meta.isDetached ? null : value;
  }
  if (name === "branch.upstream") meta.upstream = value;
  if (name === "branch.ab") {
    const [, ahead, behind] = /^\+(\d+) -(\d+)$/.exec(value) ?? [];
    meta.ahead = Number(ahead);
    meta.behind = Number(behind);
  }
}

/** Counts changed lines; nothing where it takes too long. */
async function countLines(git: GitRunner, repository: OpenedRepository) {
  const read = async (side: string) =>
    (await git.look(repository, [...DIFFERENCES, "--numstat", side], { withIndex: true })).output;
  try {
    const output = await read("HEAD").catch((error) => {
      if (errorCode(error) !== "HEAD_MISSING") throw error;
      return read("--cached");
    });
    const total = { added: 0, deleted: 0 };
    for (const [, added, deleted] of String(output).matchAll(/^(\d+)\t(\d+)\t/gm)) {
      total.added += Number(added);
      total.deleted += Number(deleted);
    }
    return total;
  } catch (error) {
    // the status itself says that there is no git
    if (errorCode(error) !== "CLI_MISSING")
      console.warn("[git] changed lines can't be counted:", errorCode(error));
    return null;
  }
}

/** The merge, rebase or the like that waits for the person to go on with it, or to give it up. */
export async function readState(git: GitRunner, repository: OpenedRepository): Promise<BranchMeta["state"]> {
  const has = (name: string) => existsSync(join(repository.gitFolder, name));
  if (has("rebase-merge") || has("rebase-apply")) return "rebase";
  const { output } = await git.look(repository, ["cat-file", "--batch-check"], {
    input: `${Object.keys(HEADS).join("\n")}\n`,
  });
  const found = String(output)
    .split("\n")
    .findIndex((line) => / commit /.test(line));
  return Object.values(HEADS)[found] ?? (has("BISECT_LOG") ? "bisect" : "none");
}

const HEADS = { MERGE_HEAD: "merge", CHERRY_PICK_HEAD: "cherry-pick", REVERT_HEAD: "revert" } as const;

const MAX_DIFF_BYTES = 2 * 1024 * 1024;
/** Options that are let through: others could have git write files. */
const KNOWN_OPTIONS = ["--cached", "--name-only", "--name-status", "--numstat", "HEAD"];

const COMMIT = /^([0-9a-f]{40}|[0-9a-f]{64})$/;

/** The differences that git prints for these arguments, in its own form. */
export async function readDifferences(git: GitRunner, repository: OpenedRepository, args: readonly string[]) {
  const end = args.indexOf("--");
  const options = end < 0 ? args : args.slice(0, end);
  const unknown = options.find((option) => !KNOWN_OPTIONS.includes(option) && !COMMIT.test(option));
  if (unknown !== undefined) throw new Error(`"${unknown}" isn't offered here.`);
  const all = [...DIFFERENCES, ...options, "--", ...(end < 0 ? [] : args.slice(end + 1))];
  const { output, isCut } = await git.look(repository, all, { withIndex: true, maxBytes: MAX_DIFF_BYTES });
  return { diff: nameFromBytes(output), ...(isCut && { isCut: true as const }) };
}

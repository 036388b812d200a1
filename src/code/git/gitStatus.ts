import { useCallback, useSyncExternalStore } from "react";
import type { BranchMeta, FullStatus } from "#protocol/host/git.ts";
import { norvane } from "#src/bridge/host.ts";
import { singleFlight } from "#src/services/flow.ts";
import { normalizeSlashPath, pathBelow } from "#src/services/paths.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { folderLetter, indexLetter, isStaged, isUnstaged, type StatusLetter } from "./fileStatus.ts";
import { type FolderChange, watchFolders } from "../watch.ts";

/** What git says of a folder. Whoever reads it gets another object after each change. */
export interface CodeGitStatusSnapshot {
  /** The letter of each changed file, by whole path: as it lies in its folder. */
  gitStatus: ReadonlyMap<string, StatusLetter>;
  /** The files of which something goes into the next commit, with what becomes of them there. */
  stagedStatus: ReadonlyMap<string, StatusLetter>;
  /** The files of which something doesn't go into the next commit. One with a conflict is in neither. */
  unstagedStatus: ReadonlyMap<string, StatusLetter>;
  /** The former names of renamed files, by path below the root. */
  formerPaths: ReadonlyMap<string, string>;
  /** What is no file, but another repository within this one, by whole path. */
  repositories: ReadonlySet<string>;
  branch: string | null;
  branchMeta: BranchMeta;
  diffStat: { files: number; insertions: number; deletions: number } | null;
  isGitRepo: boolean;
  isLoading: boolean;
  /** Whether the state couldn't be read again: what shows may be old. */
  isOutdated: boolean;
  /** Whether more files have changed than are listed. */
  isCut: boolean;
  /** Grows whenever the state was read. */
  statusRevision: number;
  /** Grows whenever something about it was new, or couldn't be read. */
  changeRevision: number;
  /** A number for each changed file, by path below the root: another one after each change of its content. */
  contentRevisions: ReadonlyMap<string, number>;
}

export const DEFAULT_BRANCH_META: BranchMeta = {
  branch: null,
  upstream: null,
  ahead: 0,
  behind: 0,
  head: null,
  isDetached: false,
  state: "none",
};

export const INITIAL_GIT_STATUS: CodeGitStatusSnapshot = {
  gitStatus: new Map(),
  stagedStatus: new Map(),
  unstagedStatus: new Map(),
  formerPaths: new Map(),
  repositories: new Set(),
  branch: null,
  branchMeta: DEFAULT_BRANCH_META,
  diffStat: null,
  isGitRepo: false,
  isLoading: false,
  isOutdated: false,
  isCut: false,
  statusRevision: 0,
  changeRevision: 0,
  contentRevisions: new Map(),
};
const ASSUMED: CodeGitStatusSnapshot = { ...INITIAL_GIT_STATUS, isGitRepo: true };

interface SubscribeOptions {
  /** Whether the folder counts as a repository until git has answered. */
  assumeRepo?: boolean;
}

/** The status of a folder for as long as the component is there; whoever shows the same folder shares it. */
export function useCodeGitStatus(rootPath: string, { assumeRepo = false }: SubscribeOptions = {}) {
  const subscribe = useCallback(
    (listener: () => void) => subscribeCodeGitStatus(rootPath, listener, { assumeRepo }),
    [rootPath, assumeRepo],
  );
  const snapshot = useSyncExternalStore(
    subscribe,
    () =>
      entries.get(normalizeSlashPath(rootPath))?.snapshot ??
      (assumeRepo && rootPath ? ASSUMED : INITIAL_GIT_STATUS),
  );
  const refresh = useCallback(() => refreshCodeGitStatus(rootPath), [rootPath]);
  return { ...snapshot, refresh };
}

/** Files that somebody has written to, by their paths below the root; or it may be any. */
type Changed = ReadonlySet<string> | "any";

/** The former name of a renamed file, below its root, as far as somebody shows a folder around it. */
export function findFormerPath(path: string): { rootPath: string; path: string } | undefined {
  for (const { rootPath, snapshot } of entries.values()) {
    const former = snapshot.formerPaths.get(pathBelow(rootPath, path) ?? "");
    if (former) return { rootPath, path: former };
  }
  return undefined;
}

interface CodeGitStatusEntry {
  rootPath: string;
  snapshot: CodeGitStatusSnapshot;
  listeners: Set<() => void>;
  fingerprints: ReadonlyMap<string, string>;
  /** What has changed since the status was read. */
  changed: Changed;
  endWatching: () => void;
}

/** Begins the keys of queries for what files held at the last commit: after another one they are asked again. */
export const AT_HEAD = "file-at-head";

const entries = new Map<string, CodeGitStatusEntry>();
const refreshes = singleFlight<void>();

export function subscribeCodeGitStatus(
  root: string,
  onChange: () => void,
  { assumeRepo = false }: SubscribeOptions = {},
): () => void {
  const rootPath = normalizeSlashPath(root);
  if (!rootPath) return () => undefined;
  const entry = entries.get(rootPath) ?? begin(rootPath);
  if (assumeRepo && entry.snapshot.statusRevision === 0) change(entry, { isGitRepo: true });
  // the same function may come twice
  const listener = () => onChange();
  entry.listeners.add(listener);
  return () => {
    entry.listeners.delete(listener);
    if (entry.listeners.size > 0 || entries.get(rootPath) !== entry) return;
    entry.endWatching();
    entries.delete(rootPath);
  };
}

/**
 * Settles once the status is as new as this call; false when it couldn't be read. Of a folder that nobody shows nothing
 * is read.
 */
export async function refreshCodeGitStatus(root: string): Promise<boolean> {
  const rootPath = normalizeSlashPath(root);
  await refreshes.runAnew(rootPath, async () => {
    const entry = entries.get(rootPath);
    if (entry) await read(entry);
  });
  return !entries.get(rootPath)?.snapshot.isOutdated;
}

function begin(rootPath: string): CodeGitStatusEntry {
  const entry: CodeGitStatusEntry = {
    rootPath,
    snapshot: INITIAL_GIT_STATUS,
    listeners: new Set(),
    fingerprints: new Map(),
    changed: new Set(),
    endWatching: () => undefined,
  };
  entries.set(rootPath, entry);
  entry.endWatching = watchFolders([{ id: rootPath, rootPath }], (_id, changes) => {
    entry.changed = withChanges(entry.changed, rootPath, changes);
    void refreshCodeGitStatus(rootPath);
  });
  void refreshCodeGitStatus(rootPath);
  return entry;
}

function withChanges(known: Changed, rootPath: string, changes: readonly FolderChange[]): Changed {
  const paths = changes.map(({ fullPath, isGlobal }) =>
    isGlobal || !fullPath ? undefined : pathBelow(rootPath, fullPath),
  );
  // a commit changes what all files are compared with
  const isAny = paths.some((path) => !path || /(^|\/)\.git(\/|$)/.test(path));
  return isAny ? "any" : joined(known, new Set(paths as string[]));
}

const joined = (one: Changed, other: Changed): Changed =>
  one === "any" || other === "any" ? "any" : new Set([...one, ...other]);

async function read(entry: CodeGitStatusEntry): Promise<void> {
  const { changed, rootPath } = entry;
  entry.changed = new Set();
  change(entry, { isLoading: true });
  const answer = await askHost(rootPath);
  if (!answer) {
    // whoever reads it next still has to know
    entry.changed = joined(changed, entry.changed);
    const { isOutdated, changeRevision } = entry.snapshot;
    return change(entry, {
      isLoading: false,
      isOutdated: true,
      changeRevision: changeRevision + (isOutdated ? 0 : 1),
    });
  }
  const next = withStatus(entry, rootPath, answer, changed);
  const { isGitRepo, branchMeta } = entry.snapshot;
  const hasOtherHead = isGitRepo && branchMeta.head !== next.snapshot.branchMeta.head;
  entry.fingerprints = next.fingerprints;
  change(entry, next.snapshot);
  if (hasOtherHead) void queryClient.invalidateQueries({ queryKey: [AT_HEAD] });
}

/** Asks the host how a repository stands; nothing where it can't be told at this moment. */
async function askHost(rootPath: string): Promise<FullStatus | undefined> {
  const ask = norvane()?.git?.fullStatus;
  if (!ask) return { isRepo: false };
  try {
    const answer = await ask(rootPath);
    if (answer.success) return answer;
    if (answer.code && NO_REPOSITORY.includes(answer.code)) return { isRepo: false };
    console.warn("[Norvane代码] Git 状态查询失败:", answer.code ?? answer.error);
  } catch (error) {
    console.warn("[Norvane代码] Git 状态查询失败:", error);
  }
  return undefined;
}

/** The codes after which a folder is a plain one; without git all are. */
const NO_REPOSITORY = ["CLI_MISSING", "INVALID_REPOSITORY"];

type KnownStatus = Pick<CodeGitStatusEntry, "snapshot" | "fingerprints">;

let lastContentRevision = 0;

/** What is known after an answer of git. */
export function withStatus(
  { snapshot: before, fingerprints: known }: KnownStatus,
  rootPath: string,
  answer: FullStatus,
  changed: Changed,
): KnownStatus {
  const statusRevision = before.statusRevision + 1;
  if (!answer.isRepo) {
    const changeRevision = before.changeRevision + (before.isGitRepo ? 1 : 0);
    return { snapshot: { ...INITIAL_GIT_STATUS, statusRevision, changeRevision }, fingerprints: new Map() };
  }
  const { branch, branchMeta, diffStat, isCut = false } = answer;
  const start = rootPath.endsWith("/") ? rootPath : `${rootPath}/`;
  const [gitStatus, stagedStatus, unstagedStatus] = [new Map(), new Map(), new Map()];
  const formerPaths = new Map<string, string>();
  const repositories = new Set<string>();
  const fingerprints = new Map<string, string>();
  const contentRevisions = new Map<string, number>();
  const revision = lastContentRevision + 1;
  for (const [path, entry] of Object.entries(answer.status.entries)) {
    const letter = folderLetter(entry);
    gitStatus.set(start + path, letter);
    if (isStaged(entry)) stagedStatus.set(start + path, indexLetter(entry));
    if (isUnstaged(entry)) unstagedStatus.set(start + path, letter);
    if (entry.from) formerPaths.set(path, entry.from);
    if (entry.isRepository) repositories.add(start + path);
    const fingerprint = [entry.x, entry.y, entry.from, branchMeta.head].join("\0");
    fingerprints.set(path, fingerprint);
    const isSame = known.get(path) === fingerprint && changed !== "any" && !changed.has(path);
    contentRevisions.set(path, (isSame && before.contentRevisions.get(path)) || revision);
  }
  const isNew =
    before.isOutdated ||
    [...contentRevisions.values()].includes(revision) ||
    contentRevisions.size !== before.contentRevisions.size ||
    JSON.stringify(branchMeta) !== JSON.stringify(before.branchMeta);
  if (isNew) lastContentRevision = revision;
  const { changed: files, added: insertions, deleted: deletions } = diffStat?.total ?? {};
  return {
    fingerprints,
    snapshot: {
      // whoever draws a list draws it anew only when it has changed
      ...(isNew || !before.isGitRepo
        ? { gitStatus, stagedStatus, unstagedStatus, formerPaths, repositories, contentRevisions }
        : before),
      branch,
      branchMeta: branchMeta ?? DEFAULT_BRANCH_META,
      diffStat: files === undefined ? null : { files, insertions: insertions!, deletions: deletions! },
      isGitRepo: true,
      isLoading: false,
      isOutdated: false,
      isCut,
      statusRevision,
      changeRevision: before.changeRevision + (isNew || !before.isGitRepo ? 1 : 0),
    },
  };
}

function change(entry: CodeGitStatusEntry, patch: Partial<CodeGitStatusSnapshot>): void {
  entry.snapshot = { ...entry.snapshot, ...patch };
  for (const listener of entry.listeners) listener();
}

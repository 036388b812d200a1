import type { FileAtRevision } from "#protocol/host/git.ts";
import { norvane } from "#src/bridge/host.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { normalizeSlashPath } from "#src/services/paths.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { relativePath } from "../changesTree.ts";
import { compareTexts } from "./compareTexts.ts";
import { type LineDiffResult, type ModeChange, NO_LINE_DIFF } from "./lineDiff.ts";

/**
 * What is compared. "head": the folder with the last commit; "staged": the next commit with the last one; "unstaged":
 * the folder with the next commit; "commit": a commit with the one before it; "branch": two commits.
 */
export type DiffMode = "head" | "staged" | "unstaged" | "commit" | "branch";

export interface DiffRequest {
  rootPath: string;
  /** The file's whole path. */
  filePath: string;
  /** The file's former path below the root, where it was called otherwise before. */
  formerPath?: string | undefined;
  /** Whether the file is new: the last commit hasn't got it. */
  isNew?: boolean | undefined;
  diffMode: DiffMode;
  commitHash?: string | undefined;
  baseCommitHash?: string | undefined;
}

export interface DiffSides {
  left: string;
  right: string;
  /** Whether one of the sides is no text. */
  isBinary?: true;
  metadataChange?: ModeChange;
}

const log = createLogger("DiffSides");

/** The file on both sides of a change. A side without the file is an empty text; what can't be read fails. */
export async function loadDiffSides(request: DiffRequest): Promise<DiffSides> {
  const { rootPath, filePath, formerPath, diffMode, commitHash, baseCommitHash } = request;
  const path = relativePath(rootPath, filePath);
  const before = formerPath ?? path;
  const { git } = norvane() ?? {};
  const atHead = async (at: string) =>
    request.isNew ? "" : readRevision(git?.getFileAtHead?.(rootPath, at));
  const atIndex = (at: string) => readRevision(git?.getFileAtStaged?.(rootPath, at));
  const atCommit = async (at: string, hash: string | undefined, parent = false) => {
    if (!hash) throw new Error("missing commit hash");
    return readRevision(git?.getFileAtCommit?.(rootPath, { filePath: at, commitHash: hash, parent }));
  };
  const sides: Record<DiffMode, () => [Promise<Side>, Promise<Side>]> = {
    head: () => [atHead(before), readFolderFile(filePath)],
    staged: () => [atHead(before), atIndex(path)],
    unstaged: () => [atIndex(path), readFolderFile(filePath)],
    commit: () => [atCommit(before, commitHash, true), atCommit(path, commitHash)],
    branch: () => [atCommit(before, baseCommitHash), atCommit(path, commitHash)],
  };
  const [left, right] = await Promise.allSettled(sides[diffMode]());
  const texts = [left, right].map((side) => (side.status === "fulfilled" ? side.value : null));
  if (texts[0] != null && texts[1] != null && texts[0] !== texts[1])
    return { left: texts[0], right: texts[1] };
  const words = await readGitsWords(request, path);
  const submodule = words && parseSubmoduleChange(words);
  if (submodule) return submodule;
  if (left.status === "rejected") throw left.reason;
  if (right.status === "rejected") throw right.reason;
  const isBinary = left.value === null || right.value === null;
  const metadataChange = words && left.value === right.value && parseModeChange(words);
  return {
    left: left.value ?? "",
    right: right.value ?? "",
    ...(isBinary && { isBinary }),
    ...(metadataChange && { metadataChange }),
  };
}

/** One of the two texts that are compared; null where it is no text. */
type Side = string | null;

async function readRevision(answer: Promise<FileAtRevision> | undefined): Promise<Side> {
  const found = await answer;
  if (!found) throw new Error("git getFileAtCommit unavailable; restart the client");
  if (found.success) return found.isBinary ? null : found.content;
  if (found.reason === "too_large") throw tooLarge();
  throw new Error(found.error);
}

/** The longest text that is compared. */
const MAX_LETTERS = 2 * 1024 * 1024;

const tooLarge = () => new Error(i18n.t("context:codeWorkspace.fileTooLarge", "文件太大，无法比较"));

async function readFolderFile(path: string): Promise<Side> {
  const found = await norvane()?.fileSystem?.readText?.(path, { asKept: true });
  if (!found) throw new Error("failed to read worktree file");
  if (found.success) {
    if (found.text.length > MAX_LETTERS) throw tooLarge();
    return found.text;
  }
  if (found.code === "ENOENT") return "";
  // a repository within this one is a folder
  if (found.code === "BINARY" || found.code === "EISDIR") return null;
  if (found.code === "TOO_LARGE") throw tooLarge();
  throw new Error(found.error);
}

/**
 * Reads git's own words, where there is no text to compare: only they tell of changed rights, and of repositories
 * within this one.
 */
async function readGitsWords({ rootPath, filePath, diffMode }: DiffRequest, path: string) {
  const args = WORDS[diffMode];
  if (!args) return undefined;
  try {
    const found = await norvane()?.git?.rawDiff?.(rootPath, [...args, "--", path]);
    return found?.success ? found.diff : undefined;
  } catch (error) {
    log.warn("diff metadata unavailable", { filePath, error });
    return undefined;
  }
}

const WORDS: Partial<Record<DiffMode, string[]>> = { head: ["HEAD"], staged: ["--cached"], unstaged: [] };

/** What became of the file's rights. */
export function parseModeChange(words: string): ModeChange | undefined {
  // the file's own lines begin with a sign
  const head = words.split(/^@@ /m, 1)[0]!;
  const both = /mode change (\d+) => (\d+)/.exec(head);
  if (both) return { oldMode: both[1]!, newMode: both[2]! };
  const find = (name: string) => new RegExp(`^\\s*(?:${name}) mode (\\d+)`, "m").exec(head)?.[1] ?? null;
  const [oldMode, newMode] = [find("old"), find("new")];
  if (oldMode || newMode) return { oldMode, newMode };
  const [created, deleted] = [find("new file|create"), find("deleted file|delete")];
  if (created) return { oldMode: null, newMode: created };
  return deleted ? { oldMode: deleted, newMode: null } : undefined;
}

/** The change of a repository within this one, of which git keeps only which commit it is at. */
function parseSubmoduleChange(words: string): DiffSides | undefined {
  if (!/^(index \S+ 160000|(old|new|new file|deleted file) mode 160000)$/m.test(words)) return undefined;
  const side = (sign: string) => new RegExp(`^\\${sign}(Subproject commit .*)$`, "m").exec(words)?.[1] ?? "";
  return { left: side("-"), right: side("+") };
}

export interface CachedDiffRequest extends DiffRequest {
  /** The file's revision: another one after each change. */
  contentRevision: number;
  /** Whether somebody looks at the file. */
  priority?: boolean;
}

const MAX_FILES = 200;
const MAX_CACHED_LETTERS = 50 * 1024 * 1024;
const LOADS_AT_ONCE = 4;

/** The one that was used last stands at the end. */
const cache = new Map<string, { contentRevision: number; sides: Promise<DiffSides>; letters: number }>();
registerResetAction("diff-sides", "reset", () => cache.clear());

/** Reads each state of a file once for all who show it. */
export function loadDiffSidesCached({
  contentRevision,
  priority = false,
  ...request
}: CachedDiffRequest): Promise<DiffSides> {
  const { rootPath, filePath, formerPath, diffMode, commitHash, baseCommitHash } = request;
  const key = JSON.stringify([
    normalizeSlashPath(rootPath),
    normalizeSlashPath(filePath),
    formerPath,
    diffMode,
    commitHash,
    baseCommitHash,
  ]);
  const known = cache.get(key);
  const isCurrent = known?.contentRevision === contentRevision;
  const load = async () => {
    const [sides, last] = await Promise.all([
      throughGate(() => loadDiffSides(request), priority),
      known?.sides.catch(() => undefined),
    ]);
    // whoever shows it needn't draw it anew
    return last && isSameChange(last, sides) ? last : sides;
  };
  const entry = isCurrent ? known : { contentRevision, sides: load(), letters: known?.letters ?? 0 };
  cache.delete(key);
  cache.set(key, entry);
  if (!isCurrent)
    entry.sides.then(
      ({ left, right }) => {
        entry.letters = left.length + right.length;
        prune();
      },
      // the next one tries again
      () => cache.get(key) === entry && cache.delete(key),
    );
  return entry.sides;
}

const isSameChange = (one: DiffSides, other: DiffSides) =>
  one.left === other.left &&
  one.right === other.right &&
  one.isBinary === other.isBinary &&
  JSON.stringify(one.metadataChange) === JSON.stringify(other.metadataChange);

function prune(): void {
  let letters = [...cache.values()].reduce((sum, entry) => sum + entry.letters, 0);
  for (const [key, entry] of cache) {
    if (cache.size <= MAX_FILES && letters <= MAX_CACHED_LETTERS) return;
    letters -= entry.letters;
    cache.delete(key);
  }
}

let running = 0;
const queue: { begin: () => void; priority: boolean }[] = [];

/** What somebody looks at comes first. */
async function throughGate<Result>(load: () => Promise<Result>, priority: boolean): Promise<Result> {
  if (running >= LOADS_AT_ONCE)
    await new Promise<void>((begin) => {
      const place = priority ? queue.findIndex((waiting) => !waiting.priority) : -1;
      queue.splice(place < 0 ? queue.length : place, 0, { begin, priority });
    });
  else running++;
  try {
    return await load();
  } finally {
    const next = queue.shift();
    // the place goes on to the next one
    if (next) next.begin();
    else running--;
  }
}

const lineDiffs = new WeakMap<DiffSides, Promise<LineDiffResult>>();

/** What has changed between the sides. Whoever shows a file and whoever searches it compare it once. */
export function lineDiffOf(sides: DiffSides, path: string): Promise<LineDiffResult> {
  const known = lineDiffs.get(sides);
  if (known) return known;
  const { left, right, isBinary, metadataChange } = sides;
  // an empty file that has come or gone has rights, too
  const modeChange = metadataChange?.oldMode && metadataChange.newMode ? metadataChange : undefined;
  const diff =
    isBinary || modeChange
      ? Promise.resolve({ ...NO_LINE_DIFF, hasChanges: true, ...(modeChange && { modeChange }) })
      : compareTexts(left, right, path);
  lineDiffs.set(sides, diff);
  return diff;
}

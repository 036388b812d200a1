import type { TurnFileChange } from "#protocol/agent/timeline.ts";
import { norvane } from "#src/bridge/host.ts";
import { compareNames } from "#src/services/names.ts";
import { parseNumstat, unquoted } from "../changeFiles.ts";
import { relativePath } from "../changesTree.ts";
import { compareTexts } from "../diff/compareTexts.ts";
import { type DiffMode, lineDiffOf, loadDiffSidesCached } from "../diff/diffSides.ts";
import type { LineDiffResult } from "../diff/lineDiff.ts";
import type { StatusLetter } from "../fileStatus.ts";
import { joinPath } from "../worktrees/location.ts";

/** A changed file as the page shows it, whatever it is compared with. */
export interface ShownChange {
  /** The file's path below the root. */
  path: string;
  status: StatusLetter;
  added: number;
  deleted: number;
  from?: string | undefined;
  isRepository?: true;
  diffMode?: DiffMode;
  commitHash?: string;
  baseCommitHash?: string;
  /** A mark of the content; without one it isn't known yet what is in the file. */
  contentRevision?: number | undefined;
  /** The texts in place of what git and the disk hold. */
  texts?: { leftText: string; rightText: string };
  /** Why there are no lines to show: nobody kept what it was, it is no text, or it has only moved. */
  withoutLines?: "lost" | "binary" | "moved";
}

/** A change as `StaticUnifiedFileDiff` takes it. */
export function diffRequestOf(rootPath: string, change: ShownChange) {
  const {
    path,
    status,
    from,
    diffMode = "head",
    commitHash,
    baseCommitHash,
    contentRevision = 1,
    texts,
  } = change;
  return {
    rootPath,
    filePath: joinPath(rootPath, path),
    relativePath: path,
    formerPath: from,
    isNew: status === "?",
    diffMode,
    commitHash,
    baseCommitHash,
    contentRevision,
    ...texts,
  };
}

export async function loadLineDiff(rootPath: string, change: ShownChange): Promise<LineDiffResult> {
  const { texts, path } = change;
  if (texts) return compareTexts(texts.leftText, texts.rightText, path);
  return lineDiffOf(await loadDiffSidesCached(diffRequestOf(rootPath, change)), path);
}

/** What a commit has changed: `base` is the one before it, or any other. Null: everything was new. */
export async function readCommitChanges(
  rootPath: string,
  hash: string,
  base: string | null,
  diffMode: "commit" | "branch",
): Promise<ShownChange[]> {
  const read = async (form: string) => {
    const found = await norvane()?.git?.rawDiff?.(rootPath, [base ?? emptyTreeLike(hash), hash, form]);
    if (!found?.success) throw new Error(found?.error ?? "");
    return found.diff;
  };
  const [names, numbers] = await Promise.all([read("--name-status"), read("--numstat")]);
  const counts = parseNumstat(numbers);
  return parseNameStatus(names)
    .map((file): ShownChange => ({
      ...file,
      ...(counts.get(file.path) ?? { added: 0, deleted: 0 }),
      diffMode,
      commitHash: hash,
      ...(diffMode === "branch" && base && { baseCommitHash: base }),
      contentRevision: 1,
    }))
    .toSorted((one, other) => compareNames(one.path, other.path));
}

/** Git knows the state without any file by this name, whether it is there or not. */
const emptyTreeLike = ({ length }: string) =>
  length === 64
    ? "6ef19b41225c5369f1c104d45d8d85efa9b057b53b14b4b9b939dd74decc5321"
    : "4b825dc642cb6eb9a060e54bf8d69288fbee4904";

/** Reads `git diff --name-status`. */
export function parseNameStatus(text: string): { path: string; status: StatusLetter; from?: string }[] {
  return text
    .split("\n")
    .filter(Boolean)
    .map((line) => {
      const [kind = "", ...paths] = line.split("\t");
      const [first = "", second] = paths.map(unquoted);
      const status = kind[0] ?? "M";
      return second === undefined ? { path: first, status } : { path: second, status, from: first };
    });
}

/**
 * What an agent did to each file in all. Where somebody else wrote to it between two steps, nobody can tell the agent's
 * part from theirs.
 */
export function mergeAgentFileOps(rootPath: string, steps: readonly TurnFileChange[]): ShownChange[] {
  const byFile = Map.groupBy(steps, ({ path }) => relativePath(rootPath, path));
  return [...byFile].flatMap(([path, own]): ShownChange[] => {
    const [first, last] = [own[0]!, own.at(-1)!];
    const isChain = own.every((step, at) => step.isHeld && (at === 0 || step.before === own[at - 1]!.after));
    const status = first.before === null ? "A" : last.after === null ? "D" : "M";
    const counts = { added: 0, deleted: 0 };
    if (!isChain) return [{ path, status, ...counts, withoutLines: "lost" }];
    const from = first.from && relativePath(rootPath, first.from);
    if (from) return [{ path, status: "R", from, ...counts, withoutLines: "moved" }];
    if (own.some(({ isBinary }) => isBinary)) return [{ path, status, ...counts, withoutLines: "binary" }];
    // made and removed again, or back as it was
    if (first.before === last.after) return [];
    const texts = { leftText: first.before ?? "", rightText: last.after ?? "" };
    return [{ path, status, ...counts, texts, contentRevision: 1 }];
  });
}

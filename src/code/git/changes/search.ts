/*
 * Searches the added and removed lines of the changed files one file after the other, while the
 * next few diffs are already being loaded. Each file ends up in one of three counters: indexed,
 * skipped or failed. A failure is logged and doesn't end the search. Aborting makes it return
 * early with what it has, marked as "indexing".
 */
import { createLogger } from "#src/services/log.ts";
import type { LineDiffResult, LineDiffRow } from "../diff/lineDiff.ts";
import { loadLineDiff, type ShownChange } from "./changedFiles.ts";

/** A changed line that holds the words. */
export interface ChangeHit extends Pick<LineDiffRow, "text" | "oldLine" | "newLine" | "kind"> {
  path: string;
  /**
   * The id of the row in the file's diff, by which the hit can be highlighted there.
   */
  rowId: string;
}

export interface ChangesSearchResult {
  /** "indexing": it was given up before its end. */
  status: "empty-query" | "indexing" | "ready";
  hits: ChangeHit[];
  indexedFileCount: number;
  /**
   * Files that can't be read, and those whose diff has no changes.
   */
  skippedFileCount: number;
  errorFileCount: number;
}

export interface ChangesSearchRequest {
  rootPath: string;
  files: readonly ShownChange[];
  query: string;
  signal: AbortSignal;
  onProgress: (progress: { done: number; total: number }) => void;
}

/** How many files are read while one is being searched. */
const AHEAD = 3;

const log = createLogger("ChangesPageSearch");

/** Looks for words in the changed lines of all files, in their order. */
export async function searchChangedLines({
  rootPath,
  files,
  query,
  signal,
  onProgress,
}: ChangesSearchRequest): Promise<ChangesSearchResult> {
  // Matched as one piece, regardless of case: "foo bar" finds only lines with exactly that
  // sequence.
  const words = query.trim().toLowerCase();
  const result: ChangesSearchResult = {
    status: words ? "indexing" : "empty-query",
    hits: [],
    indexedFileCount: 0,
    skippedFileCount: 0,
    errorFileCount: 0,
  };
  if (!words) return result;
  // Holds the running reads, so that a file's turn awaits the same promise that was started ahead
  // of it.
  const diffs = new Map<ShownChange, Promise<LineDiffResult>>();
  const diffOf = (file: ShownChange) => {
    const known = diffs.get(file) ?? loadLineDiff(rootPath, file);
    diffs.set(file, known);
    return known;
  };
  for (const [at, file] of files.entries()) {
    // Checked again after the await, since the signal may fire while a diff is loading.
    if (signal.aborted) return result;
    // nobody misses their failures: each file has its turn
    for (const next of files.slice(at, at + AHEAD)) if (canBeRead(next)) diffOf(next).catch(() => undefined);
    try {
      const diff = canBeRead(file) ? await diffOf(file) : undefined;
      if (signal.aborted) return result;
      if (diff?.hasChanges) result.indexedFileCount++;
      else result.skippedFileCount++;
      for (const { id, kind, text, oldLine, newLine } of diff?.rows ?? [])
        if ((kind === "add" || kind === "remove") && text.toLowerCase().includes(words))
          result.hits.push({ path: file.path, rowId: id, text, oldLine, newLine, kind });
    } catch (error) {
      result.errorFileCount++;
      log.warn("index file failed", {
        path: file.path,
        error: error instanceof Error ? error.message : error,
      });
    }
    // Lets the diff go after its turn, so no more than three are held here at once.
    diffs.delete(file);
    onProgress({ done: at + 1, total: files.length });
  }
  return { ...result, status: "ready" };
}

const canBeRead = ({ withoutLines, contentRevision }: ShownChange) =>
  !withoutLines && contentRevision !== undefined;

import { useEffect, useMemo, useState } from "react";
import type { LineCounts } from "../changeFiles.ts";
import { NO_LINE_DIFF } from "../diff/lineDiff.ts";
import { loadLineDiff, type ShownChange } from "./changedFiles.ts";

/** Most new files that are read to count their lines. */
const MOST_COMPARED = 100;

/** Git counts no lines of files that it doesn't know yet, nor of what an agent has done in its turn. */
const isUncounted = ({ status, texts }: ShownChange) => status === "?" || texts !== undefined;

/** How many lines have changed in all files. Nothing where that isn't known. */
export function useLineSum(rootPath: string, files: readonly ShownChange[]): LineCounts | undefined {
  // while files are compared anew, the last sum stays
  const [compared, setCompared] = useState<LineCounts>();
  const uncounted = useMemo(() => files.filter(isUncounted), [files]);
  const isTooMuch = uncounted.length > MOST_COMPARED;
  useEffect(() => {
    if (isTooMuch || uncounted.some(({ contentRevision }) => contentRevision === undefined)) return undefined;
    let isOver = false;
    const diffs = uncounted.map((file) => loadLineDiff(rootPath, file).catch(() => NO_LINE_DIFF));
    void Promise.all(diffs).then((all) => {
      if (!isOver)
        setCompared(sumOf(all.map((diff) => ({ added: diff.insertions, deleted: diff.deletions }))));
    });
    return () => {
      isOver = true;
    };
  }, [rootPath, uncounted, isTooMuch]);
  if (uncounted.length === 0) return sumOf(files);
  return compared && !isTooMuch ? sumOf([...files, compared]) : undefined;
}

const sumOf = (counts: readonly LineCounts[]): LineCounts => ({
  added: counts.reduce((sum, { added }) => sum + added, 0),
  deleted: counts.reduce((sum, { deleted }) => sum + deleted, 0),
});

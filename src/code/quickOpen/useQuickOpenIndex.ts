/*
 * Subscribes to the file index of one root folder and matches the trimmed search term against it.
 * The matching runs on a deferred copy of the term, so its results may lag behind the input.
 */
import { useCallback, useDeferredValue, useEffect, useMemo, useSyncExternalStore } from "react";
import { fileIndexOf, freshenFileIndex, holdFileIndex } from "./fileIndex.ts";
import { matchFiles } from "./match.ts";

export interface QuickOpenQuery {
  rootPath: string;
  searchTerm: string;
  maxResults?: number;
}

/** The files below a folder that somebody looks for, by their ways from it. */
export function useQuickOpenIndex({ rootPath, searchTerm, maxResults = 200 }: QuickOpenQuery) {
  const hold = useCallback((onChange: () => void) => holdFileIndex(rootPath, onChange), [rootPath]);
  const index = useSyncExternalStore(hold, () => fileIndexOf(rootPath));
  // whoever types doesn't wait for it
  const query = useDeferredValue(searchTerm.trim());
  const hasQuery = searchTerm.trim() !== "";
  useEffect(() => {
    if (hasQuery) void freshenFileIndex(rootPath);
  }, [rootPath, hasQuery]);
  const results = useMemo(
    () => (index ? matchFiles(index, query, maxResults) : []),
    [index, query, maxResults],
  );
  // With "ab" typed while "a" is still being matched, the two terms differ, so the old results
  // count as fetching.
  return { results, hasQuery, isFetching: hasQuery && (!index || query !== searchTerm.trim()) };
}

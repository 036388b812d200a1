/*
 * Runs the page's search while somebody types and keeps track of the active hit. Typed text
 * becomes the asked text after a pause; together with the path and the files' signature that forms
 * a key, and each new key aborts the running search and starts another. Results are stored with
 * their key, so comparing the two keys tells whether the shown hits are still current.
 */
import { useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import type { ShownChange } from "./changedFiles.ts";
import { type ChangeHit, searchChangedLines } from "./search.ts";

const TYPING_MS = 280;
const PROGRESS_MS = 200;

interface Found {
  /** What was looked for, and where. */
  key: string | null;
  hits: readonly ChangeHit[];
  /**
   * -1 when there are no hits.
   */
  activeIndex: number;
  indexedFileCount: number;
  skippedFileCount: number;
  errorFileCount: number;
}

const NOTHING: Found = {
  key: null,
  hits: [],
  activeIndex: -1,
  indexedFileCount: 0,
  skippedFileCount: 0,
  errorFileCount: 0,
};

export interface ChangesSearchOptions {
  rootPath: string;
  /** The files to search. With other ones, or other content in them, the search begins anew. */
  files: readonly ShownChange[];
  enabled: boolean;
}

/** Finds words in all changes of the page, and goes from one place to the next. */
export function useChangesPageSearch({ rootPath, files, enabled }: ChangesSearchOptions) {
  const [query, setQuery] = useState("");
  const [asked, setAsked] = useState("");
  const [found, setFound] = useState(NOTHING);
  const [progress, setProgress] = useState({ done: 0, total: 0 });
  const toldAt = useRef(0);
  // a new one scrolls to the same place once more
  const [requestId, setRequestId] = useState(0);

  useEffect(() => {
    // Emptying the field takes effect without the typing pause.
    const timer = setTimeout(() => setAsked(query), query ? TYPING_MS : 0);
    return () => clearTimeout(timer);
  }, [query]);

  // A new array with the same paths and revisions gives the same string, so it doesn't restart the
  // search.
  const signature = useMemo(
    () =>
      JSON.stringify(
        files.map(({ path, contentRevision, commitHash, baseCommitHash }) => [
          path,
          contentRevision,
          commitHash,
          baseCommitHash,
        ]),
      ),
    [files],
  );
  // Null means that there is nothing to search: disabled, or only spaces asked for.
  const key = enabled && asked.trim() ? JSON.stringify([rootPath, asked, signature]) : null;
  // Reads the latest files without being a dependency of the effect, so the key alone decides when
  // a search starts.
  const search = useEffectEvent((signal: AbortSignal) =>
    searchChangedLines({
      rootPath,
      files,
      query: asked,
      signal,
      onProgress: (next) => {
        // the page isn't drawn anew for each of thousands of files
        if (signal.aborted || Date.now() - toldAt.current < PROGRESS_MS) return;
        toldAt.current = Date.now();
        setProgress(next);
      },
    }),
  );
  useEffect(() => {
    if (key === null) return undefined;
    const running = new AbortController();
    void search(running.signal).then(({ status, ...result }) => {
      // An aborted search must not replace the results of its successor.
      if (running.signal.aborted || status !== "ready") return;
      setFound({ ...result, key, activeIndex: result.hits.length > 0 ? 0 : -1 });
      if (result.hits.length > 0) setRequestId((last) => last + 1);
    });
    return () => running.abort();
  }, [key]);

  const shown = key === null ? NOTHING : found;
  const { hits, activeIndex } = shown;
  const go = (step: 1 | -1) => {
    if (hits.length === 0) return;
    const from = activeIndex < 0 && step < 0 ? 0 : activeIndex;
    // Wraps at both ends. With 5 hits, next from 4 gives (4 + 1 + 5) % 5 = 0, and previous from 0
    // gives (0 - 1 + 5) % 5 = 4.
    setFound({ ...found, activeIndex: (from + step + hits.length) % hits.length });
    setRequestId(requestId + 1);
  };
  const activeHit = hits[activeIndex];
  // Until a new search is done the former hits stay visible, with `isIndexing` set.
  return {
    ...shown,
    isIndexing: key !== shown.key,
    progress,
    query,
    setQuery,
    // Sets both texts, so the hits vanish at once and not only when the timer fires.
    clear: () => {
      setQuery("");
      setAsked("");
    },
    goNext: () => go(1),
    goPrev: () => go(-1),
    activeHit,
    searchHit: activeHit && { path: activeHit.path, rowId: activeHit.rowId, requestId },
    hasQuery: query.trim() !== "",
  };
}

export type ChangesPageSearch = ReturnType<typeof useChangesPageSearch>;

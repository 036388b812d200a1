import { useEffect, useEffectEvent, useRef, useState } from "react";
import { latestOnly } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import type { LinkRecord } from "./recordRow.tsx";

interface RecordPage {
  records: readonly LinkRecord[];
  /** The number of records on all pages of this search. */
  total: number;
}

/** Loads a page of records. Pages count from 1. */
export type LoadRecords = (query: {
  search: string;
  page: number;
  signal: AbortSignal;
}) => Promise<RecordPage>;

interface LoadedPages {
  records: readonly LinkRecord[];
  total: number;
  page: number;
  /** The words that they answer. */
  search: string;
  status: "loading" | "ready" | "failed";
}

/** How long a pause in typing is before a search: long enough that typing a word asks once. */
const SEARCH_DELAY_MS = 250;

const NOTHING: LoadedPages = { records: [], total: 0, page: 0, search: "", status: "loading" };

const log = createLogger("LinkRecordPicker");

/** The records of a search, page by page; a new search replaces what came before once its first page is here. */
export function useRecordPages(loadRecords: LoadRecords, search: string) {
  const [pages, setPages] = useState(NOTHING);
  const [runs] = useState(latestOnly);
  const request = useRef<AbortController>(undefined);

  const load = async (page: number, search: string) => {
    const isLatest = runs.start();
    request.current?.abort();
    const { signal } = (request.current = new AbortController());
    setPages((shown) => ({ ...shown, status: "loading" }));
    try {
      const { records, total } = await loadRecords({ search, page, signal });
      if (!isLatest()) return;
      setPages((shown) => ({
        records: page === 1 ? records : withoutRepeats([...shown.records, ...records]),
        total,
        page,
        search,
        status: "ready",
      }));
    } catch (error) {
      if (!isLatest()) return;
      log.error("loading records failed:", error);
      setPages((shown) => ({ ...(page === 1 ? NOTHING : shown), status: "failed" }));
    }
  };

  const loadFirst = useEffectEvent((search: string) => void load(1, search));
  const isFirstSearch = useRef(true);
  useEffect(() => {
    const timer = setTimeout(() => loadFirst(search), isFirstSearch.current ? 0 : SEARCH_DELAY_MS);
    isFirstSearch.current = false;
    return () => clearTimeout(timer);
  }, [search]);
  useEffect(
    () => () => {
      runs.cancel();
      request.current?.abort();
    },
    [runs],
  );

  const hasMore = pages.records.length < pages.total;
  return { ...pages, hasMore, loadNext: () => void load(pages.page + 1, search) };
}

/** A record that moved to the next page while the first was read comes twice. */
function withoutRepeats(records: LinkRecord[]): LinkRecord[] {
  return [...new Map(records.map((record) => [record.id, record])).values()];
}

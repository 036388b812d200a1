import { createStore, type StoreApi } from "zustand/vanilla";
import type { SearchHit } from "#protocol/api/table.ts";
import { latestOnly } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { insideOf } from "./session/inside.ts";
import type { TableSurface } from "./types.ts";
import { queryOf, rulesOf, viewOf } from "./viewQuery.ts";

export interface FoundCells {
  /** The hits that were read, in the order of the view; `total` counts all. */
  hits: readonly SearchHit[];
  total: number;
  /** The place of the one that the person looks at; -1 when it stands before the first, or nothing is found. */
  current: number;
  /** Grows whenever the person is to see the current one. What is changed meanwhile leads nobody away. */
  led: number;
  isLoading: boolean;
}

export interface CellSearch {
  readonly store: StoreApi<FoundCells>;
  /** Goes to the next or previous hit, round and round. */
  go(step: 1 | -1): Promise<void>;
  /** Searches until the returned function is called; what was found stays. */
  follow(): () => void;
}

const NOTHING: FoundCells = { hits: [], total: 0, current: -1, led: 0, isLoading: false };
const PAGE = 200;
/** How near to the last hit that was read further ones are read: whoever comes there will soon want more. */
const NEAR = 20;
const TYPING_MS = 250;
/** How long after a change by others the search is made anew. */
const READ_AGAIN_MS = 2_000;

const log = createLogger("CellSearch");

/** Finds the cells that show what the surface's search asks for, wherever they stand in the view. */
export function createCellSearch(surface: TableSurface): CellSearch {
  const { session } = surface;
  const { server } = insideOf(session);
  const store = createStore<FoundCells>()(() => NOTHING);
  let asked = "";
  let version = 0;
  const runs = latestOnly();
  let more: Promise<void> | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function question() {
    const { search, viewId } = surface.store.getState();
    const text = search?.text.trim();
    if (!text || !viewId) return null;
    const field_id = search!.fieldId;
    return { search: text, view_id: viewId, query: queryOf(surface), ...(field_id && { field_id }) };
  }

  function check(): void {
    const request = question();
    const rules = request && rulesOf(viewOf(surface), surface.store.getState());
    const key = request ? JSON.stringify([request, rules]) : "";
    const isSame = key === asked;
    const now = session.store.getState().version;
    if (isSame && (!key || now === version)) return;
    // a new question comes before the changes of others; these don't put each other off
    if (isSame && timer !== undefined) return;
    clearTimeout(timer);
    timer = undefined;
    if (!isSame) {
      runs.cancel();
      more = undefined;
    }
    asked = key;
    if (!request) return store.setState(NOTHING);
    if (!isSame) store.setState({ isLoading: true });
    timer = setTimeout(() => void begin(!isSame), isSame ? READ_AGAIN_MS : TYPING_MS);
  }

  async function begin(isNew: boolean): Promise<void> {
    timer = undefined;
    version = session.store.getState().version;
    const isLatest = runs.start();
    more = undefined;
    const before = store.getState();
    try {
      const { hits, total } = await read(0, isNew ? PAGE : Math.max(PAGE, before.hits.length));
      if (!isLatest()) return;
      const looked = before.hits[before.current];
      const same = looked
        ? hits.findIndex(({ id, field_id }) => id === looked.id && field_id === looked.field_id)
        : -1;
      if (isNew) {
        const current = hits.length === 0 ? -1 : 0;
        return store.setState(({ led }) => ({ hits, total, current, led: led + 1, isLoading: false }));
      }
      // where the words were changed that somebody looked at, the next hit is the one that followed
      const current = same < 0 ? Math.min(before.current, hits.length) - 1 : same;
      store.setState({ hits, total, current: Math.max(current, -1), isLoading: false });
    } catch (error) {
      if (!isLatest()) return;
      log.warn("the table isn't searched:", error);
      store.setState(NOTHING);
    }
  }

  async function read(skip: number, take: number): Promise<Pick<FoundCells, "hits" | "total">> {
    const request = question();
    if (!request) return NOTHING;
    const answer = await server.search({ ...request, skip, take: Math.min(take, MOST_AT_ONCE) });
    const hits = answer.filter((one): one is SearchHit => !("__meta" in one));
    const counted = answer.find((one) => "__meta" in one);
    return { hits, total: counted?.total_count ?? skip + hits.length };
  }

  /** Reads more hits, one page at a time. */
  function readMore(): Promise<void> {
    const isCurrent = runs.watch();
    more ??= read(store.getState().hits.length, PAGE)
      .then(
        ({ hits }) => {
          if (isCurrent()) store.setState((state) => ({ hits: [...state.hits, ...hits] }));
        },
        (error: unknown) => log.warn("no further hits came:", error),
      )
      .finally(() => {
        if (isCurrent()) more = undefined;
      });
    return more;
  }

  return {
    store,
    async go(step) {
      const isCurrent = runs.watch();
      const { current, hits, total } = store.getState();
      if (hits.length === 0) return;
      const hasMore = hits.length < total;
      if (hasMore && step === 1 && current === hits.length - 1) await readMore();
      else if (hasMore && current + step >= hits.length - NEAR) void readMore();
      if (!isCurrent()) return;
      store.setState((state) => {
        const count = state.hits.length;
        const from = step === 1 ? state.current : Math.max(state.current, 0);
        return { current: (from + step + count) % count, led: state.led + 1 };
      });
    },
    follow() {
      const stops = [surface.store.subscribe(check), session.store.subscribe(check)];
      check();
      return () => {
        for (const stop of stops) stop();
        runs.cancel();
        // what was under way is asked anew by whoever comes back
        if (store.getState().isLoading) asked = "";
        clearTimeout(timer);
        timer = undefined;
        more = undefined;
      };
    },
  };
}

/** The server gives no more in one answer. */
const MOST_AT_ONCE = 500;

import { useEffect, useState } from "react";
import { FTS, type UnifiedSearchParams, type UnifiedSearchResponse } from "#protocol/api/search.ts";
import { hasAll, LONGEST_QUERY, termsOf } from "#protocol/search/terms.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { type SearchHit, searchSources } from "#src/shell/searchSources.ts";

/** How long a pause in typing is before a search: nobody waits for an answer to half a word. */
const DEBOUNCE_MS = 120;

const log = createLogger("Search");

export interface Found {
  response: UnifiedSearchResponse | null;
  /** Hits by their source. */
  hits: Readonly<Record<string, readonly SearchHit[]>>;
  isLoading: boolean;
  error: unknown;
  retry(): void;
}

interface Answer {
  /** The request that it answers, and which try that was. */
  request: string;
  query?: UnifiedSearchParams;
  response: UnifiedSearchResponse | null;
  error?: unknown;
}

/**
 * What the server finds, and what the rooms find on this computer, a moment after the last letter. Until then the last
 * answer stays, as far as it holds for what is typed now: rows neither blink nor lie.
 */
export function useFound(params: UnifiedSearchParams, withSources: boolean): Found {
  const [tries, setTries] = useState(0);
  const [answer, setAnswer] = useState<Answer>({ request: "", response: null });
  const [ofRooms, setOfRooms] = useState<{ q: string; hits: Found["hits"] }>({ q: "", hits: {} });
  const q = params.q.trim().slice(0, LONGEST_QUERY);
  const request = JSON.stringify({ ...params, q });
  const thisTry = `${tries} ${request}`;

  useEffect(() => {
    if (!q) return undefined;
    const ending = new AbortController();
    const { signal } = ending;
    const ask = async () => {
      const query = JSON.parse(request) as UnifiedSearchParams;
      const next: Answer = await apiService.call(FTS.SEARCH, { query }).then(
        (response) => ({ request: thisTry, query, response }),
        (error: unknown) => ({ request: thisTry, response: null, error }),
      );
      if (!signal.aborted) setAnswer(next);
    };
    const askRoom = async ({ id, find }: ReturnType<typeof searchSources>[number]) => {
      try {
        const hits = await find(q, signal);
        if (!signal.aborted)
          setOfRooms((last) => ({ q, hits: { ...(last.q === q && last.hits), [id]: hits } }));
      } catch (error) {
        if (!signal.aborted) log.warn(`"${id}" could not be searched:`, error);
      }
    };
    const timer = setTimeout(() => {
      void ask();
      if (withSources) for (const source of searchSources()) void askRoom(source);
    }, DEBOUNCE_MS);
    return () => {
      clearTimeout(timer);
      ending.abort();
    };
  }, [request, thisTry, q, withSources]);

  const isAnswered = answer.request === thisTry;
  return {
    response: isAnswered ? answer.response : stillHolding(answer, { ...params, q }),
    hits: withSources && ofRooms.q === q ? ofRooms.hits : {},
    isLoading: q !== "" && !isAnswered,
    error: (isAnswered && answer.error) || null,
    retry: () => setTries((count) => count + 1),
  };
}

function stillHolding(
  { response, query }: Answer,
  wanted: UnifiedSearchParams,
): UnifiedSearchResponse | null {
  // whose agent has made them, hits don't say
  const isOfSameAgent = !wanted.agent_id || wanted.agent_id === query?.agent_id;
  if (!response || !wanted.q || !isOfSameAgent) return null;
  const terms = termsOf(wanted.q);
  return {
    ...response,
    results: response.results.filter(
      ({ type, space_id, title, snippet }) =>
        (!wanted.types || type === wanted.types) &&
        (!wanted.space_id || space_id === wanted.space_id) &&
        hasAll(`${title} ${snippet}`, terms),
    ),
  };
}

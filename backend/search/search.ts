/*
 * Answers one search from two sources asked at the same time: the index, for kinds that can give
 * their words, and finders, which search by themselves. The index only proposes ids; before such
 * an id becomes a result, it is read again from its kind and checked for the words and for a card
 * for this person. Both sources answer with parts keyed by type, which are then joined. Failed and
 * unfinished types gather in two sets that the inner functions share, read only once all sources
 * have answered.
 */
import { setTimeout as sleep } from "node:timers/promises";
import {
  MOST_COUNTED,
  SEARCH_RESULT_TYPES,
  type SearchFacts,
  type SearchResultType,
  type UnifiedSearchResponse,
  type UnifiedSearchResult,
} from "#protocol/api/search.ts";
import { buildHighlightedSnippet, hasAll, termsOf } from "#protocol/search/terms.ts";
import { placesOf } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import { findableBy, type SearchFinder, type SearchKind, type SearchWords } from "../core/searchDesk.ts";
import type { IndexAnswer, IndexQuery } from "./index.ts";
import { matchOf } from "./match.ts";

/** How many results the index proposes at first, and when too little of it held. */
const PROPOSED = 200;
const PROPOSED_AGAIN = 2_000;
/** People wait for these while they type, and for the second one only where the first hasn't found enough. */
const PATIENCE = 8;
const PATIENCE_AGAIN = 100;
/** So long a search waits for what has just changed: the index may have much to read. */
const CATCH_UP_MS = 300;
const TITLE_LENGTH = 120;

export interface SearchRequest {
  q: string;
  organizationId: string;
  types: readonly string[];
  facts: SearchFacts;
  after: number;
  before: number;
  /** How many results of each type to give. */
  limit: number;
  offset: number;
}

interface Found {
  results: UnifiedSearchResult[];
  total: number;
}

/** Everything that this person may read now and in which all the words stand. */
export async function search(
  backend: Backend,
  userId: string,
  request: SearchRequest,
): Promise<UnifiedSearchResponse> {
  const start = performance.now();
  const terms = termsOf(request.q);
  const kinds = [...backend.search.kinds()].filter(([, { type }]) => request.types.includes(type));
  const missing = new Set<SearchResultType>();
  const unfinished = new Set<SearchResultType>();
  const found = await Promise.all([
    findIndexed(kinds.filter((entry): entry is [string, SearchKind] => "words" in entry[1])),
    ...kinds.map(([, kind]) => ("find" in kind ? ask(kind) : {})),
  ]);

  // Types are the outer loop, so results come grouped in the order of SEARCH_RESULT_TYPES,
  // whichever source answered first. Kinds that share a type are added up.
  const results: UnifiedSearchResult[] = [];
  const facets: UnifiedSearchResponse["facets"] = {};
  for (const type of SEARCH_RESULT_TYPES)
    for (const answer of found) {
      const { [type]: part } = answer as Partial<Record<SearchResultType, Found>>;
      if (!part) continue;
      results.push(...part.results);
      facets[type] = Math.min(MOST_COUNTED, (facets[type] ?? 0) + part.total);
    }
  return {
    results,
    total: Object.values(facets).reduce((sum, count) => sum + count, 0),
    facets,
    took_ms: Math.round(performance.now() - start),
    degraded: missing.size > 0,
    partial_indices: [...missing],
    unfinished: [...unfinished],
  };

  async function ask(kind: SearchFinder): Promise<Partial<Record<SearchResultType, Found>>> {
    const { q, organizationId, limit, offset } = request;
    // it knows nothing of what the others can be narrowed by
    if (Object.keys(request.facts).length > 0) return {};
    try {
      // Awaited inside the try, so that a finder that rejects ends up in the catch and costs only
      // its own part, not the whole search.
      return { [kind.type]: await kind.find({ userId, organizationId }, { q, limit, offset }) };
    } catch (error) {
      tell(kind.type, error);
      return {};
    }
  }

  async function findIndexed(indexed: readonly [string, SearchKind][]) {
    const parts: Partial<Record<SearchResultType, Found>> = {};
    const match = matchOf(terms);
    if (!match.titles && !match.texts) return parts;
    // people look for what they have made a moment ago
    await Promise.race([backend.search.settled().catch(() => undefined), sleep(CATCH_UP_MS)]);
    // The places only narrow what the index proposes; read still asks the kind for this person's
    // card.
    const { spaces, granted } = placesOf(backend, userId, request.organizationId);
    const places = [
      findableBy.organization(request.organizationId),
      findableBy.person(request.organizationId, userId),
      ...spaces.map(findableBy.space),
    ];
    const query: Omit<IndexQuery, "kinds" | "most" | "patience"> = {
      match,
      places,
      granted: granted.map(({ type, id }) => `${type}/${id}`),
      facts: request.facts,
      after: request.after,
      before: request.before,
    };
    try {
      const proposed = await propose({ ...query, most: PROPOSED, patience: PATIENCE }, indexed);
      for (const [name, kind] of indexed) {
        let { ids, isCut } = proposed[name]!;
        let part = read(kind, ids);
        // Looks at part anew on each call, so it judges the second reading as well. Enough means
        // that the requested page is covered and the count reaches what a facet can show.
        const isShort = () => part.total < Math.max(request.offset + request.limit, MOST_COUNTED);
        // filled up with pairs that only look like the words, or with what others have
        if (isShort() && (isCut || ids.length >= PROPOSED)) {
          const more = { ...query, most: PROPOSED_AGAIN, patience: PATIENCE_AGAIN };
          // The wider answer replaces the first and is read from the start, since adding it would
          // count the same ids twice.
          ({ ids, isCut } = (await propose(more, [[name, kind]]))[name]!);
          part = read(kind, ids);
          // Still short although the index may have more to propose, so the type is reported as
          // unfinished.
          if (isShort() && (isCut || ids.length >= PROPOSED_AGAIN)) unfinished.add(kind.type);
        }
        const before = parts[kind.type];
        parts[kind.type] = {
          results: [...(before?.results ?? []), ...part.results],
          total: (before?.total ?? 0) + part.total,
        };
      }
    } catch (error) {
      // One failed query marks the types of all indexed kinds as missing, while the parts already
      // read are still returned.
      for (const [, { type }] of indexed) tell(type, error);
    }
    return parts;
  }

  async function propose(
    query: Omit<IndexQuery, "kinds">,
    indexed: readonly [string, SearchKind][],
  ): Promise<IndexAnswer> {
    const kinds = indexed.map(([name]) => name);
    return JSON.parse(
      new TextDecoder().decode(await backend.reader("search").ask("find", { ...query, kinds })),
    );
  }

  /** The index is a moment behind, and pairs of characters can stand apart: what counts is what is there now. */
  function read(kind: SearchKind, ids: readonly string[]): Found {
    const results: UnifiedSearchResult[] = [];
    let held = 0;
    let at = 0;
    for (; at < ids.length && results.length < request.limit; at++) {
      const words = kind.words(ids[at]!);
      // Title and text are checked together, so one word may stand in the title and another in the
      // text.
      if (!words || !hasAll(`${words.title}\n${words.text}`, terms)) continue;
      const card = kind.card(userId, ids[at]!);
      // held rises only for items with a card, so the others use up no offset. With an offset of
      // 10 the tenth is skipped and the eleventh is the first given.
      if (!card || ++held <= request.offset) continue;
      results.push(toResult(kind, words, card));
    }
    // Ids not reached count as if they held. With 200 ids, no offset and a limit of 20 filled
    // after 50 of them, this gives 20 + 200 - 50 = 170; once all ids are read, only those that
    // held are counted.
    return { results, total: held + ids.length - at };
  }

  function toResult(
    { type, marks }: SearchKind,
    words: SearchWords,
    card: NonNullable<ReturnType<SearchKind["card"]>>,
  ): UnifiedSearchResult {
    const { title = "", metadata = {} } = card;
    const markedTitle = buildHighlightedSnippet(title, request.q, { maxChars: TITLE_LENGTH });
    const markedText = buildHighlightedSnippet(words.text, request.q);
    // The first block with any one of the words will do, as the words may be spread over several
    // blocks.
    const block = words.blocks?.find(({ text }) => terms.some((term) => hasAll(text, [term])));
    // The order matters: EMPTY fills what the card leaves out, the card goes over it, and the
    // fields named below win over both.
    return {
      ...EMPTY,
      ...card,
      type,
      title,
      snippet: markedText.replaceAll(/<\/?em>/g, ""),
      highlight: {
        ...(markedTitle.includes("<em>") && { [marks.title]: [markedTitle] }),
        ...(markedText.includes("<em>") && { [marks.text]: [markedText] }),
      },
      metadata: { ...metadata, ...(block && { block_id: block.id }) },
    };
  }

  function tell(type: SearchResultType, error: unknown) {
    missing.add(type);
    console.error(`[backend] "${type}" could not be searched:`, error);
  }
}

const EMPTY = {
  id: "",
  creator_type: null,
  creator_id: null,
  creator_name: null,
  creator_avatar: null,
  space_id: null,
  space_name: null,
  session_id: null,
  session_title: null,
  resource_id: null,
  created_at: null,
  role: null,
};

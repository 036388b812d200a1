import type {
  SearchFacts,
  SearchHighlight,
  SearchResultType,
  UnifiedSearchResult,
} from "#protocol/api/search.ts";

/** What somebody can be looking for in a thing. */
export interface SearchWords {
  title: string;
  text: string;
  /** The parts of a document, so that it opens at the right one. */
  blocks?: readonly { id: string; text: string }[] | undefined;
  /** Who finds the words, as `findableBy` says. */
  place: string;
  /** The newest are found first. */
  at: string;
  facts?: SearchFacts;
}

/** Everybody who may read in this space, everybody in the organisation, or one person there. */
export const findableBy = {
  space: (spaceId: string) => spaceId,
  organization: (organizationId: string) => organizationId,
  person: (organizationId: string, userId: string) => `${organizationId}/${userId}`,
};

export type SearchCard = Partial<Omit<UnifiedSearchResult, "type" | "snippet" | "highlight">>;

/** Things of one table that can be found by their words. */
export interface SearchKind {
  type: SearchResultType;
  /** Whatever changes in these columns is found by its new words a moment later. */
  table: string;
  columns: readonly string[];
  /** How a row of the table, or the one of a trigger, is called: an SQL expression. */
  idOf(row: string): string;
  /** What is found of a thing; nothing when it is gone or in the trash. */
  words(id: string): SearchWords | undefined;
  /** What the list of results shows of a thing; nothing to whom may not read it now. */
  card(userId: string, id: string): SearchCard | undefined;
  /** By which names the thing's marked title and text go to the window. */
  marks: { title: keyof SearchHighlight; text: keyof SearchHighlight };
}

/** How an area that has an index of its own is searched. */
export interface SearchFinder {
  type: SearchResultType;
  find(
    who: { userId: string; organizationId: string },
    query: { q: string; limit: number; offset: number },
  ): Promise<{ results: UnifiedSearchResult[]; total: number }>;
}

/** Where the areas say what can be found of theirs. */
export function createSearchDesk() {
  const kinds = new Map<string, SearchKind | SearchFinder>();
  return {
    /** Adds a kind, each once, as the backend starts. */
    add(name: string, kind: SearchKind | SearchFinder) {
      kinds.set(name, kind);
    },
    kinds: (): ReadonlyMap<string, SearchKind | SearchFinder> => kinds,

    // ---- The search fills these in

    /** Tells that words have changed which don't stand in the table itself, as those of a document that people edit. */
    changed: (_kind: string, _id: string): void => undefined,
    /** Settles when everything that was changed until now can be found. */
    settled: (): Promise<void> => Promise.resolve(),
  };
}

export type SearchDesk = ReturnType<typeof createSearchDesk>;

import { get } from "./path.ts";
import type { ResourceRole } from "./resource.ts";

/** Search through everything that a person may read. */
export const FTS = {
  SEARCH: get<UnifiedSearchResponse, UnifiedSearchParams>`/fts/search`,
} as const;

export const SEARCH_RESULT_TYPES = ["message", "resource", "agent", "space", "im"] as const;
export type SearchResultType = (typeof SEARCH_RESULT_TYPES)[number];

/** What a search can be narrowed by. */
export interface SearchFacts {
  space_id?: string | undefined;
  agent_id?: string | undefined;
  /** The type of a resource. */
  item_type?: string | undefined;
  creator_type?: "user" | "agent" | undefined;
  /** The role of whoever said a message. */
  role?: string | undefined;
}

export type UnifiedSearchParams = SearchFacts & {
  q: string;
  organization_id: string;
  /** What to search, separated by commas; everything unless given. */
  types?: string | undefined;
  created_after?: string | undefined;
  created_before?: string | undefined;
  /** How many results of each type to give; 30 unless given, 100 at most. */
  limit?: number | undefined;
  offset?: number | undefined;
};

/** A search in one organisation or workspace, page by page. */
export interface PlaceSearchQuery {
  q: string;
  type?: string | undefined;
  /** The type of a resource. */
  item_type?: string | undefined;
  /** The number of the page, from 1. */
  page?: number | undefined;
  page_size?: number | undefined;
}

export interface UnifiedSearchResponse {
  /** The newest of each type first, those whose title says it before the others. */
  results: UnifiedSearchResult[];
  total: number;
  /** How many there are of each type, counted up to `MOST_COUNTED`. */
  facets: Partial<Record<SearchResultType, number>>;
  took_ms: number;
  /** Whether something couldn't be searched. */
  degraded: boolean;
  /** Which types are missing. */
  partial_indices: SearchResultType[];
  /** The types of which there may be more results: reading everything would have taken too long. */
  unfinished: SearchResultType[];
  /** Where nothing was found: what may have been meant, and finds something. */
  suggestions?: string[];
}

/** From so many results on, their number is shown as "100+". */
export const MOST_COUNTED = 100;

export interface UnifiedSearchResult {
  /**
   * The id of the found message, resource, agent or workspace. A conversation that was found by its title has the id of
   * its session.
   */
  id: string;
  type: SearchResultType;
  title: string;
  /** The place where the words were found, as plain text. */
  snippet: string;
  /** The found words by field, with the hits within `<em>` and `</em>`. Nothing else in it is markup. */
  highlight: SearchHighlight;
  creator_type: "user" | "agent" | null;
  creator_id: string | null;
  creator_name: string | null;
  creator_avatar: string | null;
  space_id: string | null;
  space_name: string | null;
  session_id: string | null;
  session_title: string | null;
  resource_id: string | null;
  created_at: string | null;
  role: string | null;
  metadata: SearchMetadata;
}

export type SearchHighlight = Partial<
  Record<
    "title" | "preview" | "content" | "session_title" | "name" | "description" | "conversation_name",
    string[]
  >
>;

interface SearchMetadata {
  /** What the backend calls the kind of a resource. */
  item_type?: string;
  /** The entry of a resource in the lists, by which tabs know a file. */
  context_item_id?: string;
  /** The thing's folder; null for what lies in somebody else's. */
  collection_id?: string | null;
  is_pinned?: boolean;
  /** What whoever searches may do with the thing. */
  current_user_role?: ResourceRole;
  /** The block of a document in which the words were found. */
  block_id?: string;
  /** The workspaces in which an agent works, the latest first. */
  space_ids?: string[];
  space_type?: string;
  [key: string]: unknown;
}

/*
 * Turns search options into a request to the host's text search, and the answer into matches
 * grouped by file or an error as text. Nothing thrown on the way leaves the search: callers get
 * either groups or an error and have to tell them apart. A single match can then be turned into a
 * find request that repeats the same query inside its file.
 */
import type { FailedOutcome } from "#protocol/host/envelope.ts";
import { norvane } from "#src/bridge/host.ts";
import { messageOf } from "#src/bridge/values.ts";
import type { FindRequest } from "#src/files/textEditor.ts";
import { groupSearchMatches, isPathMatch, type SearchFileGroup, type SearchMatch } from "./matches.ts";
import { hasUppercase } from "./searchTypes.ts";

export interface SearchOptions {
  query: string;
  /** Whether capital letters count; else they do only where the query has one. */
  isCaseSensitive: boolean;
  isWholeWord: boolean;
  isRegex: boolean;
  /** Patterns for the files to search and to leave out, with commas between them. */
  include: string;
  exclude: string;
  /** What the matches shall become; missing while nobody replaces. */
  replacement?: string | undefined;
}

export interface SearchLimits {
  perFile?: number;
  total: number;
  files?: string[];
}

export type SearchResult = { groups: SearchFileGroup[]; isCut: boolean } | Omit<FailedOutcome, "success">;

export async function searchFiles(
  rootPath: string,
  options: SearchOptions,
  { perFile, total, files }: SearchLimits,
): Promise<SearchResult> {
  // What stays in `how` is isWholeWord and isRegex, which go to the host unchanged.
  const { query, isCaseSensitive, include, exclude, replacement, ...how } = options;
  try {
    // An empty replacement is still sent, because only undefined means that nobody replaces. A
    // perFile of 0 is left out like a missing one.
    const answer = await norvane()?.fileSystem?.searchText?.({
      ...how,
      rootPath,
      query,
      isCaseSensitive: isCaseSensitive || hasUppercase(query),
      include: patternsIn(include),
      exclude: patternsIn(exclude),
      total,
      ...(replacement !== undefined && { replacement }),
      ...(perFile && { perFile }),
      ...(files && { files }),
    });
    if (!answer) return { error: "This window can't search files." };
    if (!answer.success) return answer;
    return { groups: groupSearchMatches(rootPath, answer.hits, perFile), isCut: answer.isCut };
  } catch (error) {
    return { error: messageOf(error) };
  }
}

/**
 * Blank parts drop out: "src, ,*.ts" gives ["src", "*.ts"], and an empty text gives an empty list.
 */
const patternsIn = (text: string) =>
  text
    .split(",")
    .map((pattern) => pattern.trim())
    .filter(Boolean);

/** Shows a match in its file, with all others there. */
export function findRequestOf(options: SearchOptions, match: SearchMatch): FindRequest | undefined {
  if (isPathMatch(match)) return undefined;
  // A query of blanks alone falls back to the matched text. The key is new on each call, so asking
  // twice for the same match gives two distinct requests. A match at column 0 is sent as column 1.
  return {
    query: options.query.trim() || match.matchText,
    key: crypto.randomUUID(),
    caseMode: options.isCaseSensitive ? "sensitive" : "smart",
    wholeWord: options.isWholeWord,
    isRegex: options.isRegex,
    preferOccurrence: { line: match.line, column: match.column + 1, text: match.matchText },
  };
}

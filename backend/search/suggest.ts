import { fold } from "#protocol/search/terms.ts";
import type { Backend } from "../core/backend.ts";
import { wordsOf } from "../core/words.ts";
import type { NearWord, NearWordsQuery } from "./index.ts";
import { search, type SearchRequest } from "./search.ts";

/** How short a word may be to look for slips in it: in shorter ones every second one would look like a slip. */
const SHORTEST_WORD = 4;
const MOST_SHOWN = 3;
const MOST_TRIED = 6;

/**
 * Suggests words for a search that found nothing: the same ones, one of them written as it stands in what this person
 * may read.
 */
export async function suggest(backend: Backend, userId: string, request: SearchRequest): Promise<string[]> {
  const typed = request.q.split(/\s+/);
  const isWord = (part: string) => part.length >= SHORTEST_WORD && wordsOf(part)[0] === part;
  const words = [...new Set(typed.map(fold).filter(isWord))];
  const kinds = [...backend.search.kinds()].filter(
    ([, kind]) => "words" in kind && request.types.includes(kind.type),
  );
  if (words.length === 0 || kinds.length === 0) return [];

  const question: NearWordsQuery = { words, kinds: kinds.map(([name]) => name) };
  const answer = new TextDecoder().decode(await backend.reader("search").ask("near", question));
  const queries = (JSON.parse(answer) as NearWord[]).map(({ word, near }) =>
    typed.map((part) => (fold(part) === word ? near : part)).join(" "),
  );
  const shown: string[] = [];
  for (const q of [...new Set(queries)].slice(0, MOST_TRIED)) {
    // the index knows the words of everybody
    const { total } = await search(backend, userId, { ...request, q, limit: 1 });
    if (total > 0) shown.push(q);
    if (shown.length === MOST_SHOWN) break;
  }
  return shown;
}

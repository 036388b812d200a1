import type { ReactNode } from "react";
import { buildHighlightedSnippet, fold, hasAll } from "#protocol/search/terms.ts";
import type { OpenedHit } from "./searchMemory.ts";

/** One row of the palette. */
export interface PaletteEntry {
  /** The entry's id: the same for the same thing, as long as the palette is open. */
  id: string;
  icon: ReactNode;
  /** The entry's title, with the words that were found between `<em>` and `</em>`. */
  title: string;
  /** A second line, marked like the title. */
  detail?: string | undefined;
  /** Where the entry is; a press there looks for more of it. */
  place?: { name: string; lookThere(): void } | undefined;
  /** What stands at the end: the entry's age, its key. */
  end?: ReactNode;
  /** Stands among what was opened last from then on. */
  hit?: OpenedHit | undefined;
  /** Whether the palette stays, as for what only changes the search. */
  staysOpen?: boolean;
  open(): unknown;
}

export interface PaletteGroup {
  id: string;
  label: string;
  entries: readonly PaletteEntry[];
  /** Shows all results, where there are more. */
  viewAll?: { count: string; run(): void } | undefined;
  /** What can be done, beside the heading. */
  action?: { label: string; run(): void } | undefined;
}

const TITLE_LENGTH = 120;

export const markTitle = (title: string, query: string) =>
  buildHighlightedSnippet(title, query, { maxChars: TITLE_LENGTH });

/** The entry that is called exactly so. */
export const entryNamed = (entries: readonly PaletteEntry[], name: string): PaletteEntry | undefined =>
  entries.find(({ title }) => fold(title.replaceAll(/<\/?em>/g, "")) === fold(name));

/** Items with all the words in their names; first where the name begins with them, then where a word of it does. */
export function matching<Item>(
  items: readonly Item[],
  terms: readonly string[],
  nameOf: (item: Item) => string,
): Item[] {
  const [first = ""] = terms;
  const rankOf = (name: string) => {
    const folded = fold(name);
    return folded.startsWith(first) ? 0 : folded.includes(` ${first}`) ? 1 : 2;
  };
  return items
    .map((item) => ({ item, name: nameOf(item) }))
    .filter(({ name }) => hasAll(name, terms))
    .map(({ item, name }) => ({ item, rank: rankOf(name) }))
    .toSorted((one, other) => one.rank - other.rank)
    .map(({ item }) => item);
}

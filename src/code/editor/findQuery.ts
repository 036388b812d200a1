/*
 * Changes the query of the search panel in a CodeMirror view; findSelected passes its new words to
 * changeQuery, which dispatches the whole query.
 */
import { getSearchQuery, openSearchPanel, SearchQuery, setSearchQuery } from "@codemirror/search";
import type { EditorView } from "@codemirror/view";
import { literally, LONGEST_SOUGHT } from "../search/searchTypes.ts";

export type QueryChanges = Partial<Omit<SearchQuery, "valid">>;

export function changeQuery(view: EditorView, query: SearchQuery, changes: QueryChanges): SearchQuery {
  const { search, caseSensitive, regexp, wholeWord, replace } = { ...query, ...changes };
  // Plain text is taken literally, so a typed \n stays a backslash and a letter instead of
  // becoming a line break.
  const next = new SearchQuery({ search, caseSensitive, regexp, wholeWord, replace, literal: !regexp });
  view.dispatch({ effects: setSearchQuery.of(next) });
  return next;
}

/** Opens the bar with the selected words, or those of the last time. */
export function findSelected(view: EditorView): void {
  const { from, to } = view.state.selection.main;
  const words = to - from <= LONGEST_SOUGHT ? view.state.sliceDoc(from, to) : "";
  // Read before the panel opens, since opening can itself put the selection into the query.
  const before = getSearchQuery(view.state);
  openSearchPanel(view);
  const search = before.regexp ? literally(words) : words;
  // a field holds one line
  changeQuery(view, before, search && !search.includes("\n") ? { search } : {});
}

/*
 * Draws the bar that searches and replaces in an editor view, and keeps its count and highlights
 * up to date. The query lives in React state for the fields and in the view for CodeMirror's
 * commands; `change` passes each edit through `changeQuery`, and asking for the bar again reads it
 * back from the view. `useMatches` collects the matches after a short pause, highlights them and
 * moves the selection to a fitting one when the search terms have changed.
 */
import {
  closeSearchPanel,
  findNext,
  findPrevious,
  getSearchQuery,
  replaceAll,
  replaceNext,
  type SearchQuery,
} from "@codemirror/search";
import { EditorSelection, type EditorState } from "@codemirror/state";
import { type EditorView, runScopeHandlers } from "@codemirror/view";
import {
  CaseSensitive,
  ChevronDown,
  ChevronRight,
  ChevronUp,
  Regex,
  Search,
  WholeWord,
  X,
} from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { Button, IconButton } from "#src/ui/button.tsx";
import { typedKey } from "#src/ui/ime.ts";
import { Input } from "#src/ui/input.tsx";
import { matchesKeys } from "#src/ui/keys.tsx";
import { collectMatches, scrollToMatch, showMatches } from "./findMatches.ts";
import { changeQuery, type QueryChanges } from "./findQuery.ts";

export interface FindBarProps {
  /**
   * The view is one object that changes inside, so React can't tell when its text or selection
   * moved. `state` is passed beside it to bring about the redraw.
   */
  view: EditorView;
  /** The view's latest. */
  state: EditorState;
  /** How often somebody has asked for the bar. */
  asked: number;
}

/** Counting in a large text waits until somebody has written their word. */
const COUNT_AFTER_MS = 80;

/** Finds and replaces in the text below. */
export function FindBar({ view, state, asked }: FindBarProps) {
  const { t } = useTranslation("kivcode");
  const field = useRef<HTMLInputElement>(null);
  const [query, setQuery] = useState(() => getSearchQuery(view.state));
  const [answered, setAnswered] = useState(asked);
  // Asked for again while it is open, the bar takes over the query that the view holds by then,
  // instead of keeping the one in its fields.
  if (asked !== answered) {
    setAnswered(asked);
    setQuery(getSearchQuery(view.state));
  }
  // Focus returns to the field on each request, with the old word selected so that typing replaces
  // it.
  useEffect(() => {
    field.current?.focus();
    field.current?.select();
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- each time somebody asks for it
  }, [asked]);
  const [isReplacing, setReplacing] = useState(false);
  const { count, current } = useMatches(view, query, state);
  // Hides the replace row even if `isReplacing` was switched on before the text became read-only.
  const isReadOnly = view.state.readOnly;
  const change = (changes: QueryChanges) => setQuery(changeQuery(view, query, changes));
  // The field that has the focus goes away with the panel, so the focus is handed to the text.
  const close = () => {
    closeSearchPanel(view);
    view.focus();
  };
  // Keys from the fields and buttons bubble up to here. Escape and Mod+F are dealt with first,
  // then CodeMirror's own search keys get their turn. A key that none of them takes returns early
  // and keeps its default, without which no letter could be typed.
  const readKeys = (event: KeyboardEvent) => {
    if (typedKey(event) === "Escape") close();
    else if (matchesKeys(event.nativeEvent, "Mod+F")) field.current?.select();
    // those by which one steps through a text
    else if (!runScopeHandlers(view, event.nativeEvent, "search-panel")) return;
    // Keeps the browser from acting on the key too, such as opening its own search on Mod+F.
    event.preventDefault();
  };
  // The first entries are property names of `SearchQuery`: the buttons use them both to read
  // whether an option is on and to flip it.
  const toggles = [
    ["caseSensitive", t("find.caseSensitive", "区分大小写"), CaseSensitive],
    ["wholeWord", t("find.wholeWord", "全字匹配"), WholeWord],
    ["regexp", t("find.regexp", "正则表达式"), Regex],
  ] as const;
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys of its field work on its buttons, too
    <search
      onKeyDown={readKeys}
      aria-label={t("find.label", "在文件中查找")}
      className="flex shrink-0 items-start gap-1 border-b border-line px-2 py-1.5"
    >
      {!isReadOnly && (
        <IconButton
          label={t("find.showReplace", "替换")}
          pressed={isReplacing}
          onClick={() => setReplacing(!isReplacing)}
        >
          <ChevronRight size={14} className={isReplacing ? "rotate-90" : undefined} />
        </IconButton>
      )}
      <div className="flex min-w-0 flex-1 flex-col gap-1">
        <div className="flex min-w-0 items-center gap-1">
          <Input
            ref={field}
            type="search"
            icon={<Search />}
            value={query.search}
            invalid={query.regexp && query.search !== "" && !query.valid}
            aria-label={t("find.placeholder", "查找")}
            placeholder={t("find.placeholder", "查找")}
            trailing={query.search && <span className="tabular-nums">{`${current}/${count}`}</span>}
            onChange={({ target }) => change({ search: target.value })}
            onEnter={({ shiftKey }) => void (shiftKey ? findPrevious : findNext)(view)}
            boxClassName="min-w-24 flex-1"
          />
          <IconButton
            label={t("find.previous", "上一个")}
            shortcut="Shift+F3"
            onClick={() => findPrevious(view)}
          >
            <ChevronUp size={14} />
          </IconButton>
          <IconButton label={t("find.next", "下一个")} shortcut="F3" onClick={() => findNext(view)}>
            <ChevronDown size={14} />
          </IconButton>
          {toggles.map(([option, label, Icon]) => (
            <IconButton
              key={option}
              label={label}
              pressed={query[option]}
              onClick={() => change({ [option]: !query[option] })}
            >
              <Icon size={16} />
            </IconButton>
          ))}
          <IconButton label={t("find.close", "关闭查找")} shortcut="Escape" onClick={close}>
            <X size={14} />
          </IconButton>
        </div>
        {isReplacing && !isReadOnly && (
          <div className="flex min-w-0 items-center gap-1">
            <Input
              value={query.replace}
              aria-label={t("find.replaceWith", "替换为")}
              placeholder={t("find.replaceWith", "替换为")}
              onChange={({ target }) => change({ replace: target.value })}
              onEnter={() => void replaceNext(view)}
              boxClassName="min-w-24 flex-1"
            />
            <Button disabled={count === 0} onClick={() => replaceNext(view)}>
              {t("find.replaceOne", "替换")}
            </Button>
            <Button disabled={count === 0} onClick={() => replaceAll(view)}>
              {t("find.replaceAll", "全部替换")}
            </Button>
          </div>
        )}
      </div>
    </search>
  );
}

/** What is looked for in a text; not what takes its place. */
const termsOf = ({ search, caseSensitive, regexp, wholeWord }: SearchQuery) =>
  JSON.stringify([search, caseSensitive, regexp, wholeWord]);

/** How many there are, and which of them is selected. While somebody types, it is the first one from where they were. */
function useMatches(view: EditorView, query: SearchQuery, { doc, selection }: EditorState) {
  // These are the matches of the last finished count, so for a moment after an edit they belong to
  // the text before it.
  const [matches, setMatches] = useState<ReturnType<typeof collectMatches>>([]);
  // Starts out equal to the query, so opening the bar counts and highlights but leaves the
  // selection alone.
  const terms = useRef(termsOf(query));
  // `start` is where the search for the word being typed begins, and `reached` is the selection
  // that this hook made last.
  const way = useRef({ start: selection.main.from, reached: selection.main });
  useEffect(() => {
    const timer = setTimeout(() => {
      // An invalid expression can't give a cursor and counts as no matches.
      const found = query.valid ? collectMatches(doc, query.getCursor(doc)) : [];
      setMatches(found);
      showMatches(view, found);
      // A new replacement text or an edit in the document counts again but must not move the
      // selection; only other search terms go on from here.
      if (terms.current === termsOf(query)) return;
      terms.current = termsOf(query);
      const { main } = view.state.selection;
      // half a word may have led past the first place of the whole one
      if (!main.eq(way.current.reached)) way.current.start = main.from;
      // Past the last match it goes round to the first one in the text.
      const next = found.find(({ from }) => from >= way.current.start) ?? found[0];
      // Without a match the selection stays, and so does `start` for the next letter.
      if (!next) return;
      const match = EditorSelection.range(next.from, next.to);
      way.current.reached = match;
      // Moving the selection doesn't run this effect again, as it depends on the text and the
      // query but not on the selection.
      view.dispatch({ selection: match, effects: scrollToMatch(match), userEvent: "select.search" });
    }, COUNT_AFTER_MS);
    // Each letter cancels the count that is still waiting, so only the last one within the pause
    // is carried out.
    return () => clearTimeout(timer);
  }, [view, doc, query]);
  // An effect of its own, so that the highlights go when the bar does. In the cleanup above they
  // would vanish at each letter.
  useEffect(() => () => showMatches(view, []), [view]);
  const { from, to } = selection.main;
  // Counted from 1. `findIndex` gives −1 for a selection that is no match, which makes 0: the bar
  // then reads "0/4".
  const current = matches.findIndex((match) => match.from === from && match.to === to) + 1;
  return { count: matches.length, current };
}

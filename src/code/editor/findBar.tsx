import {
  closeSearchPanel,
  findNext,
  findPrevious,
  getSearchQuery,
  replaceAll,
  replaceNext,
  SearchQuery,
  setSearchQuery,
} from "@codemirror/search";
import type { EditorState } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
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
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { Button, IconButton } from "#src/ui/button.tsx";
import { Input } from "#src/ui/input.tsx";
import { collectMatches, showMatches } from "./findMatches.ts";

export interface FindBarProps {
  view: EditorView;
  /** The view's latest. */
  state: EditorState;
}

/** Counting in a large text waits until somebody has written their word. */
const COUNT_AFTER_MS = 80;

/** Finds and replaces in the text below. */
export function FindBar({ view, state }: FindBarProps) {
  const { t } = useTranslation("kivcode");
  const [query, setQuery] = useState(() => getSearchQuery(view.state));
  const [isReplacing, setReplacing] = useState(false);
  const { count, current } = useMatches(view, query, state);
  const isReadOnly = view.state.readOnly;
  const change = (changes: Partial<Omit<SearchQuery, "valid">>) => {
    const { search, caseSensitive, regexp, wholeWord, replace } = { ...query, ...changes };
    const next = new SearchQuery({ search, caseSensitive, regexp, wholeWord, replace, literal: !regexp });
    setQuery(next);
    view.dispatch({ effects: setSearchQuery.of(next) });
  };
  const close = () => {
    closeSearchPanel(view);
    view.focus();
  };
  const toggles = [
    ["caseSensitive", t("find.caseSensitive", "区分大小写"), CaseSensitive],
    ["wholeWord", t("find.wholeWord", "全字匹配"), WholeWord],
    ["regexp", t("find.regexp", "正则表达式"), Regex],
  ] as const;
  return (
    <search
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
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the bar comes because somebody wants to write in it
            autoFocus
            onFocus={({ currentTarget }) => currentTarget.select()}
            icon={<Search />}
            value={query.search}
            invalid={query.regexp && query.search !== "" && !query.valid}
            aria-label={t("find.placeholder", "查找")}
            placeholder={t("find.placeholder", "查找")}
            trailing={query.search && <span className="tabular-nums">{`${current}/${count}`}</span>}
            onChange={({ target }) => change({ search: target.value })}
            onEnter={({ shiftKey }) => void (shiftKey ? findPrevious : findNext)(view)}
            onEscape={close}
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
              onEscape={close}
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

/** How many there are, and which of them is selected. */
function useMatches(view: EditorView, query: SearchQuery, { doc, selection }: EditorState) {
  const [matches, setMatches] = useState<ReturnType<typeof collectMatches>>([]);
  useEffect(() => {
    const timer = setTimeout(() => {
      const found = query.valid ? collectMatches(doc, query.getCursor(doc)) : [];
      setMatches(found);
      showMatches(view, found);
    }, COUNT_AFTER_MS);
    return () => clearTimeout(timer);
  }, [view, doc, query]);
  useEffect(() => () => showMatches(view, []), [view]);
  const { from, to } = selection.main;
  const current = matches.findIndex((match) => match.from === from && match.to === to) + 1;
  return { count: matches.length, current };
}

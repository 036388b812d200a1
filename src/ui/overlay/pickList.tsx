import { defaultFilter } from "cmdk";
import { Check, Search } from "lucide-react";
import {
  type CSSProperties,
  type KeyboardEvent,
  type ReactNode,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { cx } from "../className.ts";
import { typedKey } from "../ime.ts";
import { VirtualList, type VirtualListHandle } from "../virtualList.tsx";
import { OPTION_ROW } from "./floatingBox.ts";

export interface PickOption<Value extends string> {
  value: Value;
  label: string;
  icon?: ReactNode;
  /** The style of the label: a font shows as it looks. */
  style?: CSSProperties;
  /** A second, quieter line. */
  description?: string;
  /** What stands at the end of the line: a size, a count. */
  suffix?: ReactNode;
  /** More words by which the option is found. */
  keywords?: string;
  disabled?: boolean;
  /** Whether the option is chosen, where the list holds several choices, each under its heading. */
  isChosen?: boolean;
}

/** An option, or what names those that follow. */
export type PickEntry<Value extends string> = PickOption<Value> | { heading: string };

export interface PickListProps<Value extends string> {
  entries: readonly PickEntry<Value>[];
  value: Value | null | undefined;
  onPick: (value: Value) => void;
  searchLabel: string;
  noResults: string;
  /** From how many entries on the search field always shows; with fewer it does only once somebody types. */
  searchFrom?: number;
}

/** A search field that keeps the focus, and below it the options, of which the arrow keys mark one. */
export function PickList<Value extends string>({
  entries,
  value,
  onPick,
  searchLabel,
  noResults,
  searchFrom = 0,
}: PickListProps<Value>) {
  const id = useId();
  const list = useRef<VirtualListHandle>(null);
  const [search, setSearch] = useState("");
  const shown = useMemo(() => findOptions(entries, search), [entries, search]);
  const [marked, setMarked] = useState(() => Math.max(indexOfValue(shown, value), nextOption(shown, -1, 1)));

  const showChosen = useEffectEvent(() => list.current?.scrollTo(marked, "center"));
  useLayoutEffect(() => showChosen(), []);

  const mark = (index: number) => {
    if (index < 0) return;
    setMarked(index);
    list.current?.scrollTo(index);
  };
  const find = (text: string) => {
    setSearch(text);
    setMarked(nextOption(findOptions(entries, text), -1, 1));
    list.current?.scrollTo(0);
  };
  const pick = (entry: PickEntry<Value> | undefined) => {
    if (isOption(entry) && !entry.disabled) onPick(entry.value);
  };
  const readKey = (event: KeyboardEvent) => {
    const key = typedKey(event) ?? "";
    const move = MOVES[key];
    if (move) mark(nextOption(shown, move.from(marked, shown.length), move.step));
    else if (key === "Enter") pick(shown[marked]);
    else return;
    event.preventDefault();
  };

  const hasSearch = search !== "" || entries.length >= searchFrom;
  return (
    <div className="flex min-h-0 flex-col">
      <div className={hasSearch ? "flex shrink-0 items-center gap-2 border-b border-line px-3" : "sr-only"}>
        <Search size={14} aria-hidden className="shrink-0 text-faint" />
        <input
          role="combobox"
          aria-expanded
          aria-controls={id}
          aria-activedescendant={shown[marked] && `${id}-${marked}`}
          aria-label={searchLabel}
          placeholder={searchLabel}
          value={search}
          onChange={(event) => find(event.target.value)}
          onKeyDown={readKey}
          className="h-9 min-w-0 flex-1 bg-transparent outline-none placeholder:text-faint"
        />
      </div>
      <VirtualList
        id={id}
        role="listbox"
        aria-label={searchLabel}
        items={shown}
        keyOf={(entry, index) => (isOption(entry) ? `${entry.value} ${index}` : `heading ${index}`)}
        rowHeight={28}
        listRef={list}
        // what nobody needs to search shows whole
        className={cx("p-1", hasSearch ? "max-h-72" : "max-h-104")}
      >
        {(entry, index) =>
          isOption(entry) ? (
            // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/interactive-supports-focus -- the search field has the focus and the keys
            <div
              id={`${id}-${index}`}
              role="option"
              aria-selected={entry.isChosen ?? entry.value === value}
              aria-disabled={entry.disabled}
              aria-setsize={shown.length}
              aria-posinset={index + 1}
              data-disabled={entry.disabled || undefined}
              data-highlighted={index === marked || undefined}
              onClick={() => pick(entry)}
              onPointerMove={() => index !== marked && !entry.disabled && setMarked(index)}
              className={OPTION_ROW}
            >
              <span className={SIGN}>
                <Check
                  aria-hidden
                  className={cx(
                    "size-4 text-muted",
                    !(entry.isChosen ?? entry.value === value) && "invisible",
                  )}
                />
              </span>
              {entry.icon && <span className={SIGN}>{entry.icon}</span>}
              <span className="min-w-0 flex-1">
                <span className="block truncate" style={entry.style}>
                  {entry.label}
                </span>
                {entry.description && <span className="block text-sm text-muted">{entry.description}</span>}
              </span>
              {entry.suffix && <span className="text-xs text-faint">{entry.suffix}</span>}
            </div>
          ) : (
            <div className="flex h-6 items-center px-2 text-xs font-semibold text-muted">{entry.heading}</div>
          )
        }
      </VirtualList>
      {shown.length === 0 && <div className="px-2 pt-3 pb-5 text-center text-muted">{noResults}</div>}
    </div>
  );
}

/** The style of a sign beside the first line of an option that has two. */
const SIGN = "flex h-5 shrink-0 items-center self-start";

const PAGE = 8;

const MOVES: Record<string, { from: (marked: number, count: number) => number; step: 1 | -1 }> = {
  ArrowDown: { from: (marked) => marked, step: 1 },
  ArrowUp: { from: (marked) => marked, step: -1 },
  PageDown: { from: (marked, count) => Math.min(marked + PAGE, count) - 1, step: 1 },
  PageUp: { from: (marked) => Math.max(marked - PAGE, -1) + 1, step: -1 },
};

/** The best hits first; headings only name what stands in its own order. */
function findOptions<Value extends string>(
  entries: readonly PickEntry<Value>[],
  search: string,
): readonly PickEntry<Value>[] {
  const wanted = search.trim();
  if (!wanted) return entries;
  return entries
    .filter(isOption<Value>)
    .map((option) => ({ option, score: defaultFilter(`${option.label} ${option.keywords ?? ""}`, wanted) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .map(({ option }) => option);
}

/** The next option that can be chosen, from one on; round the list. */
function nextOption<Value extends string>(
  entries: readonly PickEntry<Value>[],
  from: number,
  step: 1 | -1,
): number {
  for (let passed = 1; passed <= entries.length; passed++) {
    const at = (from + step * passed + entries.length * 2) % entries.length;
    const entry = entries[at];
    if (isOption(entry) && !entry.disabled) return at;
  }
  return -1;
}

function indexOfValue<Value extends string>(
  entries: readonly PickEntry<Value>[],
  value: Value | null | undefined,
): number {
  return entries.findIndex((entry) => isOption(entry) && entry.value === value);
}

function isOption<Value extends string>(entry: PickEntry<Value> | undefined): entry is PickOption<Value> {
  return entry !== undefined && "value" in entry;
}

/*
 * Draws the search dialog and ties its parts together. The query, the type and the narrowing are
 * the state of `SearchPanel`; from them each render derives the picker, the command, the words to
 * look for and one list of rows out of local and found groups. Keys move a selection through that
 * list, and a pick either changes the search and leaves the dialog open, or closes it and does its
 * work a frame later. Notices about failed or partial searches stand above the rows, past queries
 * and tips below.
 */
import { Search } from "lucide-react";
import { type KeyboardEvent, useId, useLayoutEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { SearchResultType } from "#protocol/api/search.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { failureText } from "#src/services/failureText.ts";
import { automationCommands } from "#src/shell/automationCommands.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { Button } from "#src/ui/button.tsx";
import { Chip, ChipTabBar } from "#src/ui/chips.tsx";
import { typedKey } from "#src/ui/ime.ts";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { Spoken } from "#src/ui/spoken.tsx";
import { useEnterWhenFound } from "#src/ui/useEnterWhenFound.ts";
import { CommandBanner } from "./commandBanner.tsx";
import { isSearchCommand, parseSearchCommand, runSearchCommand } from "./commands.ts";
import { useFoundGroups } from "./foundGroups.tsx";
import { HIT_TYPE_NAMES, HIT_TYPES } from "./hitTypes.ts";
import { InPersonalAccount } from "./inPersonalAccount.tsx";
import { useLocalGroups } from "./localGroups.tsx";
import { entryNamed, type PaletteEntry } from "./paletteEntry.ts";
import { usePaletteStore } from "./paletteStore.ts";
import { PastQueries, QueryChips, useRecentGroup } from "./pastSearches.tsx";
import { detectSearchPicker } from "./picker.ts";
import { type Narrowing, usePickerGroup } from "./pickerGroup.tsx";
import { optionId, ResultList } from "./resultList.tsx";
import { useSearchMemory } from "./searchMemory.ts";
import { type Found, useFound } from "./useFound.ts";

/** What is in the dialog of `PaletteHost`. */
export default function Palette() {
  const { isOpen, openings, setOpen } = usePaletteStore();
  // A new number mounts a new panel, so query, type and narrowing start afresh with each opening.
  // Closing doesn't change the number, so the panel keeps its content while it fades.
  return <SearchPanel key={openings} isOpen={isOpen} close={() => setOpen(false)} />;
}

/**
 * The limit for a search over all types; once a single type is chosen, `MOST_OF_ONE` takes its
 * place.
 */
const MOST_OF_EACH = 6;
const MOST_OF_ONE = 100;

function SearchPanel({ isOpen, close }: { isOpen: boolean; close: () => void }) {
  const { t } = useTranslation("globalSearch");
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId()) ?? "";
  // Read only once, as the panel mounts. `setOpen(true)` empties `firstWords`, so words typed
  // early have to be stored after that call and before this line runs.
  const [query, setQuery] = useState(() => usePaletteStore.getState().firstWords);
  const [type, setType] = useState<SearchResultType | null>(null);
  const [narrowing, setNarrowing] = useState<Narrowing>({});
  const fieldRef = useRef<HTMLInputElement>(null);
  // A layout effect, so that the focus has moved before the browser paints and the next key
  // already lands in the right place.
  useLayoutEffect(() => {
    // what fades away takes no keys: the next ones are the window's
    if (isOpen) fieldRef.current?.focus();
    else fieldRef.current?.blur();
  }, [isOpen]);
  // whatever is pressed around the field, people go on typing
  const typeOn = () => fieldRef.current?.focus();
  const chooseType = (chosen: SearchResultType | null) => {
    setType(chosen);
    typeOn();
  };
  const searchFor = (chosen: string) => {
    setQuery(chosen);
    typeOn();
  };
  const selectedSpaceId = useSpaceStore((state) => state.selectedSpace?.id);
  const { prefixStart, pickerQuery } = detectSearchPicker(query);
  // A choice cuts the query where the sign begins: "hello in:pro" becomes "hello ". There are
  // choices only behind a sign, so `prefixStart` can't be -1 here. A type replaces the last one,
  // while a space or an agent is merged in and leaves the other as it was.
  const choices = usePickerGroup(query, ({ type: chosenType, ...chosen }) => {
    setQuery(query.slice(0, prefixStart));
    if (chosenType) setType(chosenType);
    else setNarrowing({ ...narrowing, ...chosen });
  });
  // what is typed to choose a place or a person isn't looked for
  const q = (choices ? query.slice(0, prefixStart) : query).trim();
  const isEverywhere = type === null && !narrowing.space && !narrowing.agent;
  // the rooms know the files of the workspace in which the person is
  const withFiles =
    (type === null || type === "resource") &&
    !narrowing.agent &&
    (!narrowing.space || narrowing.space.id === selectedSpaceId);
  // Without registered automations nothing is a command, and the same words are searched for like
  // any others.
  const command = automationCommands() && isSearchCommand(query) ? parseSearchCommand(query) : null;

  const recent = useRecentGroup(organizationId);
  const local = useLocalGroups(q);
  // The ids of the rows that the local groups already show, for `useFoundGroups` to know. While
  // the search is narrowed the set is empty, because `searched` leaves the local rows out then.
  const known = new Set(isEverywhere ? local.flatMap(({ entries }) => entries.map(({ id }) => id)) : []);
  const found = useFound(
    {
      q,
      organization_id: organizationId,
      types: type ?? undefined,
      space_id: narrowing.space?.id,
      agent_id: narrowing.agent?.id,
      limit: type ? MOST_OF_ONE : MOST_OF_EACH,
    },
    withFiles,
  );
  const foundGroups = useFoundGroups(found, {
    query: q,
    type,
    chooseType,
    known,
    // Replaces a space chosen before but keeps the agent.
    narrowTo(space) {
      setNarrowing({ ...narrowing, space });
      typeOn();
    },
  });
  const searched = [...(isEverywhere ? local : []), ...foundGroups];
  // Choices push everything else aside. With words to look for, local rows stand before found
  // ones; without any, what was opened last comes before the local rows, even in a narrowed
  // search.
  const groups = choices ? [choices] : q ? searched : [...recent, ...local];
  // Headings don't count: `selected` is an index into this flat list, across all groups.
  const entries = groups.flatMap((group) => group.entries);
  // Other words or another type make another search and bring the selection back to the first row.
  // Removing a chip doesn't, so the chosen row stays selected if it is still listed.
  const { selected, select, move } = useSelection(entries, `${query}/${type}`);

  const pick = (entry: PaletteEntry) => {
    // Has to come before the rest: a row that only changes the search is neither remembered nor a
    // reason to close.
    if (entry.staysOpen) return void entry.open();
    if (entry.hit) useSearchMemory.getState().remember(entry.hit, organizationId, q);
    // `closeAnd` is declared further down, which works because a pick never runs before the render
    // has passed that line.
    closeAnd(() => void entry.open());
  };
  const execute = () => {
    // An unknown command does nothing here, so the dialog stays open and its banner can be read.
    if (command && command.kind !== "unknown_command") closeAnd(() => runSearchCommand(command));
  };
  /** The dialog keeps the focus to itself until then. */
  const closeAnd = (work: () => void) => {
    close();
    requestAnimationFrame(work);
  };
  // For an Enter pressed before there are rows: the first one is picked when the answer to this
  // query has come. The check of `entries[0]` covers an answer without any rows.
  const pickFirst = useEnterWhenFound(query, found.isLoading, () => entries[0] && pick(entries[0]));
  const onKeyDown = (event: KeyboardEvent) => {
    const key = typedKey(event);
    // In an empty field Backspace takes back the type, the space and the agent at once. It then
    // falls through to `move`, which doesn't know the key, so the browser still gets it.
    if (key === "Backspace" && !query) {
      setType(null);
      setNarrowing({});
    }
    const entry = entries[selected];
    // A command goes before the rows, even an unknown one: Enter must not pick a row that happens
    // to stand below the banner.
    if (key === "Enter" && command) execute();
    else if (key === "Enter" && entry) pick(entry);
    else if (key === "Enter") pickFirst();
    else if (!key || !move(key)) return;
    // Reached only by keys that were used here. All others returned above and keep their effect in
    // the field, as ArrowLeft does for the caret.
    event.preventDefault();
  };

  const listId = useId();
  // A search that is still running or has failed isn't empty; the spinner and the notice speak for
  // those.
  const isEmpty = !command && q !== "" && entries.length === 0 && !found.isLoading && found.error === null;
  // commands and pages of the settings, which may stand there, are nothing that somebody has made
  const isFoundNowhere = !command && q !== "" && !found.isLoading && found.response?.results.length === 0;
  const noResults = t("empty.noResults", "未找到关于「{{query}}」的结果", { query: q });
  const suggestions = found.response?.suggestions ?? [];
  // what people write to each other belongs to no workspace and to no agent
  const isNarrowed = narrowing.space !== undefined || narrowing.agent !== undefined;
  // "im" goes away while the search is narrowed, except when it is the chosen type: the tab bar
  // would otherwise have a value without a tab.
  const types = HIT_TYPE_NAMES.filter((name) => name !== "im" || name === type || !isNarrowed);
  return (
    <>
      <div className="flex h-11 shrink-0 items-center gap-2 px-3">
        <Search size={16} aria-hidden className="shrink-0 text-muted" />
        {(["space", "agent"] as const).map((name) => {
          const chosen = narrowing[name];
          const drop = () => {
            setNarrowing({ ...narrowing, [name]: undefined });
            typeOn();
          };
          return chosen && <Chip key={name} label={chosen.name} onRemove={drop} />;
        })}
        <input
          ref={fieldRef}
          role="combobox"
          aria-expanded={entries.length > 0}
          aria-controls={listId}
          aria-activedescendant={entries.length > 0 ? optionId(selected) : undefined}
          aria-autocomplete="list"
          aria-label={t("title", "搜索")}
          autoComplete="off"
          spellCheck={false}
          placeholder={t("initial.title", "搜索消息、文档、表格、Agent...")}
          value={query}
          onChange={({ target: { value } }) => {
            // whoever writes the whole name and a blank has chosen
            const named = /\s$/.test(value) && choices && entryNamed(choices.entries, pickerQuery);
            // The typed value is dropped on purpose, since `open` cuts sign and name from the
            // query itself. `choices` and `pickerQuery` still belong to the text before this
            // change, so a name and its blank pasted in one go don't choose.
            if (named) named.open();
            else setQuery(value);
          }}
          onKeyDown={onKeyDown}
          className="h-full min-w-0 flex-1 bg-transparent outline-none placeholder:text-faint"
        />
        {found.isLoading && <Spinner late className="text-muted" />}
      </div>
      <ChipTabBar
        ariaLabel={t("types.label", "类型")}
        value={type ?? "all"}
        onValueChange={(value) => chooseType(value === "all" ? null : value)}
        items={[
          { value: "all", label: t("types.all", "全部") },
          ...types.map((name) => ({ value: name, label: t(HIT_TYPES[name].label) })),
        ]}
        className="shrink-0 border-b border-line px-3 pb-2.5"
      />
      {command && <CommandBanner command={command} onExecute={execute} />}
      <div className="min-h-0 flex-1 overflow-y-auto">
        <Troubles found={found} />
        <ResultList id={listId} groups={groups} selected={selected} onSelect={select} onPick={pick} />
        {!command && <Spoken words={isEmpty ? noResults : ""} />}
        {isEmpty && (
          <div className="px-4 py-3 text-muted">
            <p>{noResults}</p>
            {suggestions.length > 0 && (
              <>
                <p className="pt-2">{t("empty.didYouMean", "你是不是要搜：")}</p>
                <QueryChips queries={suggestions} onChoose={searchFor} />
              </>
            )}
          </div>
        )}
        {isFoundNowhere && organizationId && (
          <InPersonalAccount query={q} organizationId={organizationId} onLeave={close} />
        )}
        {(isEmpty || !query) && <PastQueries onChoose={searchFor} />}
      </div>
      {(isEmpty || !query) && <Tips />}
    </>
  );
}

/** How far the keys for whole pages go. */
const PAGE = 8;

/** Selects one row as long as there are any: the first one of each new search. */
function useSelection(entries: readonly PaletteEntry[], search: string) {
  // Keeps the row's id instead of its index, so the choice stays on the same row when an answer
  // puts others above it.
  const [chosen, setChosen] = useState({ search, id: "" });
  // A choice made for another search, or a row that has gone, gives -1, which the next line turns
  // into the first row.
  const place = entries.findIndex(({ id }) => chosen.search === search && id === chosen.id);
  const selected = Math.max(place, 0);
  const select = (id: string) => setChosen({ search, id });
  return {
    selected,
    select,
    /** Moves the choice by a key; false for one that leads nowhere. */
    move(key: string): boolean {
      const last = entries.length - 1;
      // Arrows wrap around, pages stop at the ends. With 20 rows, ArrowDown on 19 leads to 0,
      // PageDown on 15 to 19 and PageUp on 3 to 0.
      const next = {
        ArrowDown: selected === last ? 0 : selected + 1,
        ArrowUp: selected === 0 ? last : selected - 1,
        PageDown: Math.min(selected + PAGE, last),
        PageUp: Math.max(selected - PAGE, 0),
      }[key];
      if (next === undefined) return false;
      const entry = entries[next];
      // Without rows there is no entry at any of these indexes. Nothing is selected then, but the
      // key still counts as used and the caret doesn't jump.
      if (entry) select(entry.id);
      return true;
    },
  };
}

/**
 * Shows one notice at most, the gravest first: a failed search hides the other two, and types that
 * are unavailable hide those that may have more results.
 */
function Troubles({ found }: { found: Found }) {
  const { t, i18n } = useTranslation("globalSearch");
  const { response, error, retry } = found;
  if (error !== null)
    return (
      <StatusNotice
        tone="danger"
        title={t("error.failed", "搜索失败")}
        description={failureText(error, t("error.hint", "请稍后重试"))}
        actions={<Button onClick={retry}>{t("error.retry", "重试")}</Button>}
        className="mx-3 mt-3"
      />
    );
  // Joins the types' labels the way the current language does, in Chinese like "A、B和C".
  const namesOf = (types: readonly SearchResultType[]) =>
    new Intl.ListFormat(i18n.language).format(types.map((type) => t(HIT_TYPES[type].label)));
  if (response?.degraded)
    return (
      <StatusNotice
        tone="warning"
        description={t("degraded.partial_failure_with_indices", {
          indices: namesOf(response.partial_indices),
          defaultValue: "{{indices}}暂时不可用，已展示其他类型结果",
        })}
        className="mx-3 mt-3"
      />
    );
  // Also covers the time before the first answer, when there is no response at all.
  if (!response?.unfinished.length) return null;
  return (
    <StatusNotice
      tone="info"
      description={t("unfinished.hint", {
        indices: namesOf(response.unfinished),
        defaultValue: "{{indices}}可能还有更多结果，再输入一些词可以缩小范围",
      })}
      className="mx-3 mt-3"
    />
  );
}

/**
 * The line about commands appears only where automations are registered, the same condition under
 * which the panel reads them.
 */
function Tips() {
  const { t } = useTranslation("globalSearch");
  return (
    <div className="shrink-0 border-t border-line px-4 py-2 text-xs text-faint">
      <p>{t("initial.tip1", '@ Agent  ·  # 类型  ·  in:工作空间  ·  "精确短语"')}</p>
      {automationCommands() && (
        <p>{t("initial.tipCli", '命令模式:tracker new "名称" --schedule daily --at 09:00')}</p>
      )}
    </div>
  );
}

/*
 * Draws a search field with filters and a replacement, and the matches below as one flat, virtual
 * list. What somebody types goes into options; together with the replacement it becomes wanted,
 * which useSearch runs after a short pause and answers with found. rowsOf flattens the found
 * groups into rows for files, matches and a button for more. Replacing in a file or in all files
 * waits in pending for the dialog, while a single match goes ahead at once. Both end in
 * confirmReplace, which gets the same search to read the results again afterwards.
 */
import {
  CaseSensitive,
  ChevronDown,
  ChevronRight,
  ListFilter,
  Regex,
  ReplaceAll,
  WholeWord,
} from "lucide-react";
import { useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { norvane } from "#src/bridge/host.ts";
import { FileIcon } from "#src/files/fileIcon.tsx";
import type { TextRequest } from "#src/files/textEditor.ts";
import { latestOnly } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { typedKey } from "#src/ui/ime.ts";
import { Input } from "#src/ui/input.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { moveFocusByArrows } from "#src/ui/rovingFocus.ts";
import { VirtualList } from "#src/ui/virtualList.tsx";
import { Marked } from "../quickOpen/marked.tsx";
import type { ContextCache } from "./matchContext.ts";
import {
  countMatches,
  editsOf,
  hasInvalidPreview,
  isPathMatch,
  MOST_EDITS,
  replaceActionState,
  type SearchFileGroup,
  type SearchMatch,
} from "./matches.ts";
import { confirmReplace, type ReplaceRequest } from "./replaceMatches.ts";
import { findRequestOf, searchFiles, type SearchLimits, type SearchOptions } from "./searchFiles.ts";
import { SearchMatchRow } from "./searchMatchRow.tsx";
import { literally, MATCHES_IN_ALL, MATCHES_PER_FILE } from "./searchTypes.ts";

/**
 * Compared by identity: a new object counts as a new request even if its words are the same.
 */
export interface SearchRequest {
  words: string;
}

export interface KeywordSearchPanelProps {
  rootPath: string;
  /** The words to search for, mostly selected ones; then the keyboard is in the field. */
  request: SearchRequest | null;
  /**
   * For a match, how carries what to find in the file; for a file without matches in its text it
   * is empty.
   */
  onOpen: (path: string, how: Omit<TextRequest, "key">) => void;
}

/**
 * Each change of the options starts this wait anew, so steady typing leads to one search at its
 * end.
 */
const TYPING_MS = 200;

const log = createLogger("KeywordSearch");

/**
 * Has no replacement on purpose: a missing one tells useSearch that nobody is replacing.
 */
const NO_OPTIONS: SearchOptions = {
  query: "",
  isCaseSensitive: false,
  isWholeWord: false,
  isRegex: false,
  include: "",
  exclude: "",
};

interface Found {
  groups: readonly SearchFileGroup[];
  /**
   * Whether the search stopped at its limit. The count then gets a "+", and replacing is held
   * back.
   */
  isCut: boolean;
  error?: string;
}

const NOTHING: Found = { groups: [], isCut: false };

/** Finds words in all files of the folder, and replaces them. */
export function KeywordSearchPanel({ rootPath, request, onOpen }: KeywordSearchPanelProps) {
  const { t } = useTranslation("kivcode");
  const [options, setOptions] = useState(NO_OPTIONS);
  const [replacement, setReplacement] = useState("");
  const [isReplacing, setReplacing] = useState(false);
  const [isFiltering, setFiltering] = useState(false);
  const [isKeeping, setKeeping] = useState(false);
  const [isBusy, setBusy] = useState(false);
  // Holds the folded files, not the open ones, so that files new to the results start open.
  const [closed, setClosed] = useState<ReadonlySet<string>>(new Set());
  const [loadingFile, setLoadingFile] = useState<string>();
  const [pending, setPending] = useState<ReplaceRequest | null>(null);
  // The way back from the last replacement. confirmReplace sets it, and withdraws it while it
  // runs.
  const [undo, setUndo] = useState<() => void>();
  const field = useRef<HTMLInputElement>(null);
  const results = useRef<HTMLDivElement>(null);
  // The replacement is in here only while its field shows, so opening or closing that field makes
  // a new object and with it a new search under other limits. The memo keeps the object the same
  // through unrelated renders, which would otherwise restart the timer in useSearch.
  const wanted = useMemo(
    () => (isReplacing ? { ...options, replacement } : options),
    [options, replacement, isReplacing],
  );
  const { found, setFound, isLoading, search, contexts } = useSearch(rootPath, wanted);
  const { groups, isCut, error } = found;

  const change = (changes: Partial<SearchOptions>) => setOptions((before) => ({ ...before, ...changes }));
  const [followed, setFollowed] = useState(request);
  // Done while rendering, so that the old words aren't drawn first. followed has to be set here,
  // or the condition would stay true and the rendering would repeat without end.
  if (request !== followed) {
    setFollowed(request);
    // With regular expressions on, signs in the selected words would get a meaning of their own,
    // so the words go through literally first.
    if (request?.words) change({ query: options.isRegex ? literally(request.words) : request.words });
  }
  // An effect, as the field holds the new words only after rendering; select then covers all of
  // them.
  useEffect(() => {
    if (request) field.current?.select();
  }, [request]);

  const showReplace = () => {
    setReplacing(!isReplacing);
    // isReplacing still has its value from before the press: true means that the field is just
    // being closed.
    if (isReplacing) return;
    // the first state of a large folder takes its time: it is there when somebody replaces
    setKeeping(true);
    // keepState catches its own failures, so the spinner goes away after those, too. Replacing
    // doesn't wait for it.
    void keepState(rootPath).then(() => setKeeping(false));
  };
  const loadMore = async ({ file }: SearchFileGroup) => {
    setLoadingFile(file);
    // Searches this file alone, with no limit per file but up to 5,000 matches in all.
    const more = await searchFiles(rootPath, wanted, { total: MOST_EDITS, files: [file] });
    setLoadingFile(undefined);
    // A failed search has no groups, and one that found nothing has an empty list; either way the
    // known rows stay.
    const group = "groups" in more ? more.groups[0] : undefined;
    if (!group) return;
    // Works on the results as they are when the answer comes. The matches of the file are
    // exchanged, not appended, since the same query finds the earlier ones again. The known path
    // matches are carried over, as FileRow marks the name with them.
    setFound((before) => ({
      ...before,
      groups: before.groups.map((known) =>
        known.file === file
          ? { ...group, matches: [...known.matches.filter(isPathMatch), ...group.matches] }
          : known,
      ),
    }));
  };
  // Single matches come here directly, larger requests through the dialog. confirmReplace tells of
  // failures itself and doesn't pass them on, so isBusy is taken back after those as well.
  const replace = async (request: ReplaceRequest) => {
    setPending(null);
    setBusy(true);
    // React runs a function given to a setter as an updater. Without the second wrapping, next
    // would be called on the spot and undo the replacement at once.
    const onUndoable = (next: (() => void) | undefined) => setUndo(() => next);
    await confirmReplace({ rootPath, options: wanted, request, onChanged: search, onUndoable });
    setBusy(false);
  };

  // Path matches add nothing, and a match with several ranges adds each of them: two ranges in one
  // line make 2.
  const matchCount = groups.reduce((sum, group) => sum + countMatches(group), 0);
  // Asked with one match, one file or all groups. isCut belongs to the whole search, so a list
  // that was cut holds back even the button of a single match. Gives the translated reason, or
  // undefined when the button can work.
  const obstacleOf = (concerned: readonly Pick<SearchFileGroup, "file" | "matches">[]) => {
    const obstacle = replaceActionState({
      count: concerned.reduce((sum, group) => sum + editsOf(group).length, 0),
      isTruncated: isCut,
      hasInvalidPreview: concerned.some(hasInvalidPreview),
      isBusy,
    });
    return obstacle && t(`keywordSearch.replaceDisabled.${obstacle}`);
  };
  const toggles = [
    ["isCaseSensitive", t("find.caseSensitive", "区分大小写"), CaseSensitive],
    ["isWholeWord", t("find.wholeWord", "全字匹配"), WholeWord],
    ["isRegex", t("find.regexp", "正则表达式"), Regex],
  ] as const;
  // The error is asked for first: it comes with no groups and would otherwise read as nothing
  // found. If the search was cut after 12 matches, the text says "12+".
  const summary =
    error !== undefined
      ? t("keywordSearch.invalid", "搜索条件有误")
      : !options.query || isLoading
        ? ""
        : groups.length === 0
          ? t("keywordSearch.nothing", "没有找到")
          : t("keywordSearch.found", {
              matches: `${matchCount}${isCut ? "+" : ""}`,
              files: groups.length,
              defaultValue: "{{files}} 个文件，{{matches}} 处匹配",
            });
  // Typing changes the options but not the groups, so the rows are built again only when results
  // arrive or a file is folded.
  const rows = useMemo(() => rowsOf(groups, closed), [groups, closed]);
  const obstacleOfAll = isReplacing ? obstacleOf(groups) : undefined;

  const draw = (row: ResultRow) => {
    const { group } = row;
    if (row.type === "file")
      return (
        <FileRow
          group={group}
          isOpen={!closed.has(group.file)}
          onPress={() => {
            // A file found by its path alone has nothing to unfold, so a press opens it instead.
            if (countMatches(group) === 0) return onOpen(group.file, {});
            setClosed((before) => {
              const next = new Set(before);
              // delete says whether the file was folded: if so, the copy without it is the new
              // state, else add folds it and returns the set. It must be a copy, as React sees no
              // change in the same set.
              return next.delete(group.file) ? next : next.add(group.file);
            });
          }}
          replace={
            isReplacing && countMatches(group) > 0
              ? { obstacle: obstacleOf([group]), run: () => setPending({ scope: "file", file: group.file }) }
              : undefined
          }
        />
      );
    if (row.type === "more")
      return (
        <Button
          variant="ghost"
          size="small"
          loading={loadingFile === group.file}
          disabled={isLoading}
          onClick={() => void loadMore(group)}
          className="ml-7"
        >
          {loadingFile === group.file
            ? t("keywordSearch.loadingMore", "正在加载…")
            : t("keywordSearch.loadMore", "显示更多")}
        </Button>
      );
    // Rows for files and for more have returned above, so this one has a match.
    const { match } = row;
    return (
      <SearchMatchRow
        file={group.file}
        match={match}
        contexts={contexts}
        onOpen={() => onOpen(group.file, { find: findRequestOf(wanted, match) })}
        replace={
          isReplacing
            ? {
                obstacle: obstacleOf([{ file: group.file, matches: [match] }]),
                // Skips the dialog. confirmReplace still replaces the match only if it finds it
                // again at the same line and column with the same text.
                run: () => void replace({ scope: "one", file: group.file, match }),
              }
            : undefined
        }
      />
    );
  };
  return (
    <search aria-label={t("keywordSearch.label", "在文件中搜索")} className="flex min-h-0 flex-1 flex-col">
      <div className="flex shrink-0 items-start gap-1 px-2">
        <IconButton
          label={t("find.showReplace", "替换")}
          pressed={isReplacing}
          onClick={showReplace}
          className="w-6 min-w-6 px-0"
        >
          {isReplacing ? <ChevronDown size={14} /> : <ChevronRight size={14} />}
        </IconButton>
        <div className="flex min-w-0 flex-1 flex-col gap-1">
          <Input
            ref={field}
            value={options.query}
            invalid={error !== undefined}
            aria-label={t("find.placeholder", "查找")}
            placeholder={t("find.placeholder", "查找")}
            onChange={({ target }) => change({ query: target.value })}
            onEnter={() => void search()}
            onKeyDown={(event) => {
              if (typedKey(event) !== "ArrowDown") return;
              // Keeps the field from acting on the key as well, now that it moves the focus.
              event.preventDefault();
              // Takes the first marked element in the list. Without results there is none, and the
              // focus stays in the field.
              results.current?.querySelector<HTMLElement>("[data-result]")?.focus();
            }}
            trailing={toggles.map(([option, label, Icon]) => (
              <IconButton
                key={option}
                size="small"
                label={label}
                pressed={options[option]}
                onClick={() => change({ [option]: !options[option] })}
                className="size-5 min-w-5 px-0"
              >
                <Icon size={14} />
              </IconButton>
            ))}
            boxClassName="pr-1"
          />
          {isReplacing && (
            <Input
              value={replacement}
              aria-label={t("find.replaceWith", "替换为")}
              placeholder={t("find.replaceWith", "替换为")}
              trailing={
                isKeeping && <Spinner size={14} aria-label={t("keywordSearch.keeping", "正在准备撤销…")} />
              }
              onChange={({ target }) => setReplacement(target.value)}
            />
          )}
          {isFiltering && (
            <>
              <Input
                value={options.include}
                aria-label={t("keywordSearch.include", "只搜索：src, *.ts")}
                placeholder={t("keywordSearch.include", "只搜索：src, *.ts")}
                onChange={({ target }) => change({ include: target.value })}
              />
              <Input
                value={options.exclude}
                aria-label={t("keywordSearch.exclude", "不搜索：dist, *.min.js")}
                placeholder={t("keywordSearch.exclude", "不搜索：dist, *.min.js")}
                onChange={({ target }) => change({ exclude: target.value })}
              />
            </>
          )}
        </div>
      </div>
      <div className="flex h-8 shrink-0 items-center gap-1 pr-2 pl-3 text-sm text-muted">
        <p role="status" className="line-clamp-2 min-w-0 flex-1 leading-4" title={error ?? summary}>
          {summary}
        </p>
        {isLoading && <Spinner late size={14} />}
        <IconButton
          size="small"
          label={t("keywordSearch.filter", "选择文件")}
          pressed={isFiltering}
          onClick={() => {
            setFiltering(!isFiltering);
            // Closing the filters empties them; otherwise they would go on narrowing the search
            // while nobody sees them.
            if (isFiltering) change({ include: "", exclude: "" });
          }}
        >
          <ListFilter size={14} />
        </IconButton>
        {isReplacing && undo && !isBusy && (
          <Button variant="ghost" size="small" onClick={undo}>
            {t("keywordSearch.undoReplace", "撤销替换")}
          </Button>
        )}
        {isReplacing && (
          <Button
            variant="ghost"
            size="small"
            loading={isBusy}
            disabled={obstacleOfAll !== undefined}
            title={obstacleOfAll}
            onClick={() => setPending({ scope: "all", files: groups.map(({ file }) => file) })}
          >
            {t("find.replaceAll", "全部替换")}
          </Button>
        )}
      </div>
      <VirtualList
        items={rows}
        keyOf={keyOfRow}
        rowHeight={24}
        scrollerRef={results}
        onKeyDown={(event) => moveFocusByArrows(event, "[data-result]")}
        className="flex-1 px-2 pb-6"
      >
        {draw}
      </VirtualList>
      {pending && (
        <ConfirmReplace
          request={pending}
          groups={groups}
          onClose={() => setPending(null)}
          onConfirm={() => void replace(pending)}
        />
      )}
    </search>
  );
}

/** What the words mean now, a moment after somebody has written them. */
function useSearch(rootPath: string, options: SearchOptions) {
  const [found, setFound] = useState<Found>(NOTHING);
  const [isLoading, setLoading] = useState(false);
  // Given uncalled, so that React makes it for the first render and keeps it. All searches must
  // share it to know which of them is the latest.
  const [latest] = useState(latestOnly);
  const [contexts] = useState((): ContextCache => new Map());
  // The timer, the Enter key and a finished replacement all call this, so runs may overlap; only
  // the latest may write its results.
  const search = async () => {
    // Comes before the check for an empty query, so that emptying the field also outdates a search
    // still under way.
    const isLatest = latest.start();
    // Lines read earlier may have changed since. The map is emptied rather than exchanged, as the
    // match rows are given this very object.
    contexts.clear();
    if (!options.query.trim()) {
      setLoading(false);
      return setFound(NOTHING);
    }
    setLoading(true);
    // An empty replacement counts as replacing, too: it deletes the matches.
    const isReplacing = options.replacement !== undefined;
    // whoever replaces has seen all that will change
    const limits: SearchLimits = isReplacing
      ? { total: MOST_EDITS }
      : { total: MATCHES_IN_ALL, perFile: MATCHES_PER_FILE };
    const result = await searchFiles(rootPath, options, limits);
    // An outdated run leaves isLoading alone as well, which by now belongs to the newer one.
    if (!isLatest()) return;
    setLoading(false);
    if ("groups" in result) return setFound(result);
    log.warn("the search has failed:", result.code);
    // An aborted search says nothing about the query, so the earlier results stay. Other failures
    // clear them and show their error.
    if (result.code !== "ABORTED") setFound({ ...NOTHING, error: result.error });
  };
  // search is a new function in each render. As an effect event the timer reaches the newest one
  // without the effect depending on it.
  const searchNow = useEffectEvent(search);
  useEffect(() => {
    const timer = setTimeout(() => void searchNow(), TYPING_MS);
    // Runs before the next change takes effect and on unmount. Changes at 0, 100 and 250 ms thus
    // lead to one search, at 450 ms.
    return () => clearTimeout(timer);
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- each of them asks for another search
  }, [rootPath, options]);
  return { found, setFound, isLoading, search, contexts };
}

/**
 * Has the host write the folder's state ahead of the first replacement. A bridge that can't do it
 * counts as done, and a failure is only logged, since executeReplace makes its own commit before
 * anything is written.
 */
async function keepState(rootPath: string): Promise<void> {
  try {
    await norvane()?.checkpoint?.writeTree?.(rootPath);
  } catch (error) {
    log.warn("the first replacement takes longer:", error);
  }
}

/**
 * Each row carries its group, so draw can act on the file without looking it up.
 */
type ResultRow =
  | { type: "file"; group: SearchFileGroup }
  | { type: "more"; group: SearchFileGroup }
  | { type: "match"; group: SearchFileGroup; match: SearchMatch; index: number };

function rowsOf(groups: readonly SearchFileGroup[], closed: ReadonlySet<string>): ResultRow[] {
  return groups.flatMap((group): ResultRow[] => {
    // Folding hides the button for more along with the matches.
    if (closed.has(group.file)) return [{ type: "file", group }];
    // Path matches get no row of their own, as the file's row stands for them.
    const matches = group.matches.filter((match) => !isPathMatch(match));
    return [
      { type: "file", group },
      ...matches.map((match, index) => ({ type: "match" as const, group, match, index })),
      ...(group.mayHaveMore ? [{ type: "more" as const, group }] : []),
    ];
  });
}

/**
 * The index tells apart matches that share a line and column. A path can't contain the zero
 * character, so the joined parts can't run into each other.
 */
const keyOfRow = (row: ResultRow) =>
  [
    row.type,
    row.group.file,
    ...(row.type === "match" ? [row.match.line, row.match.column, row.index] : []),
  ].join("\0");

interface FileRowProps {
  group: SearchFileGroup;
  isOpen: boolean;
  onPress: () => void;
  /**
   * Undefined leaves the button out; an obstacle keeps it, disabled, with the reason as its label.
   */
  replace: { run: () => void; obstacle: string | undefined } | undefined;
}

function FileRow({ group, isOpen, onPress, replace }: FileRowProps) {
  const { t } = useTranslation("kivcode");
  const { file, relativePath, matches } = group;
  // 0 for a file found by its path alone; the chevron, the number and aria-expanded are left out
  // then.
  const count = countMatches(group);
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    <div className="group/row flex h-6 items-center rounded-control hover:bg-hover">
      <button
        type="button"
        data-result=""
        title={file}
        aria-expanded={count > 0 ? isOpen : undefined}
        onClick={onPress}
        className="flex h-6 min-w-0 flex-1 items-center gap-1 rounded-control pl-1 text-left focus-visible:-outline-offset-2"
      >
        <span className="flex size-4 shrink-0 items-center text-muted">
          {count > 0 && <Chevron size={14} aria-hidden />}
        </span>
        <span className="mr-0.5 flex shrink-0 text-muted">
          <FileIcon name={file} />
        </span>
        <span className="max-w-full shrink-0 truncate">
          <Marked text={fileNameOf(file)} ranges={matches.find(isPathMatch)?.ranges ?? []} />
        </span>
        <span className="min-w-0 truncate text-sm text-muted">
          {relativePath.split("/").slice(0, -1).join("/")}
        </span>
      </button>
      {matches.some(({ isBinary }) => isBinary) && <Badge>{t("keywordSearch.binary", "二进制")}</Badge>}
      {replace && (
        <IconButton
          size="small"
          label={replace.obstacle ?? t("keywordSearch.replaceFile", "替换此文件中的全部匹配")}
          disabled={replace.obstacle !== undefined}
          onClick={replace.run}
          className="hidden group-focus-within/row:inline-flex group-hover/row:inline-flex"
        >
          <ReplaceAll size={14} />
        </IconButton>
      )}
      {count > 0 && <span className="shrink-0 px-2 text-xs text-faint tabular-nums">{count}</span>}
    </div>
  );
}

interface ConfirmReplaceProps {
  request: ReplaceRequest;
  groups: readonly SearchFileGroup[];
  onClose: () => void;
  onConfirm: () => void;
}

function ConfirmReplace({ request, groups, onClose, onConfirm }: ConfirmReplaceProps) {
  const { t } = useTranslation("kivcode");
  // Counted from the results on the screen. confirmReplace searches again after the consent, so
  // what is replaced in the end may differ.
  const concerned = request.scope === "all" ? groups : groups.filter(({ file }) => file === request.file);
  // Leaves out matches that can't be replaced. Three edits in two files are told as 3 matches and
  // 2 files, as the Set holds each file once.
  const edits = concerned.flatMap(editsOf);
  return (
    <ConfirmDialog
      open
      onOpenChange={(open) => open || onClose()}
      title={t("keywordSearch.confirmTitle", "替换这些匹配？")}
      description={t("keywordSearch.confirmHint", {
        matches: edits.length,
        files: new Set(edits.map(({ file }) => file)).size,
        defaultValue: "将替换 {{files}} 个文件中的 {{matches}} 处匹配，之后可以撤销。",
      })}
      confirmText={t("find.replaceAll", "全部替换")}
      onConfirm={onConfirm}
    />
  );
}

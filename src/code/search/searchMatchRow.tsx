/*
 * Shows one search match as a row: its line number, the shortened line and, where replacing is
 * possible, a button for it. Opening the hover card loads the lines around the match, and the card
 * shows them with the match at full length. Row and card draw the match through the same
 * component, which marks the ranges or sets the old text beside the new. Shortening moves text and
 * ranges together, since the marks are offsets into that text.
 */
import { ArrowRight, Replace } from "lucide-react";
import { Fragment, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { HoverCard } from "#src/ui/hoverCard.tsx";
import { Marked } from "../quickOpen/marked.tsx";
import { type ContextCache, type ContextLine, loadMatchContext } from "./matchContext.ts";
import { previewOf, type SearchMatch } from "./matches.ts";

export interface SearchMatchRowProps {
  file: string;
  match: SearchMatch;
  contexts: ContextCache;
  onOpen: () => void;
  /** Replaces the match; missing while nobody replaces. */
  replace: { run: () => void; obstacle: string | undefined } | undefined;
}

/** A line with its matches, and how it would read after the replacement. */
export function SearchMatchRow({ file, match, contexts, onOpen, replace }: SearchMatchRowProps) {
  const { t } = useTranslation("kivcode");
  // "loading" holds until the first answer; undefined afterwards means that there are no lines to
  // show.
  const [context, setContext] = useState<readonly ContextLine[] | "loading" | undefined>("loading");
  const request = useRef(0);
  const load = async () => {
    // Each opening of the card takes a new number, and an answer is kept only if no later opening
    // has begun. Without this a slow early load could overwrite a newer one.
    const turn = ++request.current;
    // A binary match is never loaded, so its card says that the context is unavailable.
    const lines = match.isBinary ? undefined : await loadMatchContext(file, match.line, contexts);
    if (request.current === turn) setContext(lines);
  };
  // An obstacle takes the place of the usual label and also disables the button, so the button
  // itself says why it can't be used.
  const label = replace?.obstacle ?? t("keywordSearch.replaceThis", "替换此处");
  return (
    <div className="group/row relative flex h-6 items-center rounded-control hover:bg-hover">
      <HoverCard
        side="right"
        className="w-140 max-w-[60vw] p-2"
        onOpen={() => void load()}
        content={<MatchContext context={context} match={match} />}
      >
        <button
          type="button"
          data-result=""
          onClick={onOpen}
          className="flex h-6 min-w-0 flex-1 items-center gap-2 rounded-control pr-2 pl-2 text-left font-mono text-sm focus-visible:-outline-offset-2"
        >
          <span className="min-w-6 shrink-0 text-right text-faint tabular-nums">{match.line}</span>
          <span className="min-w-0 truncate whitespace-pre">
            <MatchText match={match} isShort />
          </span>
        </button>
      </HoverCard>
      {replace && (
        <IconButton
          size="small"
          label={label}
          disabled={replace.obstacle !== undefined}
          onClick={replace.run}
          className="mr-1 hidden group-focus-within/row:inline-flex group-hover/row:inline-flex"
        >
          <Replace size={14} />
        </IconButton>
      )}
    </div>
  );
}

interface MatchTextProps {
  match: SearchMatch;
  /** Whether the row is narrow: then the match comes soon. */
  isShort?: boolean;
}

function MatchText({ match, isShort = false }: MatchTextProps) {
  const { t } = useTranslation("kivcode");
  const shown = isShort ? withoutStart(match) : match;
  // Comes before the preview: with an error the line keeps its marks, and the label follows in
  // brackets.
  if (shown.replacementError !== undefined) {
    const label = t("keywordSearch.replaceInvalidPreview", "无法预览替换结果");
    return (
      <span title={label} className="text-danger">
        <Marked text={shown.text} ranges={shown.ranges} /> ({label})
      </span>
    );
  }
  const preview = previewOf(shown);
  if (!preview) return <Marked text={shown.text} ranges={shown.ranges} />;
  return (
    <>
      {preview.before}
      <del className="text-muted">{preview.matched}</del>
      <ArrowRight size={12} aria-label="→" className="mx-1 inline text-faint" />
      <ins className="rounded-[2px] bg-added no-underline">{preview.replacement}</ins>
      {preview.after}
    </>
  );
}

const MOST_BEFORE = 12;
/** What the match becomes needs room, too. */
const MOST_BEFORE_REPLACED = 5;

/** A line without its indentation, and with not much more than the word before the match. */
export function withoutStart(match: SearchMatch): SearchMatch {
  // Example: in "  const value = compute(foo)" the match foo starts at 24 and the indentation is
  // 2, so 22 > 12 and the line is cut. The search for a word start begins at 12, inside "value",
  // and ends at 13. The result is "… = compute(foo)" with the match at 24 - 12 = 12.
  const { text, ranges, replacement } = match;
  const most = replacement === undefined ? MOST_BEFORE : MOST_BEFORE_REPLACED;
  const indent = text.length - text.trimStart().length;
  const first = ranges[0]?.start ?? 0;
  const isLong = first - indent > most;
  // A match that begins within the indentation stays whole, because the cut never goes past its
  // start. Without any range, first is 0 and nothing is cut.
  const cut = isLong ? wordStart(text, first - most, first) : Math.min(indent, first);
  // The "…" takes one place itself, so the ranges move by one less than was cut.
  const offset = cut - (isLong ? 1 : 0);
  return {
    ...match,
    text: (isLong ? "…" : "") + text.slice(cut),
    ranges: ranges.map(({ start, end }) => ({ start: start - offset, end: end - offset })),
  };
}

/** Where a word begins from a place on: never within one. */
function wordStart(text: string, from: number, end: number): number {
  const isWithin = /\w/.test(text[from - 1] ?? "") && /\w/.test(text[from] ?? "");
  const rest = isWithin ? text.slice(from, end).search(/\W/) : 0;
  // If the word runs right up to the match, nothing of it is kept and the text starts at the
  // match.
  return rest < 0 ? end : from + rest;
}

interface MatchContextProps {
  context: readonly ContextLine[] | "loading" | undefined;
  match: SearchMatch;
}

function MatchContext({ context, match }: MatchContextProps) {
  const { t } = useTranslation("kivcode");
  if (context === "loading")
    return <p className="text-muted">{t("keywordSearch.contextLoading", "正在加载上下文…")}</p>;
  if (!context)
    return <p className="text-muted">{t("keywordSearch.contextUnavailable", "无法读取上下文")}</p>;
  // The marks are drawn only where the loaded line still equals the text of the match; in a line
  // that has changed since, the ranges would point at the wrong characters.
  return (
    <div className="grid grid-cols-[auto_minmax(0,1fr)] font-mono text-sm leading-4.5">
      {context.map(({ lineNumber, text, isMatch }) => (
        <Fragment key={lineNumber}>
          <span className="pr-3 text-right text-faint tabular-nums">{lineNumber}</span>
          <span className={cx("truncate whitespace-pre", isMatch && "rounded-[2px] bg-hover")}>
            {isMatch && text === match.text ? <MatchText match={match} /> : text || " "}
          </span>
        </Fragment>
      ))}
    </div>
  );
}

/*
 * Searches the text of one terminal through its xterm search addon and shows which match is
 * current. Typing, Enter, the case switch and the step buttons all go through `search`, which only
 * starts the search. The counts come back separately, through the addon's onDidChangeResults
 * event, into `result`. Leaving the bar or changing the session removes the highlights.
 */
import type { ISearchOptions } from "@xterm/addon-search";
import { CaseSensitive } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { FindSteps } from "#src/ui/findSteps.tsx";
import { typedKey } from "#src/ui/ime.ts";
import { Input } from "#src/ui/input.tsx";
import { getTerminalSearchAddon } from "../screen/terminalCache.ts";

/** The screen takes whole colours only. */
const DECORATIONS: NonNullable<ISearchOptions["decorations"]> = {
  matchBackground: "#a08a5c",
  matchOverviewRuler: "#a08a5c",
  activeMatchBackground: "#ffd33d",
  activeMatchBorder: "#ffd33d",
  activeMatchColorOverviewRuler: "#ffd33d",
};

/**
 * The shape of the addon's result event; resultIndex starts at 0 and is negative when no current
 * match is numbered.
 */
interface Result {
  resultIndex: number;
  resultCount: number;
}

export function TerminalSearchBar({ sessionId, onClose }: { sessionId: string; onClose: () => void }) {
  const { t } = useTranslation("terminal");
  const [term, setTerm] = useState("");
  const [isCaseSensitive, setCaseSensitive] = useState(false);
  const [result, setResult] = useState<Result | null>(null);

  // The cleanup uses the addon it subscribed to, so after a change of session the old terminal
  // loses its highlights, not the new one.
  useEffect(() => {
    const addon = getTerminalSearchAddon(sessionId);
    const listening = addon?.onDidChangeResults(setResult);
    return () => {
      listening?.dispose();
      addon?.clearDecorations();
    };
  }, [sessionId]);

  // Callers that have just set state pass the new value along, since `term` and `isCaseSensitive`
  // keep this render's values until the next one.
  const search = (direction: "next" | "previous", words = term, caseSensitive = isCaseSensitive) => {
    const addon = getTerminalSearchAddon(sessionId);
    // An empty term clears the highlights and resets the result here, so that no old count is left
    // behind.
    if (!words) {
      addon?.clearDecorations();
      return setResult(null);
    }
    // Typing "err" after "er" makes `words` differ from `term`, so the search is incremental and
    // the current match may grow in place. Enter searches with equal words and therefore moves on
    // to another match.
    const options = { caseSensitive, decorations: DECORATIONS, incremental: words !== term };
    if (direction === "next") addon?.findNext(words, options);
    else addon?.findPrevious(words, options);
  };
  const isNowhere = result?.resultCount === 0;
  return (
    <div
      role="search"
      onPointerDown={(event) => event.stopPropagation()}
      className="absolute top-9 right-3 z-(--layer-panel) flex w-80 max-w-[calc(100%-24px)] items-center gap-0.5 rounded-card bg-raised p-1 shadow-floating"
    >
      <Input
        size="small"
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person has just asked for it
        autoFocus
        value={term}
        placeholder={t("search.placeholder", "搜索终端内容…")}
        aria-label={t("search.placeholder", "搜索终端内容…")}
        onChange={({ target }) => {
          setTerm(target.value);
          search("next", target.value);
        }}
        onKeyDown={(event) => {
          if (typedKey(event) !== "Enter") return;
          event.preventDefault();
          search(event.shiftKey ? "previous" : "next");
        }}
        onEscape={(event) => {
          // Escape ends here: handlers further out don't see it, and only the search closes.
          event.preventDefault();
          event.stopPropagation();
          onClose();
        }}
        trailing={
          <span role="status" className="text-xs whitespace-nowrap text-faint tabular-nums">
            {term &&
              result &&
              labelOf(result, t("search.noMatch", "无匹配"), t("search.matchFound", "已找到"))}
          </span>
        }
      />
      <IconButton
        size="small"
        label={t("search.caseSensitive", "区分大小写")}
        pressed={isCaseSensitive}
        onClick={() => {
          setCaseSensitive(!isCaseSensitive);
          search("next", term, !isCaseSensitive);
        }}
      >
        <CaseSensitive size={16} />
      </IconButton>
      <FindSteps
        labels={{
          previous: t("search.previous", "上一个"),
          next: t("search.next", "下一个"),
          close: t("search.close", "关闭搜索"),
        }}
        isEmpty={isNowhere}
        onStep={(by) => search(by < 0 ? "previous" : "next")}
        onClose={onClose}
      />
    </div>
  );
}

/**
 * Index 2 of 7 reads "3/7"; a negative index with matches gives the plain `some` text.
 */
function labelOf({ resultIndex, resultCount }: Result, none: string, some: string): string {
  if (resultCount === 0) return none;
  // with very many the screen counts none of them
  return resultIndex >= 0 ? `${resultIndex + 1}/${resultCount}` : some;
}

import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { HighlightedText } from "#src/ui/highlightedText.tsx";
import { useKeptOpen } from "../kept.ts";
import { MoreLines } from "./moreLines.tsx";
import { WebLink } from "./webLink.tsx";

interface ResultListItem {
  title: string;
  icon?: ReactNode;
  /** Small words behind the title: where it is, how old. */
  details?: string;
  /** `<em>` marks in it what was found. */
  snippet?: string;
  /** A web page or resource that a press opens. */
  address?: string;
  onPress?: () => void;
}

export interface ResultListViewProps {
  /** The name under which the window remembers whether all items show. */
  id: string;
  hits: readonly ResultListItem[];
  /** The number of results, with those that didn't come along. */
  total?: number | undefined;
  tabScopeKey: string | null;
}

const FIRST_SHOWN = 10;

/** What a search has found, each with a way there. */
export function ResultListView({ id, hits, total = hits.length, tabScopeKey }: ResultListViewProps) {
  const { t } = useTranslation("chat");
  const [isWhole, setWhole] = useKeptOpen(`hits:${id}`);
  if (hits.length === 0)
    return <p className="ml-6 text-muted">{t("card.no_search_results", "未找到结果")}</p>;
  return (
    <div className="overflow-hidden rounded-card border border-line bg-sunken">
      <ul className="max-h-80 overflow-y-auto py-1">
        {hits.slice(0, isWhole ? undefined : FIRST_SHOWN).map((hit, place) => (
          <HitRow key={place} hit={hit} tabScopeKey={tabScopeKey} />
        ))}
      </ul>
      {hits.length > FIRST_SHOWN && (
        <MoreLines total={hits.length} isWhole={isWhole} onToggle={() => setWhole(!isWhole)} />
      )}
      {total > hits.length && (
        <p className="border-t border-line px-3 py-1 text-sm text-faint tabular-nums">
          {t("richContent.searchResults.showingOf", { shown: hits.length, total })}
        </p>
      )}
    </div>
  );
}

function HitRow({ hit, tabScopeKey }: { hit: ResultListItem; tabScopeKey: string | null }) {
  const { title, icon, details, snippet, address, onPress } = hit;
  return (
    <li className="relative flex gap-2 px-3 py-1 hover:bg-hover">
      {icon && (
        <span aria-hidden className="flex h-5 shrink-0 items-center text-muted [&_svg]:size-4">
          {icon}
        </span>
      )}
      <div className="min-w-0 flex-1">
        <div className="flex gap-2">
          <span className="min-w-0 truncate" title={title}>
            {onPress ? (
              <button
                type="button"
                onClick={onPress}
                className="max-w-full truncate align-top -outline-offset-2 after:absolute after:inset-0"
              >
                {title}
              </button>
            ) : address ? (
              <WebLink address={address} tabScopeKey={tabScopeKey}>
                {title}
              </WebLink>
            ) : (
              title
            )}
          </span>
          {details && (
            <span className="ml-auto max-w-1/2 shrink-0 truncate text-sm text-faint">{details}</span>
          )}
        </div>
        {snippet && (
          <p className="line-clamp-2 text-sm [overflow-wrap:anywhere] text-muted">
            <HighlightedText html={snippet} />
          </p>
        )}
      </div>
    </li>
  );
}

/*
 * Brings back what the person opened and searched for before, both kept in `useSearchMemory`.
 * Opened things become an ordinary group of rows, with their titles brought up to date from the
 * stores of this window. Past queries are buttons outside that list, so the arrow keys don't reach
 * them; `QueryChips` draws them and also serves the suggestions of a search without results.
 */
import { useTranslation } from "react-i18next";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { recentEntry } from "./foundGroups.tsx";
import type { PaletteGroup } from "./paletteEntry.ts";
import { TextButton } from "./resultList.tsx";
import { type RecentlyOpened, useSearchMemory } from "./searchMemory.ts";

const MOST_OPENED = 5;
const MOST_QUERIES = 8;

/** What the person found last, to go back to. */
export function useRecentGroup(organizationId: string): PaletteGroup[] {
  const { t } = useTranslation("globalSearch");
  const { opened, clearOpened } = useSearchMemory();
  // Filtered before it is cut, so the five rows are the latest five of this organization and not
  // what is left of five from all.
  const here = opened.filter((entry) => entry.organizationId === organizationId);
  // No group at all, since an empty one would still bring its heading and the button to clear it.
  if (here.length === 0) return [];
  return [
    {
      id: "recent",
      label: t("initial.recentOpened", "最近打开"),
      entries: here
        .slice(0, MOST_OPENED)
        .map((entry) => recentEntry({ ...entry, title: nameNow(entry) ?? entry.title })),
      action: { label: t("initial.clearRecentOpened", "清除"), run: () => clearOpened(organizationId) },
    },
  ];
}

/** The name that a thing has now, as far as this window knows it. */
function nameNow({ type, id, session_id, space_id }: RecentlyOpened): string | undefined {
  // Reads the stores without subscribing, as this is no hook and runs once per row. A new name
  // therefore shows with the next render.
  if (type === "space") return useSpaceStore.getState().spaces.find((space) => space.id === id)?.name;
  if (type === "agent") return useAgentStore.getState().agents[id]?.name;
  // A message goes by the title of its session. Sessions are kept by space, so without a
  // `space_id` the remembered title stands.
  if (type !== "message" || !space_id) return undefined;
  const sessions = useChatStore.getState().sessionsBySpaceId[space_id];
  // An empty title counts as unknown here, so that `??` in `useRecentGroup` falls back to the
  // remembered one.
  return sessions?.find((session) => session.id === session_id)?.title || undefined;
}

/** The searches that the person made last, to be made again. */
export function PastQueries({ onChoose }: { onChoose: (query: string) => void }) {
  const { t } = useTranslation("globalSearch");
  // Unlike the opened things, queries aren't filtered by organization, and clearing them takes no
  // organization either.
  const { queries, clearQueries } = useSearchMemory();
  if (queries.length === 0) return null;
  return (
    <section className="px-4 pt-1 pb-3">
      <div className="flex h-6 items-center justify-between text-xs text-muted">
        <h3 className="font-semibold">{t("initial.recentSearches", "最近搜过")}</h3>
        <TextButton onClick={clearQueries}>{t("initial.clearHistory", "清除")}</TextButton>
      </div>
      <QueryChips queries={queries.slice(0, MOST_QUERIES)} onChoose={onChoose} />
    </section>
  );
}

interface QueryChipsProps {
  queries: readonly string[];
  onChoose: (query: string) => void;
}

/** Searches to choose from. */
export function QueryChips({ queries, onChoose }: QueryChipsProps) {
  // The query itself is the React key, so callers have to pass each text only once.
  return (
    <div className="flex flex-wrap gap-1.5 pt-1">
      {queries.map((query) => (
        <button
          key={query}
          type="button"
          title={query}
          onClick={() => onChoose(query)}
          className="h-6 max-w-45 truncate rounded-control border border-line px-2 text-sm text-muted hover:bg-hover hover:text-foreground"
        >
          {query}
        </button>
      ))}
    </div>
  );
}

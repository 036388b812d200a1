/*
 * Turns what a search has returned into palette groups: first those of the registered sources,
 * then those of the server, one for each hit type. Server hits that the window already lists are
 * dropped by key before the rest are cut to a few, and the count behind `viewAll` is corrected for
 * them. Each hit becomes an entry whose `open` hands it to `navigateToSearchResult` along with the
 * query. Entries for recently opened things are made here too and share the icons and the wording
 * of times.
 */
import { useTranslation } from "react-i18next";
import { MOST_COUNTED, type SearchResultType, type UnifiedSearchResult } from "#protocol/api/search.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import i18n, { getCurrentLanguage } from "#src/services/i18n.ts";
import { labelled } from "#src/services/phrases.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { searchSources } from "#src/shell/searchSources.ts";
import { formatAge, formatShortDay } from "#src/ui/times.ts";
import { iconOf } from "../canvas/tabLook.tsx";
import { HIT_TYPE_NAMES, HIT_TYPES } from "./hitTypes.ts";
import { navigateToSearchResult } from "./openHit.ts";
import { markTitle, type PaletteEntry, type PaletteGroup } from "./paletteEntry.ts";
import type { RecentlyOpened } from "./searchMemory.ts";
import type { Found } from "./useFound.ts";

const SHOWN_OF_EACH = 5;

interface FoundOptions {
  query: string;
  /** The kind of results to find alone, and then all of them. */
  type: SearchResultType | null;
  /**
   * Makes one kind the only one shown; `viewAll` calls it with the type of its group.
   */
  chooseType(type: SearchResultType): void;
  /** Looks on in one workspace alone. */
  narrowTo(space: { id: string; name: string }): void;
  /** What the window has found by itself: it stands there only once. */
  known: ReadonlySet<string>;
}

/** What the server and the rooms have found. */
export function useFoundGroups(
  { response, hits }: Pick<Found, "response" | "hits">,
  options: FoundOptions,
): PaletteGroup[] {
  const { t } = useTranslation("globalSearch");
  const { query, type, chooseType, known, narrowTo } = options;
  const userId = useAuthStore((state) => state.user?.id);
  const groups = HIT_TYPE_NAMES.map((name): PaletteGroup => {
    // `all` is kept beside `found` because their difference, the hits already listed elsewhere, is
    // needed for `viewAll` below.
    const all = (response?.results ?? []).filter((hit) => hit.type === name);
    const found = all.filter((hit) => !known.has(keyOf(hit)));
    // With a type chosen the list isn't shortened, and `viewAll` is left out.
    const shown = type ? found : found.slice(0, SHOWN_OF_EACH);
    // The facet counts matches beyond those returned. With a total of 12, 8 returned and 2 of them
    // known, 10 remain against 5 shown, so `viewAll` appears; with a total of 7, 7 returned and 2
    // known, 5 remain and it doesn't.
    const total = response?.facets[name] ?? 0;
    const count = total >= MOST_COUNTED ? `${MOST_COUNTED}+` : String(total);
    return {
      id: name,
      label: t(HIT_TYPES[name].label),
      entries: shown.map((hit) => hitEntry(hit, { query, userId, narrowTo })),
      viewAll:
        // those that stand above already aren't missing here
        !type && total - (all.length - found.length) > shown.length
          ? { count, run: () => chooseType(name) }
          : undefined,
    };
  });
  // Ids get the source's id in front, so that equal hit ids from two sources don't collide.
  const ofRooms = searchSources().map(({ id, label }): PaletteGroup => ({
    id: `source:${id}`,
    label: i18n.t(label),
    entries: (hits[id] ?? [])
      .slice(0, type ? undefined : SHOWN_OF_EACH)
      .map(({ id: hitId, title, detail, icon, open }) => ({
        id: `${id}:${hitId}`,
        icon,
        title: markTitle(title, query),
        end: detail,
        open,
      })),
  }));
  // A group whose hits are all known is empty and vanishes together with its `viewAll`.
  return [...ofRooms, ...groups].filter(({ entries }) => entries.length > 0);
}

/** The key of a hit, in the form that the window's own entries have. */
function keyOf({ type, id, session_id }: UnifiedSearchResult): string {
  // A message hit with its session's own id stands for the whole conversation. It gets the `task:`
  // key that `useLocalGroups` gives its tasks; otherwise `known` would miss it and the task would
  // be listed twice.
  if (type === "message" && id === session_id) return `task:${id}`;
  return `${type}:${id}`;
}

interface HitContext extends Pick<FoundOptions, "query" | "narrowTo"> {
  userId: string | undefined;
}

function hitEntry(hit: UnifiedSearchResult, { query, userId, narrowTo }: HitContext): PaletteEntry {
  const { highlight, snippet, created_at, space_id, space_name } = hit;
  // The first highlighted field that is present wins, and of it the first fragment; without one,
  // the plain title is used further down.
  const [title] =
    highlight.session_title ?? highlight.title ?? highlight.name ?? highlight.conversation_name ?? [];
  const [detail = snippet] = highlight.content ?? highlight.preview ?? highlight.description ?? [];
  // Also falsy for a message without text, which then gets no writer's name in front.
  const isMessage = hit.type === "message" && detail;
  const writer = isMessage ? writerOf(hit, userId) : "";
  // Link targets go even where an excerpt was cut inside them: `[guide](guide.md` becomes `guide`.
  const words = isMessage ? withoutMarks(detail) : detail;
  return {
    id: keyOf(hit),
    icon: iconOfHit(hit),
    title: title ?? (hit.title || i18n.t("globalSearch:initial.untitled", "（无标题）")),
    detail: writer ? labelled(writer, words) : words,
    ...(hit.type !== "space" &&
      space_id &&
      space_name && {
        place: { name: space_name, lookThere: () => narrowTo({ id: space_id, name: space_name }) },
      }),
    end: created_at && formatSearchRelativeTime(created_at),
    hit,
    open: () => navigateToSearchResult(hit, query),
  };
}

/** Answers are written in Markdown, whose addresses would take the line from their words. */
const withoutMarks = (text: string) =>
  text.replaceAll(/\[([^\]]+)\]\([^\s)]*\)?/g, "$1").replaceAll("**", "");

/**
 * The id alone doesn't make the writer "you": the creator must be of type `user` as well.
 */
const writerOf = (
  { creator_type, creator_id, creator_name }: UnifiedSearchResult,
  userId: string | undefined,
) => (creator_type === "user" && creator_id === userId ? i18n.t("globalSearch:hit.you", "你") : creator_name);

/** What was opened last, to go back to. */
export const recentEntry = (recent: RecentlyOpened): PaletteEntry => ({
  id: `recent:${recent.type}:${recent.id}`,
  icon: iconOfHit(recent),
  title: recent.title || i18n.t("globalSearch:initial.untitled", "（无标题）"),
  end: formatSearchRelativeTime(recent.openedAt),
  hit: recent,
  // No query is passed, so no search terms are highlighted in what opens.
  open: () => navigateToSearchResult(recent),
});

function iconOfHit({
  type,
  id,
  title,
  metadata,
}: Pick<UnifiedSearchResult, "type" | "id" | "title"> & {
  metadata?: UnifiedSearchResult["metadata"] | undefined;
}) {
  // A resource looks like its tab if a handler is registered for its normalised type; otherwise it
  // falls through to the icon of its hit type.
  const tabType = type === "resource" && contextRegistry.normalizeBackendType(metadata?.item_type ?? "");
  if (tabType && contextRegistry.getHandler(tabType))
    return iconOf({ tabKey: contextRegistry.buildTabKey(tabType, id), type: tabType, id, title });
  const { icon: Icon } = HIT_TYPES[type];
  return <Icon />;
}

/** A time in words; who has just seen something looks for it by the second. */
export function formatSearchRelativeTime(isoTime: string, now = Date.now()): string {
  const seconds = Math.floor((now - Date.parse(isoTime)) / 1000);
  // A time ahead of this machine's clock, even by half a second, rounds down to -1 and is shown as
  // a day rather than as negative seconds.
  if (seconds < 0) return formatShortDay(isoTime, getCurrentLanguage(), now);
  if (seconds < 60) return i18n.t("globalSearch:time.seconds", "{{n}} 秒前", { n: seconds });
  return formatAge(isoTime, { days: 30, now });
}

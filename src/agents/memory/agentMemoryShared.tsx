/*
 * Holds what the memory views have in common: the API calls, the query for the on/off preference,
 * and the helpers that turn a note's type, importance, tags and age into something readable. The
 * emotion travels as an ordinary tag with a prefix, so plainTagsOf and emotionOf read the same
 * array and split it between them. Labels are translated when a helper is called, not when the
 * module loads, so they follow the current language.
 */
import { useQuery } from "@tanstack/react-query";
import { useTranslation } from "react-i18next";
import { MEMORY, type MemoryQuery, type MemoryRecord, type MemoryType } from "#protocol/api/memory.ts";
import { apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { Markdown } from "#src/ui/markdown.tsx";
import { formatAge } from "#src/ui/times.ts";
import { memoryKeys, type MemoryScope } from "./memoryQueries.ts";

export const AgentMemoryApi = {
  isEnabled: async (organizationId: string): Promise<boolean> =>
    (await apiService.call(MEMORY.PREFERENCES, { query: { organization_id: organizationId } })).is_enabled,
  setEnabled: (organization_id: string, is_enabled: boolean) =>
    apiService.call(MEMORY.UPDATE_PREFERENCES, { method: "PATCH", body: { organization_id, is_enabled } }),
  // Of the scope only agentId goes into the request. The organisation is not sent from here.
  listMemories: ({ agentId }: MemoryScope, query: MemoryQuery) =>
    apiService.call(MEMORY.LIST(agentId), { query }),
  feedbackMemory: (memoryId: string) => apiService.call(MEMORY.USEFUL(memoryId), { method: "POST" }),
  correctMemory: (memoryId: string, content: string) =>
    apiService.call(MEMORY.CORRECT(memoryId), { method: "PATCH", body: { content } }),
  forgetMemory: (memoryId: string) => apiService.call(MEMORY.FORGET(memoryId), { method: "DELETE" }),
  forgetAll: ({ agentId }: MemoryScope) => apiService.call(MEMORY.FORGET_ALL(agentId), { method: "DELETE" }),
  // Unwraps the answer, so callers get the plain array of notes.
  fetchAllAgentMemories: async ({ agentId }: MemoryScope): Promise<MemoryRecord[]> =>
    (await apiService.call(MEMORY.EXPORT(agentId))).memories,
};

/** Whether this person wants notes in this organisation, from whichever agent. */
export const useMemoryEnabled = (organizationId: string) =>
  useQuery({
    queryKey: memoryKeys.enabled(organizationId),
    queryFn: () => AgentMemoryApi.isEnabled(organizationId),
  });

/**
 * The table is built on each call. As a constant it would keep the language in use when the module
 * was loaded.
 */
export const memoryTypeLabel = (type: MemoryType): string =>
  ({
    about_you: i18n.t("agentMemory:types.about_you", "关于你"),
    insight: i18n.t("agentMemory:types.insight", "洞察"),
    task_summary: i18n.t("agentMemory:types.task_summary", "协作小结"),
    diary: i18n.t("agentMemory:types.diary", "日记"),
  })[type];

const MOST_STARS = 5;
/**
 * The prefix that marks a tag as an emotion. plainTagsOf hides such tags and emotionOf looks for
 * them, so both must use this one constant.
 */
const EMOTION = "emotion:";

/**
 * An importance of 3 gives three stars and 8 is capped at five. Zero and below give "", and the
 * test is needed because repeat throws on a negative count.
 */
export const starsOf = (importance: number): string =>
  importance > 0 ? "★".repeat(Math.min(MOST_STARS, importance)) : "";

/**
 * Without stars it returns "", for which React renders nothing, so a paragraph with empty:hidden
 * can still collapse. The label states the importance as given, not the capped number of stars.
 */
export function ImportanceStars({ importance }: { importance: number }) {
  const { t } = useTranslation("agentMemory");
  const stars = starsOf(importance);
  return (
    stars && (
      <span
        role="img"
        aria-label={t("importanceTitle", { count: importance })}
        title={t("importanceTitle", { count: importance })}
        className="text-2xs text-faint"
      >
        {stars}
      </span>
    )
  );
}

/** A note's text, whose lines end where the agent ended them. */
export const MemoryText = ({ content }: { content: string }) => (
  <Markdown text={content.replaceAll(/(?<!\n)\n(?!\n)/g, "  \n")} />
);

/** A note's tags that people see as such. */
export const plainTagsOf = (tags: readonly string[]): string[] =>
  tags.filter((tag) => !tag.startsWith(EMOTION));

/**
 * The keys serve twice: as the names accepted after the prefix and as the last part of the
 * translation key.
 */
const EMOJI = {
  happy: "😊",
  curious: "🤔",
  frustrated: "😤",
  relieved: "😌",
  surprised: "😮",
  reflective: "🪞",
  neutral: "📝",
} as const;

/** How the agent felt when it wrote this into its diary. */
export function emotionOf(tags: readonly string[]): { emoji: string; label: string } {
  // The first emotion tag counts: "emotion:happy" splits into "emotion" and "happy". Without such
  // a tag the name is "", which is no key of EMOJI and so leads to neutral.
  const named = tags.find((tag) => tag.startsWith(EMOTION))?.split(":")[1] ?? "";
  // hasOwn ignores inherited names, so a tag like "emotion:toString" also ends up as neutral
  // instead of picking a function from the prototype.
  const emotion = Object.hasOwn(EMOJI, named) ? (named as keyof typeof EMOJI) : "neutral";
  return { emoji: EMOJI[emotion], label: i18n.t(`agentMemory:emotions.${emotion}`) };
}

/** How long ago a note was written, as "3 h ago", and after a week the day. */
export const formatDiaryRelativeTime = (createdAt: string, now?: number): string =>
  formatAge(createdAt, {
    now,
    words: {
      // These are functions so that the text is looked up when an age is formatted, with count
      // filling the translated phrase.
      now: () => i18n.t("agentMemory:time.justNow", "刚刚"),
      minutes: (count) => i18n.t("agentMemory:time.minutesAgo", { count }),
      hours: (count) => i18n.t("agentMemory:time.hoursAgo", { count }),
      days: (count) => i18n.t("agentMemory:time.daysAgo", { count }),
    },
  });

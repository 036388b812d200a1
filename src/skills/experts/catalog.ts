/*
 * Builds the list of experts a person can pick from and narrows it by search, category and
 * favourites. The fixed part of an expert is its id, category and perhaps an emoji; its texts are
 * looked up in the translations at each call, so a list made earlier does not follow a change of
 * language. The lab entry is made separately and exists only while the feature flag is on.
 */
import type { Expert } from "#src/chat/runtime/experts.ts";
import { AGENT_LAB } from "#src/chat/sessions/openAgentLab.ts";
import { CHILD_LEARNING_FEATURES_ENABLED } from "#src/services/featureFlags.ts";
import i18n from "#src/services/i18n.ts";

/**
 * The type below is derived from this list, so a category has to be added here before an expert
 * can use it.
 */
export const EXPERT_CATEGORIES = [
  "preparation",
  "classroom",
  "family",
  "development",
  "growth",
  "wellbeing",
  "study",
  "create",
  "explore",
  "lab",
] as const;
export type ExpertCategory = (typeof EXPERT_CATEGORIES)[number];

export interface ExpertEntry extends Expert {
  category: ExpertCategory;
}

/** Each is a skill in `skills/experts` or `skills/kids`, named alike. */
const EXPERTS = [
  { id: "lesson-planner", category: "preparation" },
  { id: "exercise-writer", category: "preparation" },
  { id: "classroom-coach", category: "classroom" },
  { id: "feedback-writer", category: "classroom" },
  { id: "family-letters", category: "family" },
  { id: "teaching-mentor", category: "development" },
  { id: "study-adviser", category: "growth" },
  { id: "calm-companion", category: "wellbeing" },
  { id: "homework-owl", category: "study", emoji: "🦉" },
  { id: "word-friend", category: "study", emoji: "🦜" },
  { id: "story-friend", category: "create", emoji: "🐉" },
  { id: "why-explorer", category: "explore", emoji: "🔭" },
] as const satisfies readonly Pick<ExpertEntry, "id" | "category" | "emoji">[];

/** The experts with a skill, in the person's language now, or in another one. */
export const expertCatalog = (lng?: string): ExpertEntry[] =>
  EXPERTS.map((expert) => {
    const { id } = expert;
    // Without `lng` the options stay empty, and i18n answers in its current language.
    const text = (part: "name" | "summary" | "tags" | "starter") =>
      i18n.t(`context:expertCatalog.${id}.${part}`, lng ? { lng } : {});
    // The emoji also decides the folder: homework-owl has one and gets platform:kids/homework-owl,
    // lesson-planner has none and gets platform:experts/lesson-planner. The tags are one
    // translated text, split at plain commas with the spaces left in.
    return {
      ...expert,
      skillKey: `platform:${"emoji" in expert ? "kids" : "experts"}/${id}`,
      name: text("name"),
      summary: text("summary"),
      tags: text("tags").split(","),
      starter: text("starter"),
    };
  });

interface ExpertFilter {
  experts: readonly ExpertEntry[];
  query: string;
  category: ExpertCategory | "all";
  /** The ids of the favourite experts; left out, all count. */
  favorites?: readonly string[] | undefined;
}

/** Each word must stand somewhere in what is said about an expert. */
export function filterExperts({ experts, query, category, favorites }: ExpertFilter): ExpertEntry[] {
  // Blank pieces are dropped, so an empty query leaves no words and then lets each expert through.
  const words = query.toLocaleLowerCase().split(/\s+/).filter(Boolean);
  return experts.filter((expert) => {
    const { id, name, searchAliases = [], summary, tags } = expert;
    if (category !== "all" && expert.category !== category) return false;
    // An empty list of favourites lets nobody through, unlike one that was left out.
    if (favorites && !favorites.includes(id)) return false;
    // Joined with spaces, so a word cannot match across two fields. Parts of words do count:
    // "plan" finds lesson-planner by its id, in whatever language the texts are.
    const said = [name, ...searchAliases, summary, ...tags, id].join(" ").toLocaleLowerCase();
    return words.every((word) => said.includes(word));
  });
}

/** A place to look at how agents work, which stands among the experts for children. */
export const labEntry = (lng?: string): ExpertEntry[] =>
  CHILD_LEARNING_FEATURES_ENABLED
    ? [
        {
          id: AGENT_LAB,
          category: "lab",
          emoji: "🤖",
          skillKey: "",
          name: i18n.t("context:agentLab.title", lng ? { lng } : {}),
          summary: i18n.t("context:agentLab.intro", lng ? { lng } : {}),
          tags: [],
          starter: i18n.t("context:agentLab.placeholder", lng ? { lng } : {}),
        },
      ]
    : [];

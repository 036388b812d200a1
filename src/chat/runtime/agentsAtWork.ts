import i18n, { getCurrentLanguage } from "#src/services/i18n.ts";
import { belongsElsewhere } from "./elsewhere.ts";
import { getStreamingSessionIds, projectionOf } from "./runState.ts";
import { conversationOf, conversationsWithSubagents } from "./subagents.ts";
import { useChatStore } from "./useChatStore.ts";

/** Names in one sentence. */
const MOST_NAMED = 5;

/** The conversations whose agents work on this computer now. */
export function agentsAtWork(): string[] {
  const streaming = getStreamingSessionIds().filter((id) => projectionOf(id)?.runtimeBusy);
  const withSubagents = conversationsWithSubagents().filter((id) => !belongsElsewhere(id));
  return [...new Set([...streaming.map(conversationOf), ...withSubagents])];
}

/** The names of tasks, for whoever is about to stop them. */
export function namesOfTasks(sessionIds: readonly string[]): string {
  const { getSessionById } = useChatStore.getState();
  const names = sessionIds.slice(0, MOST_NAMED).map((id) => {
    const title = getSessionById(id)?.title || i18n.t("chat:panel.newChat", "新任务");
    return i18n.t("chat:closing.task", "「{{title}}」", { title });
  });
  const more = sessionIds.length > MOST_NAMED ? ["…"] : [];
  return new Intl.ListFormat(getCurrentLanguage(), { type: "unit" }).format([...names, ...more]);
}

import i18n, { getCurrentLanguage } from "#src/services/i18n.ts";
import { askBeforeClosing } from "#src/shell/closingQuestion.ts";
import { notify } from "#src/ui/notify.ts";
import { getStreamingSessionIds, projectionOf } from "../runState.ts";
import { conversationOf, conversationsWithSubagents } from "../subagents.ts";
import { useChatStore } from "../useChatStore.ts";

/** Names in one sentence. */
const MOST_NAMED = 5;

/** Agents work on this computer, and end with the last window. */
export function guardAgentsAtWork(): void {
  askBeforeClosing({
    isAtWork: () => agentsHere().length > 0,
    ask: () =>
      notify.confirm({
        title: i18n.t("common:agentSwitch.stopTitle", "停止正在运行的 Agent？"),
        description: i18n.t("chat:closing.description", {
          defaultValue: "关闭最后一个窗口会停止这些任务：{{tasks}}。",
          tasks: namesOf(agentsHere()),
        }),
        confirmLabel: i18n.t("chat:closing.confirm", "停止并关闭"),
        destructive: true,
      }),
  });
}

const agentsHere = () => {
  const streaming = getStreamingSessionIds().filter((id) => projectionOf(id)?.runtimeBusy);
  return [...new Set([...streaming.map(conversationOf), ...conversationsWithSubagents()])];
};

function namesOf(sessionIds: readonly string[]): string {
  const { getSessionById } = useChatStore.getState();
  const names = sessionIds.slice(0, MOST_NAMED).map((id) => {
    const title = getSessionById(id)?.title || i18n.t("chat:panel.newChat", "新任务");
    return i18n.t("chat:closing.task", "「{{title}}」", { title });
  });
  const more = sessionIds.length > MOST_NAMED ? ["…"] : [];
  return new Intl.ListFormat(getCurrentLanguage(), { type: "unit" }).format([...names, ...more]);
}

import { isLastWindow } from "#src/accounts/deviceHeartbeat.ts";
import i18n, { getCurrentLanguage } from "#src/services/i18n.ts";
import { isHeldByUnsavedWork } from "#src/shell/exitGuard.ts";
import { notify } from "#src/ui/notify.ts";
import { getStreamingSessionIds, projectionOf } from "./runState.ts";
import { useChatStore } from "./useChatStore.ts";

/** A window that hasn't closed by then stays. */
const CLOSING_MS = 5_000;
/** Names in one sentence. */
const MOST_NAMED = 5;

/**
 * With the last window Norvane ends, and its agents with it. The browser asks first, in its own words, which speak of
 * changes; whoever stays then sees which tasks are at work.
 */
export function guardAgentsAtWork(): void {
  let isAgreed = false;

  const ask = async () => {
    const tasks = agentsHere();
    if (tasks.length === 0) return;
    isAgreed = await notify.confirm({
      title: i18n.t("common:agentSwitch.stopTitle", "停止正在运行的 Agent？"),
      description: i18n.t("chat:closing.description", {
        defaultValue: "关闭最后一个窗口会停止这些任务：{{tasks}}。",
        tasks: namesOf(tasks),
      }),
      confirmLabel: i18n.t("chat:closing.confirm", "停止并关闭"),
      destructive: true,
    });
    if (!isAgreed) return;
    window.close();
    setTimeout(() => (isAgreed = false), CLOSING_MS);
  };
  window.addEventListener("beforeunload", (event) => {
    // unsaved work is asked about first, and closes the window again
    if (isAgreed || isHeldByUnsavedWork() || !isLastWindow() || agentsHere().length === 0) return;
    event.preventDefault();
    // runs once the browser's question is answered, and only in a window that stays
    setTimeout(() => void ask());
  });
}

const agentsHere = () => getStreamingSessionIds().filter((id) => projectionOf(id)?.runtimeBusy);

function namesOf(sessionIds: readonly string[]): string {
  const { getSessionById } = useChatStore.getState();
  const names = sessionIds.slice(0, MOST_NAMED).map((id) => {
    const title = getSessionById(id)?.title || i18n.t("chat:panel.newChat", "新任务");
    return i18n.t("chat:closing.task", "「{{title}}」", { title });
  });
  const more = sessionIds.length > MOST_NAMED ? ["…"] : [];
  return new Intl.ListFormat(getCurrentLanguage(), { type: "unit" }).format([...names, ...more]);
}

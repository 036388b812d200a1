import { CHAT, isActiveRun, isOfNoList, type RunState } from "#protocol/api/chat.ts";
import { projectionOf } from "#src/chat/runtime/runState.ts";
import { onSessionInView, sessionInView } from "#src/chat/runtime/sessionInView.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { onWaitingChange, waitingSessions } from "#src/chat/runtime/waitingSessions.ts";
import { notificationEmitter } from "#src/notifications/notificationEmitter.ts";
import { apiService } from "#src/services/api.ts";
import { delay } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { READ_ELSEWHERE_MS } from "./constants.ts";

/** The last end of each session's run that was looked at: the server may tell of it twice. */
const lookedAt = new Map<string, string>();
/** Sessions whose agent waits out of sight, and of which the person was told. */
const told = new Set<string>();
registerResetAction("run-notices", "reset", () => {
  lookedAt.clear();
  told.clear();
});

/**
 * Tells of an agent that has come to an end while the person looked elsewhere. What they stopped, they know of, and
 * what another window has on screen is read by now.
 */
export async function tellRunEnd(sessionId: string, run: RunState): Promise<void> {
  if (isActiveRun(run)) {
    lookedAt.delete(sessionId);
    // a device that only slept was taken for gone
    return notificationEmitter.agentEndIsOld(sessionId);
  }
  const title = endOf(run.status);
  const end = `${run.run_id} ${run.status}`;
  if (!title || lookedAt.get(sessionId) === end) return;
  lookedAt.set(sessionId, end);
  if (isWatched(sessionId)) return;
  await delay(READ_ELSEWHERE_MS);
  const session = useChatStore.getState().getSessionById(sessionId);
  const latest = projectionOf(sessionId);
  const isOld = lookedAt.get(sessionId) !== end || latest?.authoritativeRunState?.run_id !== run.run_id;
  if (!session || isOld || isWatched(sessionId)) return;
  if (run.status === "completed" && !session.has_unread_reply) return;
  // this computer's own engine knows better than whoever missed it for a while
  if (run.status === "interrupted" && latest?.runtimeBusy) return;
  notificationEmitter.agentEnded({
    title,
    body: session.title,
    sessionId,
    organizationId: session.organization_id,
  });
}

/** The bell names each agent that waits out of sight, for as long as it does. */
export function followWaiting(): void {
  onWaitingChange(tellWaiting);
  onSessionInView(tellWaiting);
  window.addEventListener("focus", tellWaiting);
  window.addEventListener("blur", tellWaiting);
}

function tellWaiting(): void {
  const waiting = new Set(waitingSessions().filter((sessionId) => !isWatched(sessionId)));
  for (const sessionId of told) {
    if (waiting.has(sessionId)) continue;
    told.delete(sessionId);
    notificationEmitter.agentNoLongerWaits(sessionId);
  }
  for (const sessionId of waiting) {
    if (told.has(sessionId)) continue;
    told.add(sessionId);
    if (useChatStore.getState().getSessionById(sessionId))
      notificationEmitter.agentWaiting(waitingNotice(sessionId));
    else void tellUnlessAutomated(sessionId);
  }
}

/** No list has what automations have begun, and the server tells of those. */
async function tellUnlessAutomated(sessionId: string): Promise<void> {
  const session = await apiService.call(CHAT.SESSION(sessionId)).catch(() => undefined);
  if (!(session && isOfNoList(session)) && told.has(sessionId))
    notificationEmitter.agentWaiting(waitingNotice(sessionId));
}

function waitingNotice(sessionId: string) {
  const { getSessionById, pendingAskUserBySessionId } = useChatStore.getState();
  const session = getSessionById(sessionId);
  const question = pendingAskUserBySessionId[sessionId];
  const [title, fallback] = question
    ? [
        i18n.t("chat:notification.askUserRequired", "Agent 向你提问"),
        i18n.t("chat:notification.askUserRequiredBody", "Agent 需要你回答问题后继续"),
      ]
    : [
        i18n.t("chat:notification.reviewRequired", "Agent 等待确认"),
        i18n.t("chat:notification.reviewRequiredBody", "Agent 需要你审核操作后继续"),
      ];
  const body = question?.title || session?.title || fallback;
  return { title, body, sessionId, organizationId: session?.organization_id };
}

const isWatched = (sessionId: string) => sessionInView() === sessionId && document.hasFocus();

function endOf(status: RunState["status"]): string | null {
  switch (status) {
    case "completed":
      return i18n.t("chat:notification.runCompleted", "Agent 已完成任务");
    case "failed":
      return i18n.t("chat:notification.runFailed", "Agent 没能完成任务");
    case "interrupted":
      return i18n.t("chat:notification.runInterrupted", "Agent 的任务中断了");
    default:
      return null;
  }
}

import { NOT_MINE } from "#protocol/agent/elsewhere.ts";
import { contentOfMessage, takeIntoComposer } from "#src/chat/runtime/composerState.ts";
import { getSessionController } from "#src/chat/runtime/sessionController.ts";
import type { HostPendingSend } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { errorCodeOf, failureText } from "#src/services/failureText.ts";
import { singleFlight } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { toast } from "#src/ui/toast.tsx";
import { focusComposer } from "../focusComposer.ts";
import { tellSendFailed } from "../send/refusal.ts";

/** What people do with messages that wait behind a running turn. The engine tells every window what comes of it. */

const log = createLogger("QueuedMessages");
const promotions = singleFlight<void>();

/** Sends a waiting message now; the running turn is stopped for it. */
export function interruptAndPromoteHostPending({ sessionId, runId }: HostPendingSend): Promise<void> {
  return promotions.run(sessionId, async () => {
    try {
      const answer = await getSessionController(sessionId).promoteRun(runId);
      if (!answer.promoted) log.warn("a waiting message did not go first", runId.slice(0, 8), answer.error);
      useChatStore.getState().keepHostPendingSends(sessionId, answer.queuedRunIds);
    } catch (error) {
      log.warn("a waiting message could not be sent first", runId.slice(0, 8), error);
      tellSendFailed(failureText(error, i18n.t("chat:messages.unknownError", "未知错误")));
    }
  });
}

/**
 * Takes a waiting message back. False when the agent has begun with it already, or its device doesn't answer: then it
 * isn't touched.
 */
export async function cancelHostPendingSend({ sessionId, runId }: HostPendingSend): Promise<boolean> {
  try {
    const answer = await getSessionController(sessionId).cancelQueuedRun(runId);
    useChatStore.getState().keepHostPendingSends(sessionId, answer.queuedRunIds);
    return answer.cancelled;
  } catch (error) {
    log.warn("a waiting message could not be removed", runId.slice(0, 8), error);
    // a device that is away drops its copy as soon as it is back
    const isFree = [NOT_MINE, "DEVICE_OFFLINE"].includes(errorCodeOf(error));
    if (isFree) useChatStore.getState().removeHostPendingSend(sessionId, runId);
    else toast.error(failureText(error, i18n.t("chat:queue.removeFailed", "这条消息没有撤回，请重试")));
    return isFree;
  }
}

/** Takes a waiting message back into the composer, where the person goes on writing. */
export async function editHostPendingSend(send: HostPendingSend): Promise<void> {
  if (!(await cancelHostPendingSend(send))) return;
  takeIntoComposer(conversationScopeKey(send.sessionId), contentOfMessage(send.userMessage));
  focusComposer(send.sessionId);
}

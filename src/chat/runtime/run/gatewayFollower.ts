/*
 * Reacts to two kinds of loss on the gateway connection. After a reconnect, the suspended and
 * followed sessions have their runs checked, then their messages read, and one notice sums up what
 * came. After a replay gap, a warning is shown and the followed sessions are read again a little
 * later. Both ways take the followed sessions from the same helper at the bottom.
 */
import { subagentOf } from "#protocol/agent/subagents.ts";
import { GATEWAY_TOPIC } from "#protocol/gateway.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { getGateway, onReplayGap } from "#src/realtime/gateway.ts";
import { toast } from "#src/ui/toast.tsx";
import { reconcileSessionMessages } from "../sessionMessages.ts";
import { requestRunStateReconcile } from "./reconcileRun.ts";
import { getStreamingSessionIds, isSessionBusy } from "../runState.ts";
import { shownSessionIds } from "../sessionStreams.ts";

const NOTICE_MS = 8_000;
/** The server has just let everybody in again. */
const GAP_RELOAD_DELAY_MS = 2_000;

/** Lets the chat catch up whenever the window's connection was gone for a while. */
export function followGateway(): void {
  getGateway().onReconnectedEvent(() => void catchUp());
  onReplayGap((topics) => {
    // An empty id leaves the prefix that all session topics share; gaps in other topics concern no
    // conversation.
    if (!topics.some((topic) => topic.startsWith(GATEWAY_TOPIC.agentSession("")))) return;
    void tellGap();
    setTimeout(reloadShownSessions, GAP_RELOAD_DELAY_MS);
  });
}

async function tellGap(): Promise<void> {
  // The texts must be loaded before the key is looked up, or the default would be shown.
  await loadTexts(["chat"]);
  const text = i18n.t("chat:ws.resumeCursorExpired", "网络恢复，正在重新同步会话消息");
  toast.warning(text, { duration: NOTICE_MS });
}

/** Asks what has happened meanwhile in the conversations on screen and wherever an agent works, told in one line. */
async function catchUp(): Promise<void> {
  // The suspended sessions are noted before any waiting: this same list is released and counted
  // below.
  const { suspendedSessionIds, setSessionsSuspended, setLastSyncCount } = useConnectionStateStore.getState();
  const sessionIds = [...new Set([...suspendedSessionIds, ...followedSessionIds()])];
  // Runs are settled before messages are read, and before `isSessionBusy` is asked for the count
  // of agents that have finished.
  await Promise.all(sessionIds.map((sessionId) => requestRunStateReconcile(sessionId, "reconnect")));
  const results = await Promise.all(
    sessionIds.map((sessionId) =>
      reconcileSessionMessages(sessionId, { force: true, silentOnError: true, reason: "reconnect" }),
    ),
  );
  setSessionsSuspended(suspendedSessionIds, false);
  const newCount = results.reduce((count, result) => count + result.newCount, 0);
  setLastSyncCount(newCount);
  // With A and B suspended and only B still busy, one agent counts as finished. Sessions that were
  // merely on screen don't count, and without new messages nothing is told at all.
  const ended = suspendedSessionIds.filter((sessionId) => !isSessionBusy(sessionId));
  if (newCount > 0) await tellNews(newCount, ended.length);
}

async function tellNews(msgCount: number, agentCount: number): Promise<void> {
  await loadTexts(["chat"]);
  toast.info(i18n.t("chat:reconnect.restored", "连接已恢复"), {
    id: "reconnect-summary",
    duration: NOTICE_MS,
    description:
      agentCount > 0
        ? i18n.t("chat:reconnect.summaryWithCompleted", {
            msgCount,
            agentCount,
            defaultValue: "同步了 {{msgCount}} 条新消息，{{agentCount}} 个 Agent 已在后台完成任务",
          })
        : i18n.t("chat:reconnect.summary", "同步了 {{count}} 条新消息", { count: msgCount }),
  });
}

/**
 * Looks up the sessions when the delay is over, so one opened or left since the gap is treated as
 * it stands then.
 */
function reloadShownSessions(): void {
  for (const sessionId of followedSessionIds())
    void reconcileSessionMessages(sessionId, { force: true, silentOnError: true, reason: "replay-gap" });
}

/** The sessions on screen, or at work. A subagent's messages never leave this computer, and miss nothing. */
const followedSessionIds = () =>
  [...new Set([...getStreamingSessionIds(), ...shownSessionIds()])].filter((id) => !subagentOf(id));

import { CHAT, type ChatSession } from "#protocol/api/chat.ts";
import { norvane } from "#src/bridge/host.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { type PendingArchive, pendingArchives } from "./archive/pendingArchives.ts";
import { forgetSession } from "./forgetSession.ts";
import { noteListChange } from "./lists/listChanges.ts";
import { selectSession, startDraftSessionForSpace } from "./sessionCore.ts";

const log = createLogger("Chat");

/**
 * Archives a session: it leaves the lists at once, and comes back when the server or its running agent refuse. Fails
 * with the reason. Its tabs stay, and are there when it comes back.
 */
export async function deleteSession(spaceId: string, sessionId: string): Promise<void> {
  const isSameAccount = watchAccount();
  const pending = beginOptimisticArchive(spaceId, sessionId);
  try {
    await stopRun(sessionId);
    await apiService.call(CHAT.UPDATE(sessionId), { method: "PUT", body: { status: "archived" } });
    log.info("Session archived:", sessionId.slice(0, 8));
  } catch (error) {
    log.error("Failed to archive session:", error);
    if (pending && isSameAccount()) rollbackOptimisticArchive(pending);
    throw error;
  } finally {
    if (isSameAccount()) {
      pendingArchives.delete(sessionId);
      noteListChange();
    }
  }
}

/** Puts an archived session back into its space's list. Fails like the request. */
export async function restoreSession(spaceId: string, sessionId: string): Promise<ChatSession> {
  const isSameAccount = watchAccount();
  const body = { status: "active" } as const;
  const session = await apiService.call(CHAT.UPDATE(sessionId), { method: "PUT", body });
  if (isSameAccount()) {
    noteListChange();
    useChatStore.getState().upsertSessionInSpace(spaceId, session);
  }
  return session;
}

/** An archived session in which somebody goes on belongs to the lists again. Never fails. */
export async function reviveSession(sessionId: string): Promise<void> {
  const session = useChatStore.getState().getSessionById(sessionId);
  if (session?.status !== "archived") return;
  await restoreSession(session.space_id, sessionId).catch((error) =>
    log.warn("a session stays archived", sessionId.slice(0, 8), error),
  );
}

/** Removes a session for good. Fails like the request: then it stays. */
export async function deleteSessionPermanently(spaceId: string, sessionId: string): Promise<void> {
  const isSameAccount = watchAccount();
  await stopRun(sessionId);
  await apiService.call(CHAT.DELETE(sessionId), { method: "DELETE" });
  if (!isSameAccount()) return;
  noteListChange();
  const wasOnScreen = useChatStore.getState().currentSessionId === sessionId;
  const next = neighbourOf(spaceId, sessionId);
  forgetSession(sessionId);
  useSpaceContextTabsStore.getState().clearSpaceTabs(conversationScopeKey(sessionId));
  if (wasOnScreen) showInstead(spaceId, next);
}

function beginOptimisticArchive(spaceId: string, sessionId: string): PendingArchive | undefined {
  const { getSessionById, removeSessionFromSpace, currentSessionId } = useChatStore.getState();
  const session = getSessionById(sessionId);
  if (!session || pendingArchives.has(sessionId)) return undefined;
  const replacedBy = neighbourOf(spaceId, sessionId);
  const pending = { spaceId, session, ...(currentSessionId === sessionId && { replacedBy }) };
  pendingArchives.set(sessionId, pending);
  noteListChange();
  removeSessionFromSpace(spaceId, sessionId);
  if (pending.replacedBy !== undefined) showInstead(spaceId, pending.replacedBy);
  return pending;
}

/**
 * Brings a session back into the list that couldn't be archived. The person may have gone elsewhere meanwhile, and
 * stays there.
 */
function rollbackOptimisticArchive({ spaceId, session, replacedBy }: PendingArchive): void {
  const { upsertSessionInSpace, currentSessionId } = useChatStore.getState();
  upsertSessionInSpace(spaceId, session);
  if (replacedBy !== undefined && currentSessionId === replacedBy) select(spaceId, session.id);
}

function neighbourOf(spaceId: string, sessionId: string): string | null {
  const others = useChatStore.getState().sessionsBySpaceId[spaceId] ?? [];
  return others.find(({ id }) => id !== sessionId)?.id ?? null;
}

function showInstead(spaceId: string, sessionId: string | null): void {
  if (sessionId) select(spaceId, sessionId);
  else startDraftSessionForSpace(spaceId, true);
}

function select(spaceId: string, sessionId: string): void {
  selectSession(spaceId, sessionId).catch((error) =>
    log.warn("the session in its place could not be opened", sessionId.slice(0, 8), error),
  );
}

/** An agent that goes on working in a session that nobody sees would do so unwatched. */
async function stopRun(sessionId: string): Promise<void> {
  const engine = norvane()?.agentEngine;
  if (!engine?.getState || !engine.abortRun) return;
  const state = await engine.getState({ sessionId }).catch((error) => {
    log.warn("archive preflight failed to read host state:", error);
    return undefined;
  });
  const stopped = engine.abortRun(sessionId, { entirely: true });
  // a server may still run in the background
  if (!state?.busy) return void stopped.catch((error) => log.warn("its commands may go on:", error));
  const { localHit, remoteAccepted } = await stopped;
  if (!localHit && !remoteAccepted)
    throw new Error(i18n.t("chat:session.archiveBlockedByRun", "任务仍在运行，停止失败后不能归档"));
}

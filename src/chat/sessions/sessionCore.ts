import { CHAT, isOfNoList } from "#protocol/api/chat.ts";
import { isDeviceModel } from "#protocol/host/openaiCodex.ts";
import type { SelectSessionOptions } from "#src/chat/runtime/chatActions.ts";
import { keepSessionModel } from "#src/chat/runtime/deviceModels.ts";
import { useSharedSessionAccessStore } from "#src/chat/runtime/sharedSessionAccess.ts";
import type { DraftMessage } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { modelFor } from "#src/chat/runtime/useModelStore.ts";
import { apiService } from "#src/services/api.ts";
import { latestOnly } from "#src/services/flow.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { draftScopeKey } from "#src/shell/conversationScopes.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { noteListChange } from "./lists/listChanges.ts";
import { applyDraftToSession } from "./applyDraftToSession.ts";
import { loadSessionMessages } from "./messageLoading.ts";
import { type DraftContext, useDraftMessageStore } from "./useDraftMessageStore.ts";

/** Which session is on screen, and how a new one begins. */

/** Whatever was asked last to be shown wins over what is still on its way. */
const selections = latestOnly();

/**
 * Shows a session and loads its messages. Fails when the server refuses the session: then nothing is selected that
 * isn't there.
 */
export async function selectSession(
  spaceId: string,
  sessionId: string,
  { sharedAccess }: SelectSessionOptions = {},
): Promise<void> {
  const isLatest = selections.start();
  const isSameSpace = watchSpace();
  if (sharedAccess)
    useSharedSessionAccessStore
      .getState()
      .setSharedAccess(sessionId, { role: "grantee", shareId: sharedAccess.shareId });

  const { getSessionById, upsertSessionInSpace } = useChatStore.getState();
  if (!getSessionById(sessionId)) {
    const session = await apiService.call(CHAT.SESSION(sessionId), {
      query: sharedAccess ? { share_id: sharedAccess.shareId } : {},
    });
    if (!isLatest() || !isSameSpace()) return;
    upsertSessionInSpace(sharedAccess ? spaceId : session.space_id, session);
  }
  showSession(spaceId, sessionId);
  await loadSessionMessages(sessionId);
}

/** A new task takes the place of the session on screen. Its session begins with the first message. */
export function startDraftSessionForSpace(
  spaceId: string,
  isForeground: boolean,
  options: { draftScopeKey?: string } & Omit<DraftContext, "projectId"> = {},
): void {
  const { draftScopeKey: scopeKey = draftScopeKey(spaceId), ...context } = options;
  if (isForeground) selections.cancel();
  useDraftMessageStore.getState().ensureDraftMessage(scopeKey, context);
  useChatStore.getState().setDraftForSpace(spaceId, scopeKey);
  setCurrentSession(spaceId, null, isForeground);
}

/** Puts a session that the window knows on screen, in place of a draft or another one. */
export function showSession(spaceId: string, sessionId: string): void {
  useChatStore.getState().setDraftForSpace(spaceId, null);
  setCurrentSession(spaceId, sessionId, true);
}

/**
 * Whoever has gone to another space meanwhile keeps what they see there. An archived session, and one that an automation
 * has begun, stands in its list only as long as it is on screen.
 */
function setCurrentSession(spaceId: string, sessionId: string | null, isForeground: boolean): void {
  const store = useChatStore.getState();
  const left = store.currentSessionIdBySpaceId[spaceId];
  const { selectedSpace } = useSpaceStore.getState();
  const isShown = !selectedSpace || selectedSpace.id === spaceId;
  store.setCurrentSessionForSpace(spaceId, sessionId, isForeground && isShown);
  const leftSession = left && left !== sessionId ? store.getSessionById(left) : undefined;
  if (leftSession && (leftSession.status === "archived" || isOfNoList(leftSession)))
    store.removeSessionFromSpace(spaceId, leftSession.id);
}

export interface EnsuredSession {
  sessionId: string;
  mode: "existing" | "created";
}

const creations = new Map<string, Promise<EnsuredSession>>();

/**
 * The session that the space's next message goes to. For a new task one is made, with the agent, mode and model that
 * were chosen for it; `showSession` brings it on screen, once text, files and tabs of the draft have moved over. A
 * second call joins the first, and a try after a lost answer gets the same session.
 */
export function ensureSessionForSpace(spaceId: string, organizationId: string): Promise<EnsuredSession> {
  const running = creations.get(spaceId);
  if (running) return running;
  const { currentSessionId, currentSessionIdBySpaceId, draftSessionBySpaceId } = useChatStore.getState();
  const draftScope = draftSessionBySpaceId[spaceId]?.draftScopeKey ?? draftScopeKey(spaceId);
  if (currentSessionId && currentSessionIdBySpaceId[spaceId] === currentSessionId)
    return Promise.resolve({ sessionId: currentSessionId, mode: "existing" });

  const draft = useDraftMessageStore.getState().ensureDraftMessage(draftScope, { organizationId });
  const creation = createFromDraft(spaceId, organizationId, draft).finally(() => {
    if (creations.get(spaceId) === creation) creations.delete(spaceId);
  });
  creations.set(spaceId, creation);
  return creation;
}

async function createFromDraft(
  spaceId: string,
  organizationId: string,
  draft: DraftMessage,
): Promise<EnsuredSession> {
  const isSameAccount = watchAccount();
  const modelId = modelFor(draft.modelId, draft.agentId)?.id ?? null;
  const session = await apiService.call(CHAT.QUICK_START, {
    body: {
      organization_id: organizationId,
      agent_id: draft.agentId ?? selectedAgentOf(organizationId),
      model_id: isDeviceModel(modelId) ? null : modelId,
      workspace_id: draft.executionWorkspaceId ?? spaceId,
      draft_message_id: draft.draftMessageId,
    },
  });
  if (!isSameAccount()) throw new Error("The account has ended.");
  const { upsertSessionInSpace, messagesBySessionId, applyLoadedMessages } = useChatStore.getState();
  noteListChange();
  keepSessionModel(session.id, modelId);
  upsertSessionInSpace(spaceId, session);
  // there is nothing to load; a message that comes first must not be taken for the whole
  if (!messagesBySessionId[session.id] && !session.message_count) applyLoadedMessages(session.id, [], false);
  await applyDraftToSession(draft.draftScopeKey, session);
  return { sessionId: session.id, mode: "created" };
}

/** Right after a switch it may still be the one of the last organisation; the server then takes its default one. */
function selectedAgentOf(organizationId: string): string | null {
  const { selectedAgent } = useAgentStore.getState();
  return selectedAgent?.organization_id === organizationId ? selectedAgent.id : null;
}

/** Answers a question that says whether the workbench is still in this space. */
function watchSpace(): () => boolean {
  const selectedId = () => useSpaceStore.getState().selectedSpace?.id;
  const before = selectedId();
  return () => selectedId() === before;
}

/*
 * Carries the agent, mode, context tier and model parameters chosen in a draft over to the session
 * made from it. Each group goes out in its own request, one after the other, and each answer
 * enters the session caches before the next begins. The draft is forgotten last, so a request that
 * throws leaves it in place for another try.
 */
import { CHAT, type ChatSession } from "#protocol/api/chat.ts";
import { isDeviceModel } from "#protocol/host/openaiCodex.ts";
import { modelIdOf } from "#src/chat/runtime/deviceModels.ts";
import { approvalLimitOf } from "#src/chat/runtime/approvalLimits.ts";
import { handApprovalModeOver } from "#src/chat/runtime/useApprovalModeStore.ts";
import { restoreModelScopedParams } from "#src/chat/runtime/thinking.ts";
import { modeHabit, readStoredModelParamOverrides } from "#src/chat/runtime/useModelHabitsStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import { useDraftMessageStore } from "./useDraftMessageStore.ts";

/**
 * Gives a new session what was chosen for the draft that it comes from, also while it was being made. The draft is
 * over then; one that could not be handed over stays, and the next try finds the same session.
 */
export async function applyDraftToSession(scopeKey: string, session: ChatSession): Promise<void> {
  const draft = useDraftMessageStore.getState().draftMessages[scopeKey];
  if (!draft) return;
  const { agentId, contextTierId } = draft;
  const { agent_id } = session;
  // The draft's own mode wins; otherwise the habit counts, looked up for the draft's agent before
  // the session's.
  const mode = draft.mode ?? modeHabit(agentId ?? agent_id);
  const modelId = modelIdOf(session);
  const habit = modelId
    ? restoreModelScopedParams(null, modelId, readStoredModelParamOverrides(agentId ?? agent_id, modelId))
    : null;
  const modelParamOverrides = draft.modelParamOverrides ?? habit;
  const { updateSessionInCaches } = useChatStore.getState();

  // Only differences are sent. A session without a mode counts as "agent", so a draft in mode
  // "agent" with the same agent leaves this empty, and no request is made.
  const changes = {
    ...(agentId && agentId !== session.agent_id && { agent_id: agentId }),
    ...(mode !== (session.agent_mode ?? "agent") && { agent_mode: mode }),
  };
  if (Object.keys(changes).length > 0)
    updateSessionInCaches(
      session.id,
      await apiService.call(CHAT.UPDATE(session.id), { method: "PUT", body: changes }),
    );
  if (contextTierId)
    updateSessionInCaches(
      session.id,
      await apiService.call(CHAT.CONTEXT_TIER(session.id), {
        method: "PUT",
        body: { context_tier_id: contextTierId },
      }),
    );
  // For a device model the parameters go into the local caches only, without a request to the
  // server.
  if (modelParamOverrides && isDeviceModel(modelId))
    updateSessionInCaches(session.id, { model_param_overrides: modelParamOverrides });
  else if (modelParamOverrides)
    updateSessionInCaches(
      session.id,
      await apiService.call(CHAT.MODEL_PARAMS(session.id), {
        method: "PUT",
        body: { model_param_overrides: modelParamOverrides },
      }),
    );
  handApprovalModeOver(session.id, approvalLimitOf(session.workspace_id ?? session.space_id));
  useDraftMessageStore.getState().forgetDraftMessage(scopeKey);
}

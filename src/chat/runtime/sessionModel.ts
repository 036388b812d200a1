import type { ModelParamOverrides } from "#protocol/agent/operations.ts";
import { CHAT, type ChatSession, type SessionModel } from "#protocol/api/chat.ts";
import { isDeviceModel } from "#protocol/host/openaiCodex.ts";
import { norvane } from "#src/bridge/host.ts";
import { apiService } from "#src/services/api.ts";
import { keyedQueue } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { clearCapabilityBanners } from "./capabilityBanners.ts";
import { keepSessionModel, leavePlan, modelIdOf, planElsewhere } from "./deviceModels.ts";
import { type ModelParamChange, restoreModelScopedParams, mergeModelParamOverrides } from "./thinking.ts";
import { useChatStore } from "./useChatStore.ts";
import { readStoredModelParamOverrides } from "./useModelHabitsStore.ts";

/**
 * With which model a conversation goes on, and how that one thinks. A choice holds at once and is taken back when the
 * server refuses it; then these fail. Whatever was chosen last is what stays.
 */

const log = createLogger("SessionModel");
const requests = keyedQueue();

interface Pending {
  /** How many choices are on their way. */
  count: number;
  /** What the server has said last. */
  confirmed: SessionModel;
  /** Goes back to the person's plan, as long as the server has accepted no other model. */
  goBack: (() => void) | undefined;
}

const pending = new Map<string, Pending>();

export function switchModel(sessionId: string, modelId: string): Promise<void> {
  const { current_model_id, model_param_overrides } = modelOf(sessionId);
  const current = planElsewhere(sessionId)?.id ?? modelIdOf({ id: sessionId, current_model_id });
  if (current === modelId) return Promise.resolve();
  const agentId = useChatStore.getState().getSessionById(sessionId)?.agent_id;
  const overrides = restoreModelScopedParams(
    model_param_overrides,
    modelId,
    readStoredModelParamOverrides(agentId, modelId),
  );
  if (isDeviceModel(modelId)) return switchToDeviceModel(sessionId, modelId, overrides);
  const goBack = leavePlan(sessionId);
  // the server has kept it all the while
  if (current_model_id === modelId) {
    write(sessionId, { current_model_id, model_param_overrides: overrides });
    return Promise.resolve();
  }
  const chosen = { current_model_id: modelId, context_tier_id: null, model_param_overrides: overrides };
  const body = { model_id: modelId, model_param_overrides: overrides };
  const tellServer = () => apiService.call(CHAT.MODEL(sessionId), { method: "PUT", body });
  return choose(sessionId, chosen, tellServer, goBack);
}

/** Goes on with a model of this device. The server hears nothing of it. */
async function switchToDeviceModel(
  sessionId: string,
  modelId: string,
  model_param_overrides: ModelParamOverrides | null,
): Promise<void> {
  if (!(await norvane()?.openaiCodex?.getStatus?.())?.connected)
    throw new Error(
      i18n.t("chat:model.signInToPlan", "请先在「订阅套餐」中登录 ChatGPT，才能使用 Codex 模型。"),
    );
  leavePlan(sessionId);
  keepSessionModel(sessionId, modelId);
  write(sessionId, { model_param_overrides });
  clearCapabilityBanners(sessionId, modelId);
}

export function setModelParamOverride(
  sessionId: string,
  modelId: string,
  choice: ModelParamChange,
): Promise<void> {
  const model_param_overrides = mergeModelParamOverrides(
    modelOf(sessionId).model_param_overrides,
    modelId,
    choice,
  );
  const body = { model_param_overrides };
  if (isDeviceModel(modelId)) {
    write(sessionId, body);
    return Promise.resolve();
  }
  return choose(sessionId, body, () =>
    apiService.call(CHAT.MODEL_PARAMS(sessionId), { method: "PUT", body }),
  );
}

/** Takes over the model that another window or device has chosen. What was chosen here since then counts more. */
export function applySessionModelEvent(sessionId: string, model: SessionModel): void {
  const own = pending.get(sessionId);
  if (own) own.confirmed = model;
  else write(sessionId, model);
}

/** The host's agents read there how to think. It forgets with its end, so that each run tells it anew. */
export async function syncModelParamOverridesToHost(sessionId: string): Promise<void> {
  const { model_param_overrides = null } = modelOf(sessionId);
  try {
    await norvane()?.agentEngine?.setSessionModelParamOverrides?.(sessionId, model_param_overrides);
  } catch (error) {
    log.warn("the host does not know how the model shall think", error);
  }
}

async function choose(
  sessionId: string,
  choice: Partial<SessionModel>,
  tellServer: () => Promise<SessionModel>,
  goBack?: () => void,
): Promise<void> {
  const own = pending.get(sessionId) ?? { count: 0, confirmed: modelOf(sessionId), goBack };
  own.goBack ??= goBack;
  own.count++;
  pending.set(sessionId, own);
  const isSameAccount = watchAccount();
  write(sessionId, choice);
  try {
    own.confirmed = await requests(sessionId, tellServer);
    if (choice.current_model_id) own.goBack = undefined;
  } finally {
    own.count--;
    if (own.count === 0) pending.delete(sessionId);
    if (own.count === 0 && isSameAccount()) {
      own.goBack?.();
      write(sessionId, own.confirmed);
    }
  }
}

function write(sessionId: string, model: Partial<SessionModel>): void {
  useChatStore.getState().updateSessionInCaches(sessionId, model);
  if (model.current_model_id) clearCapabilityBanners(sessionId, model.current_model_id);
  void syncModelParamOverridesToHost(sessionId);
}

function modelOf(sessionId: string): SessionModel {
  const session: Partial<ChatSession> = useChatStore.getState().getSessionById(sessionId) ?? {};
  const { current_model_id = null, context_tier_id = null, model_param_overrides = null } = session;
  return { current_model_id, context_tier_id, model_param_overrides };
}

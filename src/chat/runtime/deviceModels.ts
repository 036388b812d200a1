import { create } from "zustand";
import { persist } from "zustand/middleware";
import type { ChatSession } from "#protocol/api/chat.ts";
import { type CatalogModel, DEFAULT_EFFORT } from "#protocol/api/llm.ts";
import {
  type CodexModel,
  DEVICE_MODEL_WINDOW,
  deviceModelName,
  isDeviceModel,
} from "#protocol/host/openaiCodex.ts";
import { norvane } from "#src/bridge/host.ts";
import { buildEnvironment } from "#src/services/buildEnvironment.ts";
import { type ById, without } from "#src/services/byId.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { PERSIST_KEYS, shareBetweenWindows, withPersistSafety } from "#src/services/persist.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { belongsElsewhere } from "./elsewhere.ts";
import { useChatStore } from "./useChatStore.ts";

/**
 * Models that answer on this computer alone, with the person's own ChatGPT plan. No server knows them, so that what is
 * chosen among them is kept here.
 */

interface DeviceModelChoices {
  /** The models of this device with which conversations go on. */
  bySession: ById<{ modelId: string; updatedAt: number }>;
  /** The device's model for new tasks, and for subagents, by organisation: it counts before what the server has. */
  main: ById<string>;
  subagents: ById<string>;
  /**
   * For each conversation on another device, the answer of a plan there after which the person has chosen another model
   * here.
   */
  leftPlans: ById<string>;
}

const MOST_SESSIONS = 200;
const log = createLogger("DeviceModels");

export const useDeviceModels = create<DeviceModelChoices>()(
  persist(
    (): DeviceModelChoices => ({ bySession: {}, main: {}, subagents: {}, leftPlans: {} }),
    withPersistSafety<DeviceModelChoices>({ name: PERSIST_KEYS.deviceModels, version: 1 }),
  ),
);
registerStoreReset("device-models", useDeviceModels);
shareBetweenWindows(useDeviceModels);

/** Whether people can sign in with their plan, as whoever runs this installation decides. */
export const IS_PLAN_OFFERED = buildEnvironment.BUILD_ENABLE_OPENAI_CODEX_BYOK_UI === "true";

/** The models of the person's plan; none where nobody is signed in, or the host doesn't say. */
export async function readDeviceModels(): Promise<CatalogModel[]> {
  if (!IS_PLAN_OFFERED) return [];
  try {
    const status = await norvane()?.openaiCodex?.getStatus?.();
    return status?.connected ? status.models.map(buildLocalCodexModel) : [];
  } catch (error) {
    log.warn("读取 ChatGPT Codex 本机登录状态失败:", error);
    return [];
  }
}

const buildLocalCodexModel = ({ id, displayName }: CodexModel): CatalogModel => ({
  id,
  name: id,
  model_name: id,
  display_name: displayName,
  provider: "openai-codex",
  provider_id: "openai-codex",
  provider_display_name: "OpenAI Codex / ChatGPT",
  provider_scope: "user",
  description: i18n.t("chat:model.planDescription", "使用已登录的 ChatGPT 订阅套餐运行"),
  max_tokens: DEVICE_MODEL_WINDOW,
  context_window_tokens: DEVICE_MODEL_WINDOW,
  max_output_tokens: null,
  supports_streaming: true,
  supports_vision: true,
  supports_function_calling: true,
  supports_reasoning: true,
  cost_per_1k_tokens: 0,
  billing_type: "chatgpt_subscription",
  is_local: false,
  is_default: false,
  runtime_controls: [],
  runtime_profile: {
    thinking: {
      supported: true,
      effort_levels: ["low", "medium", "high", "xhigh"],
      off_supported: false,
      default_effort: DEFAULT_EFFORT,
    },
  },
});

/** The model with which a conversation goes on. */
export const modelIdOf = ({ id, current_model_id }: Pick<ChatSession, "id" | "current_model_id">) =>
  useDeviceModels.getState().bySession[id]?.modelId ?? current_model_id;

/**
 * A conversation that answers with the person's plan on another device goes on so there, whoever writes from here: else
 * their organisation would pay.
 */
export function planElsewhere(sessionId: string): CatalogModel | undefined {
  const answer = lastAnswerOf(sessionId);
  const isPlan = isDeviceModel(answer?.model_id) && belongsElsewhere(sessionId);
  if (!isPlan || useDeviceModels.getState().leftPlans[sessionId] === answer!.id) return undefined;
  return modelOfPlan(answer!.model_id!);
}

/**
 * The person has chosen another model than that of their plan, here or elsewhere. The answer goes back to the plan, should
 * that model be refused.
 */
export function leavePlan(sessionId: string): () => void {
  const { bySession, leftPlans } = useDeviceModels.getState();
  const own = bySession[sessionId];
  const answerId = planElsewhere(sessionId) && lastAnswerOf(sessionId)?.id;
  if (own) useDeviceModels.setState({ bySession: without(bySession, sessionId) });
  if (answerId) {
    const others = Object.entries(without(leftPlans, sessionId)).slice(1 - MOST_SESSIONS);
    useDeviceModels.setState({ leftPlans: Object.fromEntries([...others, [sessionId, answerId]]) });
  }
  return () => {
    const now = useDeviceModels.getState();
    // somebody may have chosen another one of this computer meanwhile
    if (own && !now.bySession[sessionId])
      useDeviceModels.setState({ bySession: { ...now.bySession, [sessionId]: own } });
    if (answerId) useDeviceModels.setState({ leftPlans: without(now.leftPlans, sessionId) });
  };
}

const lastAnswerOf = (sessionId: string) =>
  useChatStore.getState().messagesBySessionId[sessionId]?.findLast(({ model_id }) => model_id);

/** The plans' models, kept so that screens know them again. */
const plans = new Map<string, CatalogModel>();
function modelOfPlan(id: string): CatalogModel {
  const model = plans.get(id) ?? buildLocalCodexModel({ id, displayName: deviceModelName(id) });
  plans.set(id, model);
  return model;
}

/** Anything but a model of this computer leaves the conversation to what its server knows. */
export function keepSessionModel(sessionId: string, modelId: string | null | undefined): void {
  const { bySession } = useDeviceModels.getState();
  if (!isDeviceModel(modelId)) {
    if (bySession[sessionId]) useDeviceModels.setState({ bySession: without(bySession, sessionId) });
    return;
  }
  const next = Object.entries({ ...bySession, [sessionId]: { modelId, updatedAt: Date.now() } });
  next.sort(([, one], [, other]) => other.updatedAt - one.updatedAt);
  useDeviceModels.setState({ bySession: Object.fromEntries(next.slice(0, MOST_SESSIONS)) });
}

/** Prefers a model of this device for all new tasks of the organisation, or its subagents; anything else ends that. */
export function preferDeviceModel(
  kind: "main" | "subagents",
  organizationId: string,
  modelId: string | null | undefined,
): void {
  const standing = useDeviceModels.getState()[kind];
  const next = isDeviceModel(modelId)
    ? { ...standing, [organizationId]: modelId }
    : without(standing, organizationId);
  useDeviceModels.setState({ [kind]: next });
}

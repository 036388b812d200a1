/*
 * Tells which model and answer settings the next message uses, and changes them. In a conversation
 * they belong to the session; in a new task they sit in the draft under its scope key. The hook
 * subscribes to the stores for rendering, while the two choosing functions read them once, split
 * the same way. Both change the session or draft first and record the choice for later tasks
 * afterwards, so a failed change leaves no trace there.
 */
import type { ModelParamOverrides } from "#protocol/agent/operations.ts";
import type { CatalogModel } from "#protocol/api/llm.ts";
import { isDeviceModel } from "#protocol/host/openaiCodex.ts";
import {
  modelIdOf,
  planElsewhere,
  preferDeviceModel,
  useDeviceModels,
} from "#src/chat/runtime/deviceModels.ts";
import { setModelParamOverride, switchModel } from "#src/chat/runtime/sessionModel.ts";
import {
  type ModelParamChange,
  restoreModelScopedParams,
  mergeModelParamOverrides,
} from "#src/chat/runtime/thinking.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { readStoredModelParamOverrides, keepHabit, useHabit } from "#src/chat/runtime/useModelHabitsStore.ts";
import { modelFor, useModelFor, useModelStore } from "#src/chat/runtime/useModelStore.ts";
import { useDraftMessageStore } from "#src/chat/sessions/useDraftMessageStore.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { toast } from "#src/ui/toast.tsx";

/** Where a message is written: in a conversation, or in a new task, which has no session yet. */
export interface WritingPlace {
  /**
   * Finds the draft; the code here reads it just while sessionId is null.
   */
  scopeKey: string;
  sessionId: string | null;
}

interface TurnModel {
  model: CatalogModel | undefined;
  overrides: ModelParamOverrides | null;
}

const log = createLogger("ModelChoice");

/** The model that the next message goes to. */
export function useTurnModel({ scopeKey, sessionId }: WritingPlace): TurnModel {
  const session = useChatStore((state) => (sessionId ? state.getSessionById(sessionId) : undefined));
  // Not looked up when there is a session id, so a session that isn't loaded leaves both session
  // and draft undefined.
  const draft = useDraftMessageStore((state) => (sessionId ? undefined : state.draftMessages[scopeKey]));
  const selectedAgentId = useAgentStore((state) => state.selectedAgent?.id);
  const agentId = session ? session.agent_id : draft?.agentId;
  // A model id kept on this device for the session goes before the session's own current_model_id
  // below.
  const here = useDeviceModels(({ bySession }) => bySession[sessionId ?? ""]?.modelId);
  const own = useModelFor(session ? (here ?? session.current_model_id) : draft?.modelId, agentId);
  // The value is dropped on purpose: the call makes the component render again when leftPlans
  // changes. The selector on the next line listens to the chat store and wouldn't notice.
  useDeviceModels(({ leftPlans }) => leftPlans[sessionId ?? ""]);
  const model = useChatStore(() => (sessionId ? planElsewhere(sessionId) : undefined)) ?? own;
  const habit = useHabit(agentId ?? selectedAgentId, model?.id);
  // The habit fills in for a draft alone; a session without overrides gives null. As `??` passes
  // over just null and undefined, a draft with `{}` keeps it and the habit is not consulted.
  return {
    model,
    overrides: (session ? session.model_param_overrides : (draft?.modelParamOverrides ?? habit)) ?? null,
  };
}

/** Chooses the model for the next messages. The next new task with the same agent begins with it, too. */
export async function chooseModel(place: WritingPlace, modelId: string): Promise<void> {
  // Taken before the change, as the draft's current overrides go into the ones restored for the
  // new model.
  const { agentId, overrides } = chosenAt(place);
  if (place.sessionId) {
    if (!(await isDone(switchModel(place.sessionId, modelId)))) return;
  } else
    useDraftMessageStore.getState().changeDraftMessage(place.scopeKey, {
      modelId,
      modelParamOverrides:
        restoreModelScopedParams(overrides, modelId, readStoredModelParamOverrides(agentId, modelId)) ?? {},
    });
  // Reached after a successful switch or a changed draft. A device model is not stored as the
  // agent's preferred model.
  const organizationId = useModelStore.getState().loadedOrganizationId;
  if (organizationId) preferDeviceModel("main", organizationId, modelId);
  if (agentId && !isDeviceModel(modelId)) useAgentStore.getState().setPreferredModel(agentId, modelId);
}

/** The next new task with this agent and model begins with it, too. */
export async function chooseAnswers(place: WritingPlace, choice: ModelParamChange): Promise<void> {
  const { chosenId, agentId, overrides } = chosenAt(place);
  // Overrides are filed by model id, so without a model there is nothing to file them under.
  const model = modelFor(chosenId, agentId);
  if (!model) return;
  const isNew = place.sessionId === null;
  const usual = isNew
    ? restoreModelScopedParams(null, model.id, readStoredModelParamOverrides(agentId, model.id))
    : null;
  // Computed for a session too, though the session is sent the bare choice: there the result
  // serves the habit at the end.
  const chosen = mergeModelParamOverrides(overrides ?? usual, model.id, choice);
  if (place.sessionId) {
    if (!(await isDone(setModelParamOverride(place.sessionId, model.id, choice)))) return;
  } else useDraftMessageStore.getState().changeDraftMessage(place.scopeKey, { modelParamOverrides: chosen });
  // The assertions rest on the merge having put an entry for this model id into by_model.
  if (agentId) keepHabit(agentId, model.id, chosen.by_model![model.id]!);
}

/**
 * Reads the stores without subscribing, for use in event handlers. Without an agent in the session
 * or draft, the selected agent counts.
 */
function chosenAt({ scopeKey, sessionId }: WritingPlace) {
  const session = sessionId ? useChatStore.getState().getSessionById(sessionId) : undefined;
  const draft = sessionId ? undefined : useDraftMessageStore.getState().draftMessages[scopeKey];
  return {
    chosenId: session ? modelIdOf(session) : draft?.modelId,
    agentId: (session ? session.agent_id : draft?.agentId) ?? useAgentStore.getState().selectedAgent?.id,
    overrides: session ? session.model_param_overrides : draft?.modelParamOverrides,
  };
}

/**
 * Turns a rejection into a log entry, a toast and false, so callers can stop with a plain `if`.
 */
async function isDone(change: Promise<void>): Promise<boolean> {
  try {
    await change;
    return true;
  } catch (error) {
    log.error("a conversation keeps its model:", error);
    toast.error(failureText(error, i18n.t("chat:panel.modelSwitchFailed", "切换模型失败")));
    return false;
  }
}

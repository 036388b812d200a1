import { create } from "zustand";
import { persist } from "zustand/middleware";
import type { AgentMode, ModelChoices } from "#protocol/agent/operations.ts";
import type { ById } from "#src/services/byId.ts";
import { PERSIST_KEYS, shareBetweenWindows, withPersistSafety } from "#src/services/persist.ts";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";

interface ModelHabits {
  byAgentAndModel: ById<ModelChoices>;
  modeByAgent: ById<AgentMode>;
}

/**
 * How each model was told to answer last, by the agent that it worked for, and which mode the person chose for the
 * agent's last new task: the next one begins likewise.
 */
const useModelHabitsStore = create<ModelHabits>()(
  persist(
    (): ModelHabits => ({ byAgentAndModel: {}, modeByAgent: {} }),
    withPersistSafety<ModelHabits>({ name: PERSIST_KEYS.modelHabits, version: 1 }),
  ),
);

registerStoreReset("model-habits", useModelHabitsStore);
shareBetweenWindows(useModelHabitsStore);

/**
 * The modes as this window found them and has changed them: a choice in another one changes no task that is begun here.
 */
const useModesHere = create<ById<AgentMode>>(() => useModelHabitsStore.getState().modeByAgent);
registerResetAction("mode-habits", "reset", () => useModesHere.setState({}, true));

type Id = string | null | undefined;

export const readStoredModelParamOverrides = (agentId: Id, modelId: Id): ModelChoices | undefined =>
  useModelHabitsStore.getState().byAgentAndModel[keyOf(agentId, modelId)];

/** The same for a screen. */
export const useHabit = (agentId: Id, modelId: Id): ModelChoices | undefined =>
  useModelHabitsStore(({ byAgentAndModel }) => byAgentAndModel[keyOf(agentId, modelId)]);

export function keepHabit(agentId: string, modelId: string, choices: ModelChoices): void {
  useModelHabitsStore.setState(({ byAgentAndModel }) => ({
    byAgentAndModel: { ...byAgentAndModel, [keyOf(agentId, modelId)]: choices },
  }));
}

export const modeHabit = (agentId: Id): AgentMode => useModesHere.getState()[agentId ?? ""] ?? USUAL_MODE;

/** The same for a screen. */
export const useModeHabit = (agentId: Id): AgentMode =>
  useModesHere((modes) => modes[agentId ?? ""] ?? USUAL_MODE);

/** Keeps an agent's mode for its next tasks. Whom an agent leads is chosen for each task anew. */
export function keepModeHabit(agentId: string, mode: AgentMode): void {
  if (mode === "group") return;
  useModesHere.setState({ [agentId]: mode });
  useModelHabitsStore.setState(({ modeByAgent }) => ({ modeByAgent: { ...modeByAgent, [agentId]: mode } }));
}

const USUAL_MODE: AgentMode = "agent";

const keyOf = (agentId: Id, modelId: Id) => `${agentId ?? ""} ${modelId ?? ""}`;

import { create } from "zustand";
import { persist } from "zustand/middleware";
import type { ModelChoices } from "#protocol/agent/operations.ts";
import type { ById } from "#src/services/byId.ts";
import { PERSIST_KEYS, shareBetweenWindows, withPersistSafety } from "#src/services/persist.ts";
import { registerStoreReset } from "#src/services/resets.ts";

interface ModelHabits {
  byAgentAndModel: ById<ModelChoices>;
}

/** How each model was told to answer last, by the agent that it worked for: the next task begins with it. */
const useModelHabitsStore = create<ModelHabits>()(
  persist(
    (): ModelHabits => ({ byAgentAndModel: {} }),
    withPersistSafety<ModelHabits>({ name: PERSIST_KEYS.modelHabits, version: 1 }),
  ),
);

registerStoreReset("model-habits", useModelHabitsStore);
shareBetweenWindows(useModelHabitsStore);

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

const keyOf = (agentId: Id, modelId: Id) => `${agentId ?? ""} ${modelId ?? ""}`;

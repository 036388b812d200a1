import { MAX_NIMLET_VARIABLES, NIMLET } from "#protocol/api/nimlet.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { findInstance } from "./instances.ts";

const log = createLogger("NimletVariables");
const SETTLE_MS = 500;

interface Kept {
  variables: Readonly<Record<string, unknown>>;
  saving?: ReturnType<typeof setTimeout>;
}

/** What Nimlets keep for themselves, ahead of the server. */
const kept = new Map<string, Kept>();

registerResetAction("nimlet-variables", "reset", () => {
  for (const { saving } of kept.values()) clearTimeout(saving);
  kept.clear();
});

export const variablesOf = (instanceId: string): Readonly<Record<string, unknown>> =>
  kept.get(instanceId)?.variables ?? findInstance(instanceId)?.variables ?? {};

/** Fails when that is more than a Nimlet may keep. */
export function setVariable(instanceId: string, name: string, value: unknown): void {
  const variables = { ...variablesOf(instanceId), [name]: value };
  if (JSON.stringify(variables).length > MAX_NIMLET_VARIABLES) throw new Error("This Nimlet keeps too much.");
  clearTimeout(kept.get(instanceId)?.saving);
  kept.set(instanceId, { variables, saving: setTimeout(() => void save(instanceId), SETTLE_MS) });
}

async function save(instanceId: string): Promise<void> {
  const { variables } = kept.get(instanceId) ?? {};
  if (!variables) return;
  await apiService
    .call(NIMLET.UPDATE_INSTANCE(instanceId), { method: "PUT", body: { variables } })
    .catch((error) => log.warn("variables aren't saved:", error));
}

import { create } from "zustand";
import { changePreset } from "#src/chat/runtime/addPreset.ts";
import type { ComposerPresetEntry } from "#src/chat/runtime/presets.ts";

/** How often each form could not be sent, by its instance. Nothing that goes along with it. */
const useRefusals = create<Partial<Record<string, number>>>(() => ({}));

export const useRefusalsOf = (instanceId: string): number => useRefusals((state) => state[instanceId] ?? 0);

/** Leads the person to what is missing or wrong in the form. */
export function showProblems(scopeKey: string, { instanceId }: ComposerPresetEntry): void {
  changePreset(scopeKey, instanceId, (preset) => ({ ...preset, collapsed: false }));
  useRefusals.setState((state) => ({ [instanceId]: (state[instanceId] ?? 0) + 1 }));
}

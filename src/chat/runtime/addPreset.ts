import { createLogger } from "#src/services/log.ts";
import { withPresetChanged } from "./composer/content.ts";
import { changeComposer, composerContent, useComposerStore } from "./composerState.ts";
import { type ComposerPresetEntry, isUntouched, newPreset, type PresetActivation } from "./presets.ts";

const log = createLogger("ComposerPreset");

/** Puts a form above the words of a composer. What somebody has filled into another one there is kept beside it. */
export function addPreset(scopeKey: string, activation: PresetActivation): void {
  const preset = newPreset(activation);
  if (!preset) return log.warn("nobody has registered this preset:", activation.presetId);
  changeComposer(scopeKey, (content) => {
    const { preset: before, returned } = content;
    const kept = { text: "", attachments: [], contextRefs: [], preset: before };
    return { ...content, preset, returned: before && !isUntouched(before) ? [...returned, kept] : returned };
  });
}

export const removePreset = (scopeKey: string): void => changeComposer(scopeKey, { preset: undefined });

/** Wherever it stands by now: a file may arrive after its new task has become a conversation. */
export function changePreset(
  scopeKey: string,
  instanceId: string,
  change: (preset: ComposerPresetEntry) => ComposerPresetEntry,
): void {
  for (const key of [scopeKey, ...Object.keys(useComposerStore.getState().byScope)]) {
    const before = composerContent(key);
    changeComposer(key, (content) => withPresetChanged(content, instanceId, change));
    if (composerContent(key) !== before) return;
  }
}

import { createLogger } from "#src/services/log.ts";
import { changeComposer } from "./composerState.ts";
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

/** Unless another one stands there by now. */
export const changePreset = (
  scopeKey: string,
  instanceId: string,
  change: (preset: ComposerPresetEntry) => ComposerPresetEntry,
): void =>
  changeComposer(scopeKey, (content) =>
    content.preset?.instanceId === instanceId ? { ...content, preset: change(content.preset) } : content,
  );

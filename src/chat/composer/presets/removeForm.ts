import { removePreset } from "#src/chat/runtime/addPreset.ts";
import { composerContent } from "#src/chat/runtime/composerState.ts";
import { isExpertForm } from "#src/chat/runtime/experts.ts";
import { type ComposerPresetEntry, isUntouched } from "#src/chat/runtime/presets.ts";
import { writeBehind } from "../focusComposer.ts";
import { wordsOf } from "./renderQuickUseTemplate.ts";

/** What people have written into the form of an expert. */
export const wordsInForm = ({ state }: ComposerPresetEntry): string =>
  [state["request"], state["background"]].map(wordsOf).filter(Boolean).join("\n\n");

/** Takes the form away that stands above the composer's words, and puts these behind them. */
export function removeForm(scopeKey: string, kept: string): void {
  removePreset(scopeKey);
  if (kept) writeBehind(scopeKey, kept);
}

/** Takes a form away as another expert takes over: it would confuse both, but not what was written there. */
export function removeExpertForm(scopeKey: string): void {
  const { preset } = composerContent(scopeKey);
  if (preset && isExpertForm(preset.presetId))
    removeForm(scopeKey, isUntouched(preset) ? "" : wordsInForm(preset));
}

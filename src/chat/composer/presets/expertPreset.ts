import type { ActivePreset, ComposerPresetDescriptor } from "#src/chat/runtime/presets.ts";
import { wordsOf } from "./fillTemplate.ts";

const TEACHER = "expert.teacher.";

/** Of a form that helps people to tell an expert what they need: their words outlive it. */
export const keptWords = ({ presetId, state }: ActivePreset): string =>
  presetId.startsWith(TEACHER)
    ? [state["request"], state["background"]].map(wordsOf).filter(Boolean).join("\n\n")
    : "";

export type { ComposerPresetDescriptor };

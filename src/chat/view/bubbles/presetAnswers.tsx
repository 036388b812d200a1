import type { ReactNode } from "react";
import type { ComposerPresetEntry } from "#src/chat/runtime/presets.ts";
import { answersInWords } from "../presetFields.ts";

interface PresetAnswersProps {
  preset: ComposerPresetEntry;
  children: (words: string) => ReactNode;
}

/** What somebody has filled into a form, for a message; loaded with the first one that was sent. */
export default function PresetAnswers({ preset, children }: PresetAnswersProps) {
  const words = answersInWords(preset);
  return words && children(words);
}

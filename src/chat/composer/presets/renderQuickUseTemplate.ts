import { isRecord } from "#src/bridge/values.ts";
import type { ComposerPresetField, PresetState } from "#src/chat/runtime/presets.ts";
import { listed } from "#src/services/phrases.ts";

/** A text between gaps, or the key of a gap. */
export type TemplatePiece = { words: string } | { key: string };

const GAP = /\{\{\s*(\w+)\s*\}\}/;

export const splitTemplate = (template: string): TemplatePiece[] =>
  template
    .split(GAP)
    .map((piece, place) => (place % 2 === 1 ? { key: piece } : { words: piece }))
    .filter((piece) => "key" in piece || piece.words !== "");

/** The words that the agent gets. A gap that nobody has filled says what belongs there. */
export const renderQuickUseTemplate = (
  template: string,
  variables: readonly ComposerPresetField[] = [],
  state: PresetState,
): string =>
  // in one pass: braces in what people write are theirs
  splitTemplate(template)
    .map((piece) => {
      if (!("key" in piece)) return piece.words;
      const { defaultValue, label } = variables.find(({ key }) => key === piece.key) ?? {};
      return wordsOf(state[piece.key]) || wordsOf(defaultValue) || label || piece.key;
    })
    .join("");

export function wordsOf(value: unknown): string {
  if (typeof value === "string") return value.trim();
  if (typeof value === "number" || typeof value === "boolean") return String(value);
  if (Array.isArray(value)) return listed(value.map(wordsOf).filter(Boolean));
  // a file goes along with the message, and is known there by its name
  return isRecord(value) ? wordsOf(value["filename"]) : "";
}

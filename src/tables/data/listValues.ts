import { choicesNamed } from "#protocol/tables/choiceColors.ts";
import type { CellValue, FieldChoice } from "#protocol/tables/model.ts";

/** The values of a cell, one by one. */
export const listOf = (value: CellValue | null | undefined): readonly unknown[] =>
  value === undefined || value === null || value === "" ? [] : Array.isArray(value) ? value : [value];

/**
 * A field's choices with those that stand only in this cell: somebody has just written them, or they are no longer
 * offered.
 */
export const withChosen = (choices: readonly FieldChoice[], chosen: readonly string[]): FieldChoice[] => [
  ...choices,
  ...choicesNamed(
    chosen.filter((one) => !choices.some(({ value }) => value === one)),
    choices,
  ),
];

/** Adds a choice or takes it away; of a single one, the same again leaves none. */
export function toggled(selected: readonly string[], id: string, isMultiple: boolean): string[] {
  if (selected.includes(id)) return selected.filter((one) => one !== id);
  return isMultiple ? [...selected, id] : [id];
}

export function chunksOf<Item>(items: readonly Item[], size: number): (readonly Item[])[] {
  const chunks = [];
  for (let from = 0; from < items.length; from += size) chunks.push(items.slice(from, from + size));
  return chunks;
}

import { choicesNamed } from "#protocol/tables/choiceColors.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { CellValue } from "#protocol/tables/model.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import type { StoredField } from "../fields.ts";
import type { TableRow } from "../schema.ts";
import { changeSchema } from "./changeSchema.ts";
import { setSettings } from "./fieldRows.ts";

/** More at once is a text that landed in the wrong column. */
const MOST_NEW = 20;

/**
 * Pasted cells and agents bring values of their own. From then on people can choose them, and filter by them. To be called
 * within the transaction that writes the cells.
 */
export function offerNewChoices(
  backend: Backend,
  who: Actor,
  table: TableRow,
  fields: readonly StoredField[],
  records: readonly (ReadonlyMap<string, CellValue | null> | undefined)[],
) {
  const learned = fields.flatMap((field) => {
    if (!HAS_CHOICES.has(field.field_type)) return [];
    const choices = Array.isArray(field.options.choices) ? field.options.choices : [];
    const known = new Set<unknown>(choices.map(({ value }) => value));
    const written = records.flatMap((cells): unknown => cells?.get(field.id) ?? []);
    const fresh = [...new Set(written)].filter(
      (value): value is string => typeof value === "string" && !known.has(value),
    );
    const fits = fresh.length <= MOST_NEW && choices.length + fresh.length <= TABLE_LIMITS.choices;
    return fresh.length > 0 && fits
      ? [{ field, choices: [...choices, ...choicesNamed(fresh, choices)] }]
      : [];
  });
  if (learned.length === 0) return;
  changeSchema(backend, who, table, "updated", () =>
    learned.map(({ field, choices }) => {
      setSettings(backend, field.id, { options: { ...field.options, choices } });
      return field.id;
    }),
  );
}

const HAS_CHOICES: ReadonlySet<string> = new Set(["select", "single_select", "multi_select"]);

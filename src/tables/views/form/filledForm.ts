import type { FormTableField } from "#protocol/api/form.ts";
import { applyFieldDefaultValues } from "#protocol/tables/defaults.ts";
import type { FormConfig } from "#protocol/tables/form.ts";
import { isRequiredInForm } from "#protocol/tables/form.ts";
import { isEmptyValue } from "#protocol/tables/rules.ts";
import { normalizeOpenableUrl } from "#src/tables/data/openableUrl.ts";
import { readEntered } from "#src/tables/data/readCellText.ts";
import { refusalText } from "#src/tables/data/refusalText.ts";

/** A form's values by field id: what was typed, or what a list has given. */
export type FormValues = Readonly<Record<string, unknown>>;

/** What stands in a form that nobody has touched. The moment and whoever fills it in, the table notes itself. */
export function startingValues(fields: readonly FormTableField[]): FormValues {
  const given = fields.filter(({ default_value }) => default_value?.mode === "literal");
  return applyFieldDefaultValues({}, given);
}

/** The cells of the new record, or what keeps it from being one, by field id. */
export function readForm(
  fields: readonly FormTableField[],
  config: FormConfig,
  values: FormValues,
  refusals: { required: string; noAddress: string },
): { cells: Record<string, unknown>; errors: Record<string, string> } {
  const cells: Record<string, unknown> = {};
  const errors: Record<string, string> = {};
  for (const field of fields) {
    const value = values[field.id];
    const isBlank = isEmptyValue(typeof value === "string" ? value.trim() : value);
    if (isBlank && isRequiredInForm(field, config)) errors[field.id] = refusals.required;
    // a table takes any text there, but who fills in a form can't come back to it
    if (!isBlank && field.field_type === "url" && !normalizeOpenableUrl(String(value)))
      errors[field.id] = refusals.noAddress;
    // what nobody has touched gets the table's own default
    if (!Object.hasOwn(values, field.id)) continue;
    const read = readEntered(field, isBlank ? null : value);
    if (read.valid) cells[field.id] = read.value;
    else errors[field.id] ??= refusalText(read);
  }
  return { cells, errors };
}

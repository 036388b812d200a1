/*
 * Appends one choice to a field's options, saves them through `updateField` and answers the new
 * choice's value once that has succeeded.
 */
import { newId } from "#protocol/ids.ts";
import { choicesNamed } from "#protocol/tables/choiceColors.ts";
import type { FieldChoice, TableField } from "#protocol/tables/model.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import { updateField } from "./fields.ts";
import type { TableSession } from "./types.ts";

/** One that somebody names while filling in a cell; answers its value. Says itself why it can't be made. */
export async function addChoice(session: TableSession, field: TableField, label: string): Promise<string> {
  const choices = Array.isArray(field.options.choices) ? field.options.choices : [];
  const added = newChoice(choices, label);
  // The choices are replaced as a whole, so the existing ones and the field's other options go
  // along.
  const options = { ...field.options, choices: [...choices, added] };
  try {
    await updateField(session, field.id, { options });
  } catch (error) {
    toast.error(failureText(error, i18n.t("table:field.updateFailed", "字段保存失败，请稍后重试")));
    // Thrown on after the notice, so that no caller goes on with a value that wasn't saved.
    throw error;
  }
  return added.value;
}

function newChoice(choices: readonly FieldChoice[], label: string): FieldChoice {
  // Compares values, not labels: if a choice labelled "Done" has the value "Open", a new "Open"
  // gets a fresh id as its value.
  const isTaken = choices.some(({ value }) => value === label);
  const [choice] = choicesNamed([label], choices);
  return isTaken ? { ...choice!, value: newId() } : choice!;
}

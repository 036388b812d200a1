import type { ComposerPresetEntry, ComposerPresetField, PresetState } from "#src/chat/runtime/presets.ts";
import { labelled, listed } from "#src/services/phrases.ts";
import { type FieldValues, filesIn, type FormField, readFields, shownFields } from "./formFields.tsx";

/** The part of a form's description that the fields of a question need. */
export const asFormFields = (fields: readonly ComposerPresetField[] = []): FormField[] =>
  readFields(
    fields.map(({ type, labelKey, defaultValue, validate, errorMessage, visibleWhen, options, ...rest }) => ({
      ...rest,
      type: type === "toggle" ? "switch" : type,
      label_key: labelKey,
      default: defaultValue,
      validation: validate,
      error_message: errorMessage,
      visible_when: visibleWhen,
      options: options?.map(({ value, label }) => ({ id: value, label })),
    })),
  );

/** All fields of a form that can be filled in now. */
export const activeFields = ({ form, activeAddonKeys }: ComposerPresetEntry): FormField[] => [
  ...asFormFields(form.variables),
  ...asFormFields(form.fields),
  ...(form.addons ?? [])
    .filter(({ key }) => activeAddonKeys.includes(key))
    .flatMap(({ fields }) => asFormFields(fields)),
];

/** A preset's state as values of fields: presets write nothing else into it. */
export const valuesIn = (state: PresetState): FieldValues => state as FieldValues;

/** A line for each answer, as people read it. */
export function answersInWords(preset: ComposerPresetEntry): string {
  const values = valuesIn(preset.state);
  const answers = shownFields(activeFields(preset), values).map((field) => {
    const value = values[field.key];
    const files = filesIn(value).map(({ filename }) => filename);
    const words = files.length > 0 ? files : [value].flat().map((entry) => labelOf(field, entry));
    return [field.label, listed(words.filter(Boolean))] as const;
  });
  return answers
    .filter(([, words]) => words)
    .map(([label, words]) => labelled(label, words))
    .join("\n");
}

const labelOf = ({ options }: FormField, value: unknown): string =>
  options.find(({ id }) => id === value)?.label ?? String(value ?? "");

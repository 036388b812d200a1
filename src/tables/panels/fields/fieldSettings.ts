import type { ResourceRole } from "#protocol/api/resource.ts";
import { normalizeCell } from "#protocol/tables/cells.ts";
import { classOfField, type FieldType, isSystemField } from "#protocol/tables/fieldTypes.ts";
import type { FieldChoice, FieldDefault, FieldOptions, TableField } from "#protocol/tables/model.ts";
import { normalizeValidationPattern, type ValidationRules } from "#protocol/tables/rules.ts";
import type { FieldSettings } from "#src/tables/data/fields.ts";

/** What the form of a field's settings holds. */
export interface FieldDraft {
  name: string;
  type: FieldType;
  options: FieldOptions;
  description: string;
  defaultValue: FieldDefault | null;
  rules: ValidationRules;
  /** The roles that see the field; empty: everybody does. */
  roles: readonly ResourceRole[];
}

export type FieldDraftProblem =
  | "nameMissing"
  | "nameTaken"
  | "sameChoices"
  | "tableMissing"
  | "pattern"
  | "default";

export const newFieldDraft = (type: FieldType = "text", name = ""): FieldDraft => ({
  name,
  type,
  options: {},
  description: "",
  defaultValue: null,
  rules: {},
  roles: [],
});

export const draftOfField = (field: TableField): FieldDraft => ({
  name: field.name,
  type: field.field_type,
  options: { ...field.options, ...choicesIn(field.options, (choice) => ({ ...choice, was: choice.value })) },
  description: field.description,
  defaultValue: field.default_value,
  rules: field.validation_rules ?? {},
  roles: field.visibility_roles,
});

/** A field's draft with another type. Only what means the same for that goes along. */
export function withType(draft: FieldDraft, type: FieldType): FieldDraft {
  const hasChoices = takesChoices(type) && takesChoices(draft.type);
  const options = hasChoices ? { choices: draft.options.choices ?? [] } : {};
  return { ...draft, type, options, defaultValue: null, rules: {} };
}

export const takesChoices = (type: FieldType) =>
  classOfField(type) === "select" || classOfField(type) === "multi_select";

/** Which rules can be set for a field of this type: about the length of a text, the number of entries, or none. */
export function rulesFor({ type, options }: Pick<FieldDraft, "type" | "options">): "text" | "list" | null {
  if (type === "text" || type === "long_text" || type === "url") return "text";
  const isList = type === "multi_select" || type === "attachment" || (type === "user" && options.multiple);
  return isList ? "list" : null;
}

export const takesDefault = (type: FieldType) =>
  !isSystemField(type) && type !== "attachment" && type !== "link";

/** Why the field can't be saved like this. A new one without a name gets that of its type. */
export function problemsOf(
  { name, type, options, rules, defaultValue }: FieldDraft,
  others: readonly Pick<TableField, "name">[],
  isNew: boolean,
): FieldDraftProblem[] {
  const problems: FieldDraftProblem[] = [];
  const wanted = name.trim();
  if (!wanted && !isNew) problems.push("nameMissing");
  if (others.some((other) => other.name === wanted)) problems.push("nameTaken");
  const labels = namedChoices(options).map(({ value }) => value);
  if (takesChoices(type) && new Set(labels).size < labels.length) problems.push("sameChoices");
  if (type === "link" && !options.foreignTableId) problems.push("tableMissing");
  if (rules.pattern && !normalizeValidationPattern(rules.pattern)) problems.push("pattern");
  if (
    defaultValue?.mode === "literal" &&
    !normalizeCell({ field_type: type, options, validation_rules: rules }, defaultValue.value).valid
  )
    problems.push("default");
  return problems;
}

/**
 * A field's settings as the server takes them. `now` is the field as it is at this moment: choices that others have
 * added while the form was open stay.
 */
export function settingsOf(
  draft: FieldDraft,
  opened?: TableField,
  now?: TableField,
): Required<Omit<FieldSettings, "name" | "field_type" | "insert_position" | "reference_field_id" | "width">> {
  const known = new Set(opened?.options.choices?.map(({ value }) => value));
  const added = (now?.options.choices ?? []).filter(({ value }) => !known.has(value));
  const named = namedChoices(draft.options);
  const choices = [...named, ...added.filter(({ value }) => named.every((choice) => choice.value !== value))];
  const rules = rulesFor(draft) ? withoutEmpty(draft.rules) : {};
  return {
    options: takesChoices(draft.type) ? { ...draft.options, choices } : draft.options,
    description: draft.description.trim(),
    default_value: takesDefault(draft.type) ? draft.defaultValue : null,
    validation_rules: Object.keys(rules).length > 0 ? rules : null,
    visibility_roles: [...draft.roles],
  };
}

const OF_TYPE = new Set(["options", "default_value", "validation_rules"]);

/** What the person has changed since the form of a field opened: the rest stays as others have made it meanwhile. */
export function changedSettings(draft: FieldDraft, opened: TableField, now: TableField) {
  const settingsIn = (form: FieldDraft, current: TableField) => ({
    name: form.name.trim(),
    ...settingsOf(form, opened, current),
  });
  const textsOf = (form: FieldDraft) =>
    new Map(Object.entries(settingsIn(form, opened)).map(([key, value]) => [key, JSON.stringify(value)]));
  const [before, after] = [textsOf(draftOfField(opened)), textsOf(draft)];
  const isOtherType = draft.type !== opened.field_type;
  const changed = Object.entries(settingsIn(draft, now)).filter(
    ([key]) => (isOtherType && OF_TYPE.has(key)) || before.get(key) !== after.get(key),
  );
  return Object.fromEntries(changed) as Partial<ReturnType<typeof settingsIn>>;
}

/** The choices of a field that have a name; the others were only begun. */
const namedChoices = ({ choices = [] }: FieldOptions): FieldChoice[] =>
  choices
    .map((choice) => ({ ...choice, value: choice.value.trim(), label: choice.label.trim() }))
    .filter(({ value }) => value);

const choicesIn = ({ choices }: FieldOptions, change: (choice: FieldChoice) => FieldChoice) =>
  Array.isArray(choices) ? { choices: choices.map(change) } : {};

const withoutEmpty = (rules: ValidationRules): ValidationRules =>
  Object.fromEntries(Object.entries(rules).filter(([, value]) => value !== undefined && value !== ""));

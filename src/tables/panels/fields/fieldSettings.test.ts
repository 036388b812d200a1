/*
 * Checks how a field draft is built, changed and compared before it is saved. Most cases begin
 * with a field as it was opened, alter its draft, and look at what would be sent or which problems
 * are found. Where others may have edited the same field, a second version of it plays the part of
 * the table's current state.
 */
import { expect, test } from "vitest";
import type { FieldChoice, TableField } from "#protocol/tables/model.ts";
import {
  changedSettings,
  draftOfField,
  newFieldDraft,
  problemsOf,
  settingsOf,
  withType,
} from "./fieldSettings.ts";

const choice = (value: string): FieldChoice => ({ value, label: value });

/**
 * A complete select field, so that a test names just what matters to it. The changes come last and
 * win; options given there replace the two choices instead of joining them.
 */
const field = (changes: Partial<TableField>): TableField => ({
  id: "f",
  table_id: "t",
  name: "Status",
  field_type: "select",
  is_primary: false,
  sort_order: 0,
  description: "",
  default_value: null,
  options: { choices: ["Open", "Done"].map(choice) },
  width: null,
  validation_rules: null,
  visibility_roles: [],
  ...changes,
});

test("a renamed choice says what it was, and what others have added meanwhile stays", () => {
  const opened = field({});
  const draft = draftOfField(opened);
  const [open, done] = draft.options.choices!;
  // One choice is renamed, one left alone, and one blank one added. The blank one is missing from
  // the expected result.
  draft.options = { choices: [{ ...open!, value: "New", label: "New" }, done!, choice(" ")] };
  // "Waiting" is unknown to both opened and the draft. It has to survive, and it carries no was,
  // since this person never had it.
  const now = field({ options: { choices: ["Open", "Done", "Waiting"].map(choice) } });
  expect(settingsOf(draft, opened, now).options.choices).toEqual([
    { value: "New", label: "New", was: "Open" },
    { value: "Done", label: "Done", was: "Done" },
    choice("Waiting"),
  ]);
});

test("what somebody leaves as it was goes back for nobody", () => {
  const opened = field({ default_value: { mode: "literal", value: "Open" } });
  // Someone else has renamed the field and one choice. Neither may appear in the result, or the
  // save would undo their work.
  const now = field({ name: "State", options: { choices: [choice("Opened"), choice("Done")] } });
  const draft = draftOfField(opened);
  expect(changedSettings({ ...draft, description: "How far it is" }, opened, now)).toEqual({
    description: "How far it is",
  });
  // A change of type does send options, default and rules, even though they are empty, so that
  // nothing of the old type stays behind.
  expect(changedSettings(withType(draft, "number"), opened, now)).toEqual({
    options: {},
    default_value: null,
    validation_rules: null,
  });
});

test("of a type's settings only what another type knows, too, goes along", () => {
  const draft = draftOfField(field({ default_value: { mode: "literal", value: "Open" } }));
  expect(withType(draft, "multi_select")).toMatchObject({
    options: { choices: [{ value: "Open" }, { value: "Done" }] },
    defaultValue: null,
  });
  // Choices mean nothing to a number, so they are dropped here, whereas multi_select above keeps
  // them.
  expect(withType(draft, "number").options).toEqual({});
});

test.each([
  ["a name that is taken", { name: "Price " }, "nameTaken"],
  ["an unnamed field that is there already", { name: " " }, "nameMissing"],
  ["two choices with one name", { options: { choices: [choice("A"), choice("A ")] } }, "sameChoices"],
  ["a link without a table", { type: "link" as const, options: {} }, "tableMissing"],
  ["a broken pattern", { type: "text" as const, rules: { pattern: "(" } }, "pattern"],
  [
    "a default that the field can't hold",
    { type: "email" as const, defaultValue: { mode: "literal" as const, value: "ann" } },
    "default",
  ],
])("%s can't be saved", (_what, changes, problem) => {
  // Expects exactly one problem for each row, so a rule that also fires elsewhere makes a row
  // fail. "Price " and "A " show that spaces at the end do not make a name different.
  expect(problemsOf({ ...draftOfField(field({})), ...changes }, [{ name: "Price" }], false)).toEqual([
    problem,
  ]);
});

test("a new field gets its name from its type", () => {
  // The last argument marks the field as new, and then a name that was not filled in is no
  // problem.
  expect(problemsOf(newFieldDraft("date"), [], true)).toEqual([]);
});

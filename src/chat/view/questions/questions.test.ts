import { beforeAll, expect, test } from "vitest";
import type { ChatAttachment } from "#src/chat/runtime/types.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { answersOf, areAnswered, OWN_WORDS } from "./choiceAnswers.ts";
import {
  answeredValues,
  type FieldValue,
  type FieldValues,
  problemIn,
  validateFormField,
  shownFields,
} from "./formAnswers.ts";
import { readAddons, readFields } from "./formFields.ts";

beforeAll(() => loadTexts(["chat"]));

test("a choice can be sent when nothing is left open", () => {
  const options = [
    { id: "1", label: "One" },
    { id: "2", label: "Two" },
  ];
  const questions = [
    { id: "a", prompt: "", options },
    { id: "b", prompt: "", options, allow_multiple: true },
  ];
  const given = (a: string[], b: string[], words = "") => ({
    a: { chosen: a, words },
    b: { chosen: b, words },
  });
  expect(areAnswered(questions, {})).toBe(false);
  expect(areAnswered(questions, given([], ["1"]))).toBe(false);
  expect(areAnswered(questions, given(["1"], []))).toBe(true);
  expect(areAnswered(questions, given([OWN_WORDS], [], " "))).toBe(false);
  expect(areAnswered([questions[1]!], given([], []))).toBe(false);
  expect(answersOf(questions, given([OWN_WORDS], ["1", "2"], " both "))).toEqual([
    { question_id: "a", selected_options: [], free_text: "both" },
    { question_id: "b", selected_options: ["1", "2"] },
  ]);
});

test("a form that a model has made up is read as far as it makes sense", () => {
  const fields = readFields([
    { key: "kind", type: "select", options: [{ id: "x" }, "?", { label: "without id" }], default: "x" },
    {
      key: "more",
      type: "hologram",
      label: "More",
      visible_when: { field: "kind", equals: "y" },
      required: true,
    },
    { key: "files", type: "upload" },
    { label: "without key" },
  ]);
  expect(fields.map(({ key, type, label }) => [key, type, label])).toEqual([
    ["kind", "select", "kind"],
    ["more", "input", "More"],
    ["files", "upload", "files"],
  ]);
  expect(fields[0]!.options).toEqual([{ id: "x", label: "x" }]);
  const file = (remoteUrl: string) => ({ id: remoteUrl, remoteUrl }) as ChatAttachment;
  const values = { kind: "x", more: "hidden by now", files: [file("/1"), file("/2")] };
  expect(shownFields(fields, values).map(({ key }) => key)).toEqual(["kind", "files"]);
  expect(answeredValues(fields, values)).toEqual({ kind: "x", files: ["/1", "/2"] });
  expect(answeredValues(fields, { kind: "y", more: "shown", files: [file("/1")] })).toEqual({
    kind: "y",
    more: "shown",
    files: "/1",
  });
});

test("only what is in sight is asked for and sent", () => {
  const when = (field: string, equals: unknown) => ({ visible_when: { field, equals } });
  const fields = readFields([
    { key: "ships", type: "switch" },
    { key: "how", type: "input", required: true, ...when("ships", true) },
    { key: "date", type: "date", required: true, ...when("how", "later") },
    {
      key: "address",
      type: "group",
      default: { city: "Bern", zip: 3000 },
      config: {
        fields: [
          { key: "city", type: "input" },
          { key: "zip", type: "number" },
          { key: "plan", type: "upload", required: true, ...when("how", "later") },
        ],
      },
    },
  ]);
  const given = (values: FieldValues) => ({
    shown: shownFields(fields, values).map(({ key }) => key),
    canBeSent: !problemIn(fields, values),
    sent: answeredValues(fields, values),
  });
  const address = fields[3]!.defaultValue as FieldValues;
  expect(given({ ships: false, how: "later", address })).toEqual({
    shown: ["ships", "address"],
    canBeSent: true,
    sent: { ships: false, address: { city: "Bern", zip: 3000 } },
  });
  const later = { ships: true, how: "later", date: "2027-02-01" };
  expect(given({ ...later, address })).toMatchObject({
    shown: ["ships", "how", "date", "address"],
    canBeSent: false,
  });
  const plan = [{ id: "p", status: "ready", remoteUrl: "/plan" } as ChatAttachment];
  expect(given({ ...later, address: { plan } })).toMatchObject({
    canBeSent: true,
    sent: { ...later, address: { plan: "/plan" } },
  });
});

test("an agent's own words stay as they are, and only a key that it names is looked up", () => {
  const labelOf = (field: object) => readFields([{ key: "a", type: "input", ...field }])[0]!.label;
  expect(labelOf({ label: "时间: 9:30" })).toBe("时间: 9:30");
  expect(labelOf({ label: "chat:askUser.skip" })).toBe("chat:askUser.skip");
  expect(labelOf({ label: "{{x}}", label_key: "chat:no.such.text" })).toBe("{{x}}");
  expect(labelOf({ label: "Skip?", label_key: "chat:askUser.skip" })).toBe(
    i18n.t("chat:askUser.skip", "跳过"),
  );
});

test.each<[object, FieldValue | undefined]>([
  [{ type: "slider" }, 0],
  [{ type: "slider", default: 50, config: { min: 5, max: 20 } }, 20],
  [{ type: "switch", default: "yes" }, false],
  [{ type: "number", default: "five" }, undefined],
  [{ type: "select", options: [{ id: "x" }], default: "y" }, undefined],
  [{ type: "multiselect", options: [{ id: "x" }], default: ["y", "x"] }, ["x"]],
  [{ type: "color", default: "#FA0" }, "#ffaa00"],
  [{ type: "color", default: "url(x)" }, undefined],
  [{ type: "date", default: "2027-02-03" }, "2027-02-03"],
  [{ type: "date", default: "2027-02-31" }, undefined],
])("a field that is %j begins with %j", (definition, value) => {
  expect(readFields([{ key: "a", ...definition }])[0]!.defaultValue).toEqual(value);
});

test("an add-on has fields of its own, or is one", () => {
  const addons = readAddons([
    { key: "note", type: "textarea", label: "Note", default_active: true },
    {
      key: "more",
      fields: [
        { key: "a", type: "input" },
        { key: "b", type: "switch" },
      ],
    },
    { label: "without key" },
  ]);
  expect(
    addons.map(({ key, defaultActive, fields }) => [key, defaultActive, fields.map(({ type }) => type)]),
  ).toEqual([
    ["note", true, ["textarea"]],
    ["more", false, ["input", "switch"]],
  ]);
});

test.each<[object, FieldValue | undefined, boolean]>([
  [{ required: true }, undefined, false],
  [{ required: true }, " ", false],
  [{ required: true, type: "multiselect" }, [], false],
  [{ validation: { pattern: "url" } }, "", true],
  [{ validation: { pattern: "url" } }, "example", false],
  [{ validation: { pattern: "email" } }, "a@example.com", true],
  [{ validation: { pattern: "^\\d{5}$" } }, "1234", false],
  [{ validation: { pattern: "^\\d{5}$" } }, "12345", true],
  [{ validation: { pattern: "(" } }, "anything", true],
  [{ validation: { pattern: "^(a+)+$" } }, `${"a".repeat(60)}b`, true],
  [{ validation: { maxLength: 2 } }, "abc", false],
  [{ validation: { min: 2 } }, 1, false],
  [{ validation: { max: 2, type: "integer" } }, 1.5, false],
  [{ validation: { max: 2, type: "integer" } }, 2, true],
  [{ type: "number" }, "2 or 3", false],
])("a field with %j and %j can be sent: %s", (definition, value, canBeSent) => {
  const [field] = readFields([{ key: "a", type: "input", options: [{ id: "x" }], ...definition }]);
  expect(validateFormField(field!, value) === undefined).toBe(canBeSent);
});

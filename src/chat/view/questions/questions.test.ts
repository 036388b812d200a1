import { expect, test } from "vitest";
import type { ChatAttachment } from "#src/chat/runtime/types.ts";
import { answersOf, areAnswered, OWN_WORDS } from "./choiceAnswers.ts";
import { answeredValues, type FieldValue, problemWith, readFields, shownFields } from "./formFields.ts";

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

test.each<[object, FieldValue | undefined, boolean]>([
  [{ required: true }, undefined, false],
  [{ required: true }, " ", false],
  [{ required: true, type: "multiselect" }, [], false],
  [{ validation: { pattern: "url" } }, "", true],
  [{ validation: { pattern: "url" } }, "example", false],
  [{ validation: { pattern: "email" } }, "a@example.com", true],
  [{ validation: { maxLength: 2 } }, "abc", false],
  [{ validation: { min: 2 } }, 1, false],
  [{ validation: { max: 2, type: "integer" } }, 1.5, false],
  [{ validation: { max: 2, type: "integer" } }, 2, true],
])("a field with %j and %j can be sent: %s", (definition, value, canBeSent) => {
  const [field] = readFields([{ key: "a", type: "input", ...definition }]);
  expect(problemWith(field!, value) === undefined).toBe(canBeSent);
});

/*
 * Checks how readForm sorts raw values into cells and errors, on three fields of which only the
 * primary one has to be filled.
 */
import { expect, test } from "vitest";
import type { FormTableField } from "#protocol/api/form.ts";
import { readForm } from "./filledForm.ts";

const field = (id: string, field_type: string) =>
  ({ id, name: id, field_type, options: {} }) as FormTableField;
const FIELDS = [
  { ...field("name", "text"), is_primary: true },
  field("site", "url"),
  field("price", "number"),
];
/**
 * The config is empty, so no field becomes required through it, and the refusal words are short
 * enough to compare.
 */
const read = (values: object) =>
  readForm(FIELDS, {}, { ...values }, { required: "missing", noAddress: "no address" });

test.each([
  [{}, { name: "missing" }],
  [{ name: "  " }, { name: "missing" }],
  [{ name: "Ann", site: "javascript:alert(1)" }, { site: "no address" }],
  [{ name: "Ann", site: "who knows" }, { site: "no address" }],
  [{ name: "Ann", price: "1,x" }, { price: expect.any(String) }],
])("%j is refused", (values, errors) => {
  // Comparing the whole record also proves that no other field was refused.
  expect(read(values).errors).toEqual(errors);
});

test("untouched fields are left to the table, emptied ones are sent as empty", () => {
  const { cells, errors } = read({ name: "Ann", site: "example.org", price: "" });
  expect([cells, errors]).toEqual([{ name: "Ann", site: "example.org", price: null }, {}]);
  expect(read({ name: "Ann" }).cells).toEqual({ name: "Ann" });
});

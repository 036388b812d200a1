/*
 * Pins down what a cell holds after something is written into it, and when two cells count as
 * equal. A table of cases sends raw values of many field types through `normalizeCell` and
 * compares either the value to be stored or the error code. Two further tests cover a pattern
 * check handed in from outside and the comparison by `isSameCell`.
 */
import { expect, test } from "vitest";
import { type CellField, isSameCell, normalizeCell } from "./cells.ts";

/**
 * The second value holds a comma itself, which shows that a text naming a whole choice isn't
 * split, while "Alpha, a，new" is, and gives "a" only once.
 */
const CHOICES = {
  choices: [
    { value: "a", label: "Alpha" },
    { value: "b, c", label: "Both" },
  ],
};
/**
 * Eight hours ahead of UTC, so 7:30 on 5 January is stored as 23:30 on the 4th.
 */
const SHANGHAI = { formatting: { timeZone: "Asia/Shanghai" } };

// Each row has the field's type, its options, what is written and what comes of it. The last is
// the stored value if the cell takes it, otherwise the error code.
test.each<[CellField["field_type"], CellField["options"], unknown, unknown]>([
  ["text", null, "", null],
  ["text", null, 5, "5"],
  ["text", null, "half \ud83d", "half \ufffd"],
  ["text", null, { any: "thing" }, "invalid_value"],
  ["text", null, "x".repeat(100_000), "x".repeat(100_000)],
  ["text", null, "x".repeat(100_001), "text_too_long"],
  ["text", { max_length: 3 }, "four", "text_too_long"],

  ["number", null, 0, 0],
  ["number", null, " -1.5 ", -1.5],
  ["number", null, "  ", null],
  ["number", null, "many", "invalid_number"],
  ["number", null, true, "invalid_number"],
  ["number", null, Infinity, "invalid_number"],
  ["number", null, -12345678901234.5, -12345678901234.5],
  ["number", null, 1 / 7, 0.142857142857143],
  ["number", null, 1234567890123456, "number_precision_exceeded"],
  ["number", null, "1234567890123456", "number_precision_exceeded"],

  ["rating", null, "-1", "invalid_number"],

  ["email", null, " ann@example.com ", "ann@example.com"],
  ["email", null, 5, "5"],
  ["email", null, "ann@example", "invalid_email"],
  ["email", null, `a@${".".repeat(90_000)}@`, "invalid_email"],
  ["phone", null, "+86 (138) 0000-0000", "+86 (138) 0000-0000"],
  ["phone", null, 13800000000, "invalid_phone"],
  ["phone", null, "- -", "invalid_phone"],

  ["select", CHOICES, "Alpha", "a"],
  ["select", CHOICES, ["a"], "a"],
  ["select", CHOICES, "gone", "gone"],
  ["select", CHOICES, ["a", "b, c"], "invalid_value"],
  ["multi_select", CHOICES, "Both", ["b, c"]],
  ["multi_select", CHOICES, "Alpha, a，new", ["a", "new"]],
  ["multi_select", CHOICES, [], null],

  ["checkbox", null, "是", true],
  ["checkbox", null, 0, false],
  ["checkbox", null, "perhaps", "invalid_value"],

  ["date", null, "2027/1/5", "2027-01-05"],
  ["date", null, "2027年01月05日", "2027-01-05"],
  ["date", null, "March 5, 2027", "2027-03-05"],
  ["date", null, "5-Mar-2027", "2027-03-05"],
  ["date", null, "31 April 2027", "invalid_date"],
  ["date", null, "5 Mart 2027", "invalid_date"],
  ["date", { formatting: { timeZone: "UTC" } }, "Mar 5th, 2027 9:30", "2027-03-05T09:30:00.000Z"],
  ["date", null, "12345678", "invalid_date"],
  ["date", null, "2027-02-29", "invalid_date"],
  ["date", null, "31.02.", "invalid_date"],
  ["date", null, "2027-01-05T10:00:00+02:00", "2027-01-05T08:00:00.000Z"],
  ["date", SHANGHAI, "2027-01-05 7:30", "2027-01-04T23:30:00.000Z"],
  ["date", null, "2027-01-05 25:00", "invalid_date"],

  ["user", null, ["u1", "u2"], "u1"],
  ["user", { multiple: true }, [{ id: "u1" }, "u2", "u1"], ["u1", "u2"]],
  ["user", null, { name: "Ann" }, "invalid_value"],
  ["link", null, { id: "r1", title: "Old title" }, [{ id: "r1" }]],
  ["link", { relationship: "ManyOne" }, ["r1", "r2"], [{ id: "r1" }]],
  [
    "attachment",
    null,
    [{ file_id: "f", name: "a.png", url: "https://elsewhere.test", size: 3 }],
    [{ reference_id: "f", file_id: "f", name: "a.png", size: 3 }],
  ],
  ["attachment", null, ["https://elsewhere.test"], "invalid_value"],
  ["created_by", null, "u1", null],
])("a cell of the type %s, with %j, takes %j as %j", (field_type, options, value, result) => {
  const check = normalizeCell({ field_type, options: options ?? {} }, value);
  // One column serves both outcomes, so a refusal's params aren't compared here.
  expect(check.valid ? check.value : check.errorCode).toEqual(result);
});

test("whoever serves others tests the patterns of people apart", () => {
  const field: CellField = {
    field_type: "text",
    validation_rules: { pattern: "^(a+)+$", message: "Only a" },
  };
  const asked: unknown[] = [];
  // `push` returns the new length: 1 at the first call, which passes, and 2 at the second, which
  // doesn't.
  const matches = (...question: unknown[]) => asked.push(question) < 2;
  // "aaab" doesn't fit the pattern, so only the answer of `matches` can have let it through.
  expect(normalizeCell(field, "aaab", matches)).toEqual({ valid: true, value: "aaab" });
  expect(normalizeCell(field, "b", matches)).toMatchObject({
    errorCode: "pattern",
    params: { message: "Only a" },
  });
  // The function gets the text first, then the pattern as the field has it.
  expect(asked[0]).toEqual(["aaab", "^(a+)+$"]);
});

test("the order of people and choices makes no difference, that of files and links does", () => {
  expect(isSameCell("multi_select", ["a", "b"], ["b", "a"])).toBe(true);
  expect(isSameCell("link", [{ id: "a" }, { id: "b" }], [{ id: "b" }, { id: "a" }])).toBe(false);
  // Links are compared by id alone, so a title that has changed since makes no difference.
  expect(isSameCell("link", [{ id: "a", title: "Old" }], [{ id: "a" }])).toBe(true);
  // A checkbox never touched equals one that is unchecked.
  expect(isSameCell("checkbox", undefined, false)).toBe(true);
  expect(isSameCell("text", "", null)).toBe(true);
});

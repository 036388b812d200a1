/*
 * Checks the two sides of a search in dates: `dateWords` turns typed words into pieces of a date,
 * `searchedDate` writes the cell in the same form, so that one can be found within the other.
 */
import { expect, test } from "vitest";
import { dateWords, searchedDate } from "./dateWords.ts";

test.each([
  ["", "2027/03/05", "2027-03-05"],
  ["", "2027年3月5日", "2027-03-05"],
  ["", "3月5日", "03-05"],
  ["YYYY/MM/DD", "03/05", "03-05"],
  ["", "05/03/2027", "2027-03-05"],
  ["", "05.03.2027", "2027-03-05"],
  ["", "2027-03-05 14:30", "2027-03-05T14:30"],
  ["M/D/YYYY", "3/5/2027 2:30 PM", "2027-03-05T14:30"],
  ["D/M/YYYY", "5/3/2027", "2027-03-05"],
  ["D/M/YYYY", "5/3", "-03-05"],
  ["D/M/YYYY", "2027", "2027"],
  ["", "12:05 am", "00:05"],
  ["", "Ann", undefined],
])("in a field of the form “%s”, %s looks for %s", (date, words, searched) => {
  const found = dateWords(words, { options: { formatting: { date } } });
  // One reading among several is enough: without a set form, "05/03/2027" gives both "05-03-2027"
  // and "2027-03-05".
  expect(searched ? found.includes(searched) : found.length === 0).toBe(true);
});

test("times are looked for as the clocks of the field's zone show them", () => {
  const field = { options: { formatting: { timeZone: "Asia/Shanghai" } } };
  expect(searchedDate("2027-03-04T23:30:00.000Z", field)).toBe("2027-03-05T07:30:00");
  // A plain day has no time, so the zone must not shift it.
  expect(searchedDate("2027-03-04", field)).toBe("2027-03-04");
});

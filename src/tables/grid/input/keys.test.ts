/*
 * Checks the keyboard's arithmetic and the reading of typed values by calling pure functions with
 * plain numbers and strings, so no grid is built. The first tests cover cell steps, pages,
 * scrolling and rating digits. The later ones feed typed dates to `parseDateInput` and finished
 * edits to `typedValue`, where `undefined` stands for a date that can't be read in the one and for
 * nothing to write in the other.
 */
import { expect, test } from "vitest";
import type { CellEditor } from "../engine/types.ts";
import { parseDateInput } from "#src/ui/dateInput.ts";
import { typedValue } from "./editing.ts";
import { ratingAfterDigit } from "./keyboard.ts";
import { pageRowDelta, pageRowIndex, scrollDeltaToReveal, stepCellPosition } from "./steps.ts";

test("steps, edges and pages stay within the table", () => {
  const from = { columnCount: 4, pureRowCount: 9, columnIndex: 2, rowIndex: 8 };
  expect(stepCellPosition({ ...from, direction: "down" }).rowIndex).toBe(8);
  expect(stepCellPosition({ ...from, direction: "left", isMod: true }).columnIndex).toBe(0);
  expect(stepCellPosition({ ...from, direction: "up", pureRowCount: 0 }).rowIndex).toBe(8);
  // Below the 40 px header, 260 px hold eight whole rows of 32 px, and a page is one less, seven.
  // With 10 px left no row fits, yet a page still moves by one.
  expect(pageRowDelta({ containerHeight: 300, rowInitSize: 40, rowHeight: 32 })).toBe(7);
  expect(pageRowDelta({ containerHeight: 50, rowInitSize: 40, rowHeight: 32 })).toBe(1);
  expect(pageRowIndex({ rowIndex: 3, direction: "up", pureRowCount: 9, pageRowDelta: 7 })).toBe(0);
});

test("a cell is shown with as little scrolling as it takes", () => {
  const place = {
    scrollLeft: 200,
    scrollTop: 100,
    containerWidth: 600,
    containerHeight: 400,
    freezeRegionWidth: 214,
    freezeColumnCount: 1,
    rowInitSize: 36,
    columnIndex: 3,
    columnWidth: 150,
    rowHeight: 32,
    cellScrollBuffer: 10,
  };
  expect(scrollDeltaToReveal({ ...place, columnOffset: 450, rowOffset: 200 })).toEqual({});
  // The column starts 194 px from the grid's edge, under the 214 px that are frozen: 394 - 214 -
  // 10 of buffer gives 170. The row ends at 480 - 100 + 32 = 412, so 12 px more are scrolled,
  // without a buffer.
  expect(scrollDeltaToReveal({ ...place, columnOffset: 394, rowOffset: 480 })).toEqual({
    scrollLeft: 170,
    scrollTop: 112,
  });
  expect(scrollDeltaToReveal({ ...place, columnOffset: 700, rowOffset: 200 })).toEqual({ scrollLeft: 260 });
  // The first column is frozen, so it is in view at whatever `scrollLeft`.
  expect(scrollDeltaToReveal({ ...place, columnIndex: 0, columnOffset: 64, rowOffset: 200 })).toEqual({});
  // of one that is wider than the grid, its beginning
  const wide = { ...place, columnWidth: 900, rowOffset: 200 };
  // 900 px can't fit, so the left edge goes right behind the frozen part: 700 - 214 = 486. A cell
  // already there, at 414 - 200 = 214, stays put.
  expect(scrollDeltaToReveal({ ...wide, columnOffset: 700 })).toEqual({ scrollLeft: 486 });
  expect(scrollDeltaToReveal({ ...wide, columnOffset: 394 })).toEqual({ scrollLeft: 170 });
  expect(scrollDeltaToReveal({ ...wide, columnOffset: 414 })).toEqual({});
});

// The digit of the present rating clears it, and one above the maximum is capped. A 0 soon after a
// 1 makes ten; after 600 ms it stands for itself and clears.
test.each([
  [3, 4, 5, 9_999, 4],
  [4, 4, 5, 9_999, null],
  [1, 0, 10, 400, 10],
  [1, 0, 10, 600, null],
  [2, 9, 5, 9_999, 5],
])("a rating of %i and the digit %i, of %i, after %i ms", (current, digit, max, ms, rating) => {
  expect(ratingAfterDigit(current, digit, max, ms)).toBe(rating);
});

const SHANGHAI = { date: "YYYY-MM-DD", time: "HH:mm", timeZone: "Asia/Shanghai" };

// Without a time format the result is a bare day, with one an instant in UTC: midnight in
// Shanghai, eight hours ahead, is 16:00 of the day before. The column's own order is tried first,
// and 3/25 under D/M still reads as March since there is no month 25.
test.each([
  ["2024/03/05", { date: "YYYY/MM/DD" }, "2024-03-05"],
  ["2024/3/5", { date: "YYYY/MM/DD" }, "2024-03-05"],
  ["5/3/2024", { date: "D/M/YYYY" }, "2024-03-05"],
  ["2024-03-05 08:30", SHANGHAI, "2024-03-05T00:30:00.000Z"],
  ["2024-03-05", SHANGHAI, "2024-03-04T16:00:00.000Z"],
  ["3/5/2024 12:05 am", { date: "M/D/YYYY", time: "hh:mm A", timeZone: "UTC" }, "2024-03-05T00:05:00.000Z"],
  ["2024/02/30", { date: "YYYY/MM/DD" }, undefined],
  ["2024-03-05 25:00", SHANGHAI, undefined],
  ["tomorrow", SHANGHAI, undefined],
  ["2024-3-5", { date: "M/D/YYYY" }, "2024-03-05"],
  ["3/25/2024", { date: "D/M/YYYY" }, "2024-03-25"],
  ["25/3/2024", {}, "2024-03-25"],
  ["5.3.2024", {}, "2024-03-05"],
  ["13/25/2024", {}, undefined],
])("the date %s", (typed, formatting, stored) => {
  expect(parseDateInput(typed, formatting, "en-US")).toBe(stored);
});

test("a date that another program has copied is read as people write it where they live", () => {
  // The format puts the year first, so the language decides what 3/5/2024 means. A time is
  // dropped, as this format has none.
  const read = (typed: string, language: string) => parseDateInput(typed, { date: "YYYY/MM/DD" }, language);
  expect([read("3/5/2024", "en-US"), read("3/5/2024", "en-GB")]).toEqual(["2024-03-05", "2024-05-03"]);
  expect([read("5.3.24", "de-DE"), read("3/5/2024 9:30 PM", "en-US")]).toEqual(["2024-03-05", "2024-03-05"]);
  expect([read("5. März 2024", "de-DE"), read("5 de marzo de 2024", "es-ES")]).toEqual([
    "2024-03-05",
    "2024-03-05",
  ]);
  const korean = ["2024. 3. 5.", "2024년 3월 5일", "24.03.05", "24. 3. 5. (화)"];
  expect(korean.map((typed) => read(typed, "ko-KR"))).toEqual(Array(4).fill("2024-03-05"));
  // Seoul is nine hours ahead of UTC, so each spelling of half past two in the afternoon is 05:30.
  const withTime = { date: "YYYY/MM/DD", time: "HH:mm", timeZone: "Asia/Seoul" };
  for (const typed of [
    "2024-3-5 오후 2:30",
    "2024. 3. 5. 14시 30분",
    "2024/3/5 2:30 PM",
    "24.3.5 오후2시30분",
  ])
    expect(parseDateInput(typed, withTime, "ko-KR")).toBe("2024-03-05T05:30:00.000Z");
  const thisYear = `${new Date().getFullYear()}-03-05`;
  expect(read("3월 5일", "ko-KR")).toBe(thisYear);
  expect([read("5.3.", "de-DE"), read("Mar 5", "en-US"), read("5.3", "de-DE")]).toEqual([
    thisYear,
    thisYear,
    undefined,
  ]);
});

test("an edit that changes nothing writes nothing; a date that can't be read isn't lost", () => {
  const text = (initialText: string, more: Partial<CellEditor> = {}) => ({
    initialText,
    editor: { kind: "text", text: initialText, base: initialText, ...more } as CellEditor,
  });
  expect(typedValue(text("a"), " a ")).toBeUndefined();
  expect(typedValue(text("a"), "")).toEqual({ value: "" });
  expect(typedValue(text("a"), "b\nc")).toEqual({ value: "b c" });
  // Compared as it stands before spaces and breaks are tidied; otherwise merely opening such a
  // cell would rewrite it.
  expect(typedValue(text(" a\nb "), " a\nb ")).toBeUndefined();
  expect(typedValue(text("a", { isMultiline: true }), "b\nc")).toEqual({ value: "b\nc" });
  // The same number in another spelling is no change, even without its percent sign.
  expect(typedValue(text("25%", { align: "right" }), "25.0")).toBeUndefined();
  expect(typedValue(text("25%", { align: "right" }), "abc")).toEqual({ value: "abc" });
  const date = {
    initialText: "2024/03/05",
    editor: { kind: "date", value: "2024-03-05", base: null } as const,
  };
  // An emptied date writes nothing, unlike emptied text, which writes an empty string.
  expect(typedValue(date, "")).toBeUndefined();
  expect(typedValue(date, "next week")).toEqual({ value: "next week" });
});

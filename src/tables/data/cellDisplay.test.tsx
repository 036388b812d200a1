/*
 * Checks what table cells show, first as plain text and then as rendered content. The text cases
 * run one value per row through formatCellDisplayText with shared words; the later tests cover
 * untitled links, which addresses become links, and how choices and ratings are drawn.
 */
import { render, screen } from "@testing-library/react";
import { expect, it } from "vitest";
import type { FieldType } from "#protocol/tables/fieldTypes.ts";
import type { CellValue, FieldOptions } from "#protocol/tables/model.ts";
import { formatCellDisplayText } from "./cellDisplay.ts";
import { CellValueContent } from "./cellValueContent.tsx";

/**
 * Only u1 has a name, so u2 has to show as its id.
 */
const WORDS = {
  language: "en-US",
  userDisplayNameById: { u1: "Ann" },
  untitledRecord: "Untitled",
  emptyLabel: "-",
};
/**
 * Eight hours ahead of UTC: 17:00Z becomes 01:00 on the next day, while a value without a time
 * keeps its day and shows 00:00.
 */
const SHANGHAI = { formatting: { date: "M/D/YYYY", time: "HH:mm", timeZone: "Asia/Shanghai" } };
const CHOICES = { choices: [{ value: "a", label: "Alpha" }] };

// Values that don't fit their type come back as they are, such as "many" in a number field; a
// choice no longer offered, "gone", keeps its value as its label.
it.each<[FieldType, FieldOptions, unknown, string]>([
  ["text", {}, null, "-"],
  ["number", {}, 1234.5, "1,234.5"],
  ["number", {}, "many", "many"],
  ["currency", {}, 3, "3.00"],
  ["currency", { currency: "₩" }, 12000, "₩12,000"],
  ["currency", { currency: "원" }, -12000, "-12,000원"],
  ["percent", {}, 0.073, "7.3%"],
  // a day is the same day for everybody
  ["date", SHANGHAI, "2027-03-01", "3/1/2027 00:00"],
  ["date", SHANGHAI, "2027-02-28T17:00:00Z", "3/1/2027 01:00"],
  ["date", {}, "soon", "soon"],
  ["multi_select", CHOICES, ["a", "gone"], "Alpha, gone"],
  ["user", {}, ["u1", "u2"], "Ann, u2"],
  ["link", {}, [{ id: "r1", title: "Garden" }], "Garden"],
  ["attachment", {}, [{ file_id: "f", reference_id: "f", name: "a.pdf" }], "a.pdf"],
  ["text", {}, { odd: 1 }, '{"odd":1}'],
])("%s %j shows %j as %s", (field_type, options, value, text) => {
  expect(formatCellDisplayText(value as CellValue, { field_type, options }, WORDS)).toBe(text);
});

it("shows no linked record by its id, by which people would find it, too", () => {
  const links = [
    { id: "r1", title: "" },
    { id: "r2", title: "Garden" },
  ] as CellValue;
  const field = { field_type: "link", options: {} } as const;
  expect(formatCellDisplayText(links, field, WORDS)).toBe("Untitled, Garden");
  // Without a word for untitled records the first link yields an empty text, which is filtered out
  // along with its comma.
  expect(formatCellDisplayText(links, field, { language: "en-US" })).toBe("Garden");
});

it("makes a link only of what leads to a page or a mailbox", () => {
  const show = (value: string) => (
    <CellValueContent field={{ field_type: "url", options: {} }} value={value} words={WORDS} />
  );
  const { rerender } = render(show("javascript:alert(1)"));
  expect(screen.queryByRole("link")).toBeNull();
  rerender(show("https://example.org"));
  // The DOM normalises the address, hence the slash at the end.
  expect(screen.getByRole("link")).toHaveProperty("href", "https://example.org/");
});

it("gives each choice a chip, and at most ten stars", () => {
  const field = { field_type: "multi_select", options: CHOICES } as const;
  const { rerender } = render(<CellValueContent field={field} value={["a", "b"]} words={WORDS} />);
  expect(screen.getByText("Alpha").title).toBe("Alpha");
  expect(screen.getByText("b")).toBeTruthy();
  rerender(<CellValueContent field={{ field_type: "rating", options: {} }} value={12} words={WORDS} />);
  // A value of 12 is above the limit, so ten children are drawn.
  expect(screen.getByRole("img").children).toHaveLength(10);
});

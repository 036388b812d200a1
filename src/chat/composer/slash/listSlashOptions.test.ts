/*
 * Pins down how slash commands are searched, recognised at the caret and deleted as a whole, using
 * plain strings and offsets.
 */
import { expect, test } from "vitest";
import { listSlashOptions, slashAt, tokensIn, tokenToRemove } from "./listSlashOptions.ts";

const commands = [
  { token: "/weekly-report", label: "Reports" },
  { token: "/compact", label: "Condense" },
  { token: "/tables", label: "Compare", terms: ["Invoices"] },
  { token: "/off", label: "Off", isOff: true },
];

// "comp" starts the slug of "/compact" and only the label "Compare" of "/tables", hence that
// order. "po" does stand within "reports", but two letters are too few for a match inside a word.
test.each([
  ["", ["/compact", "/tables", "/weekly-report"]],
  ["comp", ["/compact", "/tables"]],
  ["re", ["/weekly-report"]],
  // within a word only what is long enough
  ["po", []],
  ["por", ["/weekly-report"]],
  ["invo", ["/tables"]],
  ["off", []],
])("“/%s” finds %j", (query, found) =>
  expect(listSlashOptions(commands, query).map(({ token }) => token)).toEqual(found),
);

test.each([
  ["/", 1, { at: 0, query: "" }],
  ["Now /comp", 9, { at: 4, query: "comp" }],
  ["Now /comp", 6, { at: 4, query: "c" }],
  ["/home/ada", 9, null],
  ["and/or", 6, null],
  ["/compact now", 12, null],
])("in “%s” at %i", (text, caret, typed) => expect(slashAt(text, caret)).toEqual(typed));

// The first "/tables" runs into its comma, so it isn't a known token and gets no span. The
// selection from 5 to 12 cuts into the span from 0 to 8 and therefore grows to 0 to 12.
test("a command goes as a whole, and takes nothing along", () => {
  const text = "/compact and /tables, /tables";
  const spans = tokensIn(text, commands);
  expect(spans).toEqual([
    { start: 0, end: 8 },
    { start: 22, end: 29 },
  ]);
  const caret = (at: number) => ({ start: at, end: at });
  expect(tokenToRemove(spans, caret(8), "Backspace")).toEqual(spans[0]);
  expect(tokenToRemove(spans, caret(8), "Delete")).toBeNull();
  expect(tokenToRemove(spans, caret(22), "Delete")).toEqual(spans[1]);
  expect(tokenToRemove(spans, caret(11), "Backspace")).toBeNull();
  expect(tokenToRemove(spans, { start: 5, end: 12 }, "Delete")).toEqual({ start: 0, end: 12 });
});

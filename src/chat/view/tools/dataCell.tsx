/*
 * Guesses from a column's values how they should look, and draws a single value by that guess.
 * typeOfColumn judges by the start of the column, so a later value can be of another kind. CliCell
 * therefore checks numbers and booleans once more and otherwise falls back to words. Null,
 * undefined and the empty string count as no value in both.
 */
import { Check, Minus } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { formatMoment } from "#src/ui/times.ts";
import { cellText } from "./recordResults.ts";

export type CellType = "text" | "number" | "boolean" | "datetime" | "id";

const TIME = /^\d{4}-\d\d-\d\d[T ]\d\d:\d\d/;
/**
 * The last 22 characters are the remaining three groups with their hyphens: 4 + 1 + 4 + 1 + 12.
 */
const UUID = /^[\da-f]{8}-[\da-f]{4}-[\da-f-]{22}$/i;
const MOST_TESTED = 50;

/** What the values of a column have in common. */
export function typeOfColumn(values: readonly unknown[]): CellType {
  const set = values.filter((value) => value !== null && value !== undefined && value !== "");
  // A column without values must fail here, since every() is true of an empty list and would make
  // it "number"; it ends as "text".
  const all = (test: (value: unknown) => boolean) => set.length > 0 && set.slice(0, MOST_TESTED).every(test);
  if (all((value) => typeof value === "number")) return "number";
  if (all((value) => typeof value === "boolean")) return "boolean";
  if (all((value) => typeof value === "string" && TIME.test(value))) return "datetime";
  return all((value) => typeof value === "string" && UUID.test(value)) ? "id" : "text";
}

/** A value as people read it; the pointer shows all of it. */
export function CliCell({ value, type }: { value: unknown; type: CellType }): ReactNode {
  const { i18n } = useTranslation();
  if (value === null || value === undefined || value === "") return <span className="text-faint">—</span>;
  if (type === "boolean" && typeof value === "boolean")
    return value ? (
      <Check size={14} aria-label="true" className="text-success" />
    ) : (
      <Minus size={14} aria-label="false" className="text-faint" />
    );
  if (type === "number" && typeof value === "number")
    return <span className="tabular-nums">{value.toLocaleString(i18n.language, EXACTLY)}</span>;
  const words = cellText(value);
  if (type === "datetime") return <span title={words}>{formatMoment(words, i18n.language)}</span>;
  // Of a UUID's 36 characters the first 13 stay, and the ellipsis makes 14. The whole id is in the
  // title.
  if (type === "id" && words.length > ID_LENGTH)
    return (
      <span title={words} className="font-mono">
        {words.slice(0, ID_LENGTH - 1)}…
      </span>
    );
  return <span title={words}>{words}</span>;
}

const ID_LENGTH = 14;
/**
 * By default 0.12345 would be rounded to three decimals, and 1234567 could get separators.
 */
const EXACTLY = { maximumFractionDigits: 20, useGrouping: false } as const;

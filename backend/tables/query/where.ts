/*
 * Turns filter rules into one SQL condition. `whereRules` drops the rules that don't count and
 * joins the others; `whereRule` goes by the class of the field and passes each on to the function
 * for texts, numbers, checkboxes, dates, lists or links. Every function returns a `Condition`, and
 * larger ones are put together from smaller ones by `join` and `not`. The texts name columns such
 * as `n` directly, so they fit only into a query on a records table.
 */
import type { SQLInputValue } from "node:sqlite";
import { isDateFilterValue, resolveDateSpans } from "#protocol/tables/dateFilter.ts";
import { zoneOfField } from "#protocol/tables/dates.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { FilterLogic, FilterRule } from "#protocol/tables/model.ts";
import { asksOneByOne, operatorFor } from "#protocol/tables/operators.ts";
import type { StoredField } from "../fields.ts";
import { column } from "../physical.ts";
import { endsOf } from "../recordRows.ts";

/** A condition on the rows of a records table. Whatever people typed stands among the values. */
export interface Condition {
  text: string;
  /**
   * One for each `?` in `text`, in the same order; whoever puts conditions together has to keep
   * that order.
   */
  values: SQLInputValue[];
}

const ALL: Condition = { text: "TRUE", values: [] };
const NONE: Condition = { text: "FALSE", values: [] };
const is = (text: string, ...values: SQLInputValue[]): Condition => ({ text, values });

/**
 * The parentheses let the result stand behind NOT or within another condition. Joining nothing
 * gives TRUE for "or" as well, so callers that want an empty list to find nothing have to use
 * `NONE` themselves.
 */
export function join(conditions: readonly Condition[], logic: FilterLogic): Condition {
  if (conditions.length === 0) return ALL;
  return {
    text: `(${conditions.map(({ text }) => text).join(logic === "or" ? " OR " : " AND ")})`,
    values: conditions.flatMap(({ values }) => values),
  };
}

/** Rules that are switched off, or that ask about a field that isn't there, don't count. */
export function whereRules(
  fields: readonly StoredField[],
  rules: readonly FilterRule[],
  logic: FilterLogic,
  now = Date.now(),
): Condition {
  const conditions = rules.flatMap((rule) => {
    const field = fields.find(({ id }) => id === rule.field_id);
    // A rule without `enabled` counts as switched on.
    return field && rule.enabled !== false ? [whereRule(field, rule, now)] : [];
  });
  return join(conditions, logic);
}

/** An empty cell is nothing: it passes no comparison, equals an empty value, and differs from all others. */
function whereRule(
  field: StoredField,
  { operator: given, value }: Pick<FilterRule, "operator" | "value">,
  now: number,
): Condition {
  const operator = operatorFor(field.field_type, given);
  // Links stand in a table of their own, so this comes before a cell is looked for.
  if (field.link !== null) return whereLink(field, operator, value);
  const cell = cellOf(field);
  if (operator === "is_empty") return is(`${cell} IS NULL`);
  if (operator === "is_not_empty") return is(`${cell} IS NOT NULL`);
  if (asksOneByOne(field.field_type, operator)) {
    // Each value becomes an `equals` rule, so it is compared the way its class does it: [0, "5",
    // 7] on a number field asks for 0, 5 or 7 as numbers. `asksOneByOne` must not hold for
    // `equals`, or this would call itself without end.
    const equals = itemsOf(value).map((one) => whereRule(field, { operator: "equals", value: one }, now));
    const any = equals.length > 0 ? join(equals, "or") : NONE;
    return operator === "in" ? any : not(cell, any);
  }
  switch (classOfField(field.field_type)) {
    case "number":
      return whereNumber(cell, operator, value);
    case "date":
      return whereDate(field, cell, operator, value, now);
    case "checkbox":
      return whereCheckbox(cell, operator, value);
    case "multi_select":
    case "user":
      return whereList(field, cell, operator, value);
    default:
      return whereText(cell, operator, value);
  }
}

/** The column of a field, or what the record knows itself. */
export function cellOf({ field_type, slot }: StoredField): string {
  switch (field_type) {
    case "created_time":
      return "created_at";
    case "last_modified_time":
      return "updated_at";
    case "created_by":
      return "created_by";
    case "last_modified_by":
      return "updated_by";
    default:
      // Without a slot the field has no column, and it reads as empty in every record.
      return slot === null ? "NULL" : column(slot);
  }
}

function whereText(cell: string, operator: string, value: unknown): Condition {
  const text = textOf(value);
  switch (operator) {
    case "contains":
      return containsText(cell, text);
    case "not_contains":
      // Every text contains the empty one, so nothing is left that doesn't.
      return text ? not(cell, containsText(cell, text)) : NONE;
    case "in":
      // The whole list is bound as one JSON value, so the statement has the same text however many
      // items there are.
      return is(`${cell} IN (SELECT value FROM json_each(?))`, listOf(value));
    case "not_in":
      return not(cell, is(`${cell} IN (SELECT value FROM json_each(?))`, listOf(value)));
    case "not_equals":
    case "not_equal":
      // `IS` and `IS NOT` treat NULL as a value: a record with an empty cell differs from "a" and
      // is found, where `<>` would drop it. An empty text is asked for as NULL.
      return is(`${cell} IS NOT ?`, text || null);
    default:
      return is(`${cell} IS ?`, text || null);
  }
}

/** The database refuses patterns of more than 50,000 bytes. */
const LONGEST_PATTERN = 5_000;

/** SQLite knows small and capital letters only of English: others are compared by `folded()`. */
export function containsText(cell: string, text: string): Condition {
  if (!text) return ALL;
  const folded = text.toLowerCase();
  // "ÄRGER" is looked for as "ärger" in the folded cell. "100%" has only English signs and becomes
  // the pattern `%100\%%`, where the backslash keeps its own percent sign from standing for
  // anything. Scripts without capitals can use LIKE too, since there is nothing to fold.
  const hasOtherCases = /[^\0-\x7f]/.test(text) && folded !== text.toUpperCase();
  return hasOtherCases || text.length > LONGEST_PATTERN
    ? is(`instr(folded(${cell}), ?)`, folded)
    : is(`${cell} LIKE ? ESCAPE '\\'`, `%${text.replace(/[\\%_]/g, "\\$&")}%`);
}

/**
 * For an empty cell the inner condition is mostly NULL, and NOT leaves it NULL, which would drop
 * the record; the first part lets it pass. `cell` is repeated here without values, so it must not
 * contain a `?`.
 */
const not = (cell: string, { text, values }: Condition) => is(`(${cell} IS NULL OR NOT ${text})`, ...values);

const COMPARISONS: Readonly<Record<string, string>> = {
  greater_than: ">",
  greater_than_or_equals: ">=",
  less_than: "<",
  less_than_or_equals: "<=",
};

/** A number as people write it: the database would read 5 as "5.0". */
export const figuresOf = (number: string) => `iif(${number} IS NULL, NULL, format('%.15g', ${number}))`;

function whereNumber(cell: string, operator: string, value: unknown): Condition {
  // Figures are searched as they are written: "0" is found in 0 but not in 5, which as "5.0" would
  // match.
  if (operator === "contains" || operator === "not_contains")
    return whereText(figuresOf(cell), operator, value);
  const text = textOf(value).trim();
  const number = Number(text);
  const isNot = operator === "not_equals" || operator === "not_equal";
  // An empty value asks for empty cells, or with `not_equals` for filled ones. The comparisons go
  // on to the next line, where they find nothing.
  if (!text && !COMPARISONS[operator]) return is(`${cell} IS ${isNot ? "NOT " : ""}NULL`);
  // "many" is no number: nothing equals it, and everything differs from it.
  if (!text || !Number.isFinite(number)) return isNot ? ALL : NONE;
  // `IS NOT` also passes empty cells: `not_equals` 0 finds 5 and NULL. Operators without a sign of
  // their own are read as equals.
  return isNot ? is(`${cell} IS NOT ?`, number) : is(`${cell} ${COMPARISONS[operator] ?? "="} ?`, number);
}

function whereCheckbox(cell: string, operator: string, value: unknown): Condition {
  const isChecked = value === true || value === 1 || value === "true";
  // An empty cell counts as unchecked, and so does any value but true, 1 and "true". Only
  // `not_equals` turns the question round.
  const wants = operator === "not_equals" ? !isChecked : isChecked;
  return is(wants ? `${cell} = 1` : `(${cell} IS NULL OR ${cell} = 0)`);
}

/** Days that were stored without a time are compared as days, all others as instants. */
function whereDate(
  field: StoredField,
  cell: string,
  operator: string,
  value: unknown,
  now: number,
): Condition {
  if (operator === "contains" || operator === "not_contains") return whereText(cell, operator, value);
  const isNot = operator === "not_equals" || operator === "not_equal";
  const spans = resolveDateSpans(isDateFilterValue(value) ? value : textOf(value), zoneOfField(field), now);
  // A value that gives no date behaves like a text in a number field: nothing equals it, all
  // differ from it.
  if (!spans) return isNot ? ALL : NONE;

  const { days, instants } = spans;
  const { first, last } = days;
  // Instants are compared as texts, which follows time only because both sides are written in the
  // form of `toISOString`.
  const [start, end] = [instants.start, instants.end].map((instant) => new Date(instant).toISOString()) as [
    string,
    string,
  ];
  // A cell of 10 characters, such as "2027-03-01", is a bare day. The values for the day have to
  // come before those for the instant, as their question marks do. An empty cell goes to ELSE,
  // where its comparison is NULL and doesn't pass.
  const both = (day: string, instant: string, ...values: SQLInputValue[]) =>
    is(`(CASE length(${cell}) WHEN 10 THEN ${day} ELSE ${instant} END)`, ...values);
  // The value is a span, usually a whole day, so "greater" begins after its end and "less" before
  // its start. For 1 March in Shanghai the start is 2027-02-28T16:00:00.000Z: an instant at 17:00
  // passes `greater_than_or_equals`, but not `greater_than`.
  switch (operator) {
    case "greater_than":
      return both(`${cell} > ?`, `${cell} > ?`, last, end);
    case "greater_than_or_equals":
      return both(`${cell} >= ?`, `${cell} >= ?`, first, start);
    case "less_than":
      return both(`${cell} < ?`, `${cell} < ?`, first, start);
    case "less_than_or_equals":
      return both(`${cell} <= ?`, `${cell} <= ?`, last, end);
    default: {
      const within = both(`${cell} BETWEEN ? AND ?`, `${cell} BETWEEN ? AND ?`, first, last, start, end);
      return isNot ? not(cell, within) : within;
    }
  }
}

/**
 * Choices and people stand in their cells as JSON lists: whoever is in one stands there in quotes. Only who made or
 * changed a record stands there alone.
 */
function whereList({ slot }: StoredField, cell: string, operator: string, value: unknown): Condition {
  const isList = slot !== null;
  const wanted = itemsOf(value);
  // The quotes of the JSON text keep "a" from being found within "ab".
  const has = (item: string) =>
    isList ? is(`instr(${cell}, ?)`, JSON.stringify(item)) : is(`${cell} = ?`, item);
  const any = wanted.length > 0 ? join(wanted.map(has), "or") : NONE;
  // All wanted items have to be there and the number has to be the same, in whatever order.
  // ["a","b"] has "b", but its length is 2 and not 1, so it isn't exactly ["b"].
  const exactly = () =>
    wanted.length === 0
      ? is(`${cell} IS NULL`)
      : join(
          [...wanted.map(has), is(`${isList ? `json_array_length(${cell})` : 1} = ?`, wanted.length)],
          "and",
        );
  switch (operator) {
    case "contains":
    case "not_contains":
      // The items are joined by commas and searched as one text, so "A,b" finds a cell with
      // ["a","b"].
      return whereText(
        isList ? `(SELECT group_concat(value) FROM json_each(${cell}))` : cell,
        operator,
        value,
      );
    case "has_all_of":
      return join(wanted.map(has), "and");
    case "is_exactly":
      return exactly();
    case "is_not_exactly":
      return wanted.length === 0 ? is(`${cell} IS NOT NULL`) : not(cell, exactly());
    case "has_none_of":
    case "not_in":
      return not(cell, any);
    case "not_equals":
    case "not_equal":
      return wanted.length === 0 ? is(`${cell} IS NOT NULL`) : not(cell, any);
    case "in":
    case "has_any_of":
      return any;
    default:
      // Operators not named above, `equals` among them, pass a cell that has any of the wanted
      // items. Unlike with `in`, an empty value finds the empty cells here.
      return wanted.length === 0 ? is(`${cell} IS NULL`) : any;
  }
}

function whereLink(field: StoredField, operator: string, value: unknown): Condition {
  const [here, there] = endsOf(field);
  // The parenthesis stays open, so that `to` can add a condition on the other end; each use has to
  // close it.
  const linked = `n IN (SELECT ${here} FROM record_links WHERE link = ?`;
  if (operator === "is_empty") return is(`NOT ${linked})`, field.link);
  const ids = itemsOf(value);
  if (operator === "is_not_empty" || ids.length === 0) return is(`${linked})`, field.link);
  // The value names records by their ids while links hold numbers, so `record_places` translates
  // them.
  const to = `${linked} AND ${there} IN
    (SELECT places.n FROM record_places AS places WHERE record_id IN (SELECT value FROM json_each(?))))`;
  const isNot = ["not_equals", "not_equal", "not_in", "has_none_of"].includes(operator);
  // With NOT before the whole membership, records without any link pass too.
  return is(`${isNot ? "NOT " : ""}${to}`, field.link, JSON.stringify(ids));
}

/**
 * Brings any value to one text: a list of one counts as its item, longer lists are joined by
 * commas, and an object gives its id or else its value. `{ id: "u1" }` becomes "u1", and null
 * becomes an empty text, which `itemsOf` drops.
 */
function textOf(value: unknown): string {
  if (Array.isArray(value)) return value.length === 1 ? textOf(value[0]) : value.map(textOf).join(",");
  if (typeof value === "object" && value !== null)
    return textOf(("id" in value && value.id) || ("value" in value ? value.value : ""));
  return value === null || value === undefined ? "" : String(value);
}

/** No more than a field has choices: the database refuses conditions of too many pieces. */
const itemsOf = (value: unknown): string[] =>
  [...new Set((Array.isArray(value) ? value : [value]).map(textOf))]
    .filter(Boolean)
    .slice(0, TABLE_LIMITS.choices);
const listOf = (value: unknown) => JSON.stringify(itemsOf(value));

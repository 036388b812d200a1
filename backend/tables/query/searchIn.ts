/*
 * Turns the words of a search into one SQL condition on a table's records. Each field contributes
 * any number of alternatives, depending on what people see in its cells, and these are joined with
 * "or". Names of people are looked up at once and become ids, whereas linked titles are matched by
 * a subquery within the condition. In each condition, the values stand in the order of the
 * question marks in its text.
 */
import { zoneOfField } from "#protocol/tables/dates.ts";
import { dateWords } from "#protocol/tables/dateWords.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import { hasTwoDecimals, numberWords } from "#protocol/tables/numberText.ts";
import type { StoredField } from "../fields.ts";
import { column, recordsTable } from "../physical.ts";
import { endsOf, findTitles } from "../recordRows.ts";
import type { Source, TableRow } from "../schema.ts";
import { cellOf, type Condition, containsText, figuresOf, join } from "./where.ts";

/**
 * A condition for records of which one of these fields shows the words: as its text, the label of a choice, somebody's
 * name or a linked title.
 */
export function searchIn(
  source: Source,
  { organization_id }: Pick<TableRow, "organization_id">,
  fields: readonly StoredField[],
  words: string,
): Condition {
  const conditions = fields.flatMap((field) => searchField(source, organization_id, field, words));
  // Without any alternative nothing may match; leaving the condition out would match every record
  // instead.
  return conditions.length > 0 ? join(conditions, "or") : { text: "FALSE", values: [] };
}

/**
 * An empty list means that this field can't show the words, and the other fields decide.
 */
function searchField(source: Source, organizationId: string, field: StoredField, words: string): Condition[] {
  const cell = cellOf(field);
  if (field.field_type === "link") {
    const other = findTitles(source, field.options.foreignTableId);
    if (!other) return [];
    const [here, there] = endsOf(field);
    const { text, values } = containsText(`other.${other.column}`, words);
    // Finds the records at this end of the link whose partner's title contains the words. The
    // link's number comes first in values, since its question mark precedes those of the title.
    return [
      {
        text: `n IN (SELECT ${here} FROM record_links JOIN ${recordsTable(other.no)} AS other ON other.n = ${there}
          WHERE link = ? AND ${text})`,
        values: [field.link, ...values],
      },
    ];
  }
  const folded = words.toLowerCase();
  switch (classOfField(field.field_type)) {
    case "checkbox":
      return [];
    case "number": {
      const shown = field.field_type === "percent" ? `${cell} * 100` : cell;
      // With two decimals, both spellings are searched: 12.5 is also found as 12.50. The space in
      // the format keeps the digits of the two apart.
      const text = hasTwoDecimals(field)
        ? `${figuresOf(shown)} || format(' %.2f', ${shown})`
        : figuresOf(shown);
      return numberWords(words).map((figures) => containsText(`(${text})`, figures));
    }
    case "date": {
      // of days, which need no clock, the database makes short work
      const shown = `iif(length(${cell}) = 10, ${cell}, clock_in(?, ${cell}))`;
      // The zone is bound first because its question mark is inside the shown text, ahead of the
      // wanted one. A value of ten characters, such as 2024-05-01, is compared as it is.
      return dateWords(words, field).map((wanted) => ({
        text: `instr(${shown}, ?)`,
        values: [zoneOfField(field), wanted],
      }));
    }
    case "user": {
      // A member's nickname in the organization goes before the user's own. The number of people
      // is limited, as each adds a condition to the final query.
      const people = source.query<{ id: string }>({
        text: `SELECT users.id FROM users JOIN members ON members.user_id = users.id
          WHERE organization_id = ? AND instr(folded(coalesce(members.nickname, users.nickname)), ?)
          LIMIT ${TABLE_LIMITS.choices}`,
        values: [organizationId, folded],
      });
      return people.map(({ id }) => ({ text: `instr(${cell}, ?)`, values: [id] }));
    }
    case "select":
    case "multi_select":
      return [searchChoices(field, cell, words)];
    case "attachment":
      return [
        containsText(
          `(SELECT group_concat(value ->> '$.name') FROM json_each(${column(field.slot!)}))`,
          words,
        ),
      ];
    default:
      return [containsText(cell, words)];
  }
}

/** People read the labels, not what cells hold. Choices that aren't offered any more have none. */
function searchChoices({ field_type, options }: StoredField, cell: string, words: string): Condition {
  const choices = options.choices ?? [];
  const isList = field_type === "multi_select";
  // Also true without any choices; the cell's own text is then searched.
  const isAsShown = choices.every(({ value, label }) => value === label);
  // a list stands there with brackets, quotes and commas
  if (isAsShown && !(isList && /["[\],\\]/.test(words))) return containsText(cell, words);
  const folded = words.toLowerCase();
  // With the value "a1" labelled "Open", the words "op" look for a1 in the cell. In a list the
  // value is searched with its JSON quotes, so that "a1" isn't found within "a10". A choice with
  // an empty label is matched by its value.
  const named = choices
    .filter(({ value, label }) => (label || value).toLowerCase().includes(folded))
    .map(({ value }) =>
      isList
        ? { text: `instr(${cell}, ?)`, values: [JSON.stringify(value)] }
        : { text: `${cell} = ?`, values: [value] },
    );
  return named.length > 0 ? join(named, "or") : { text: "FALSE", values: [] };
}

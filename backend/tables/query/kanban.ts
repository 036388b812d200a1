/*
 * Builds the answer for a kanban board. The list is sorted by the board's field and only then by
 * the view's own sorts, so that `groupsOf` can cut it into stretches; these are gathered into
 * columns, and each column answers with a slice of its records. Without a field to group by, all
 * records stand in a single column. Values become text on the way, since columns are found and
 * their offsets looked up by it.
 */
import type { KanbanGroup, ViewRecordsResponse } from "#protocol/api/table.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import { inColumnOrder, UNGROUPED } from "#protocol/tables/groupPath.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { CellValue } from "#protocol/tables/model.ts";
import type { StoredField } from "../fields.ts";
import { type Asked, clamp } from "./asked.ts";
import { groupsOf } from "./groups.ts";
import type { Sorting } from "./lists.ts";
import { pageRecords } from "./pageRecords.ts";
import { namesIn } from "./people.ts";

/** Further ones come without records: whoever scrolls there asks for them. */
const FILLED_COLUMNS = 100;

interface Column {
  value: string | null;
  label: string;
  color: string | null;
  /**
   * The numbers of all the column's records in the view's order, not only of those in the slice.
   */
  ns: readonly number[];
}

/** A board: a column for each choice or value, with a slice of its records. */
export function kanbanRecords(
  asked: Asked,
  ungrouped: string,
): Pick<ViewRecordsResponse, "records" | "total" | "matched_total" | "page" | "page_size" | "metadata"> {
  const { lists, table, query, where, sorts } = asked;
  const group = groupOf(asked);
  const list = lists.of(table, group ? [group, ...sorts] : sorts, where);
  const columns = group
    ? columnsOf({ ...asked, groups: [group] }, group, list)
    : [{ value: null, label: "", color: null, ns: list }];

  const limit = clamp(query.per_group_limit ?? TABLE_LIMITS.kanbanSlice, TABLE_LIMITS.page);
  const groups = columns.map(({ value, label, color, ns }, index): KanbanGroup => {
    // Whatever is asked for becomes a whole number from 0 on: -3 gives 0, and 2.7 gives 2.
    const offset = Math.max(0, Math.floor(query.group_offsets?.[value ?? UNGROUPED] ?? 0));
    const isFilled = index < FILLED_COLUMNS || offset > 0;
    // A column left unfilled ends at 0, so `has_more` is true as soon as it has any record.
    const end = isFilled ? offset + limit : 0;
    return {
      group_value: value,
      group_label: value === null ? ungrouped : label,
      count: ns.length,
      records: isFilled ? pageRecords(asked, ns.slice(offset, end), offset) : [],
      offset,
      per_group_limit: limit,
      has_more: end < ns.length,
      color,
    };
  });
  return {
    records: [],
    total: list.length,
    matched_total: list.length,
    page: 1,
    page_size: limit,
    metadata: { view_type: "kanban", group_by_field: group?.field.id ?? null, groups },
  };
}

/** What isn't saved yet counts before the view's own setting. */
function groupOf({ view, query, fields, groups }: Asked): Sorting | undefined {
  // The first id that is set decides. If no field has it, the board stays ungrouped, and the next
  // setting isn't tried.
  const id = query.groups?.[0]?.field_id ?? view.config.group_by_field ?? groups[0]?.field.id;
  const field = fields.find((field) => field.id === id);
  return field && { field, direction: "asc", asGroup: true };
}

/** Choices as their author has put them, also those that nothing has; then what else stands in cells; then the rest. */
function columnsOf(asked: Asked, { field }: Sorting, list: readonly number[]): Column[] {
  const found = new Map<string | null, number[]>();
  for (const { from, to, value } of groupsOf(asked, list)) {
    const text = value === null ? null : textOf(value);
    // Stretches whose values read as the same text share a column, in the order of the list.
    found.set(text, (found.get(text) ?? []).concat(list.slice(from, to)));
  }

  const columns: Column[] = [];
  const add = (value: string | null, label: string, color: string | null = null) => {
    columns.push({ value, label, color, ns: found.get(value) ?? [] });
    // What has its column is taken out, so that `found` ends up with only the values that are
    // still to be placed.
    found.delete(value);
  };
  // Set aside before the others are placed: this column comes last, and the keys left in `found`
  // are all strings, as the cast below needs.
  const rest = found.get(null);
  found.delete(null);
  if (classOfField(field.field_type) === "select")
    for (const { value, label, color } of new Map(
      (field.options.choices ?? []).filter(({ value }) => value).map((choice) => [choice.value, choice]),
    ).values())
      add(value, label || value, color ?? null);
  // a card can be checked by carrying it, also the first one
  if (field.field_type === "checkbox") for (const value of ["false", "true"]) add(value, value);
  const labelOf = labelMaker(asked, field);
  for (const value of inColumnOrder([...found.keys()] as string[], field, labelOf))
    add(value, labelOf(value));
  if (rest) columns.push({ value: null, label: "", color: null, ns: rest });
  return columns;
}

/** Names a board's columns: lists of people and choices read as the names in them. */
function labelMaker({ source, table }: Asked, field: StoredField): (value: string) => string {
  const fieldClass = classOfField(field.field_type);
  if (fieldClass !== "user" && fieldClass !== "multi_select") return (value) => value;
  const names =
    fieldClass === "user"
      ? namesIn(source, table)
      : new Map((field.options.choices ?? []).map(({ value, label }) => [value, label]));
  // An id without a name stands for itself, so "a,b" with only a known as Ann reads "Ann, b".
  return (value) =>
    value
      .split(",")
      .map((id) => names.get(id) || id)
      .join(", ");
}

/**
 * Objects in a list are reduced to their ids: two people with the ids a and b give "a,b", which
 * `labelMaker` splits again.
 */
const textOf = (value: CellValue): string =>
  Array.isArray(value)
    ? value.map((item: unknown) => (typeof item === "object" ? (item as { id: string }).id : item)).join(",")
    : String(value);

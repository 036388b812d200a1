import { createCellKeys } from "#protocol/tables/cellKeys.ts";
import { GRID_MAX_GROUP_LEVELS } from "#protocol/tables/limits.ts";
import { numberWords, searchedNumber } from "#protocol/tables/numberText.ts";
import type { ViewRecordsQuery } from "#protocol/api/table.ts";
import { dateWords, searchedDate } from "#protocol/tables/dateWords.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import type { CellValue, SortRule, TableField, TableRecord, TableView } from "#protocol/tables/model.ts";
import { isEmptyValue } from "#protocol/tables/rules.ts";
import { formatCellDisplayText } from "../cellDisplay.ts";
import { resolveDisplayedFields } from "../fieldLayout.ts";
import { contains, recordMatchesViewFilter, type RuledField } from "./filterRules.ts";
import { type GroupColumn, sortIds } from "./order.ts";

/** All records of a table as they are at one moment; after a change another one takes its place. */
export interface LocalTable {
  fields: readonly TableField[];
  /** The ids in the order of the table. */
  ids: readonly string[];
  version: number;
  cell(id: string, fieldId: string): CellValue | null | undefined;
  /** `order` is its place in the answer. */
  record(id: string, order: number): TableRecord;
  /** People, by their ids. */
  userDisplayNameById?: Readonly<Record<string, string>>;
  /** What the column of a board is called whose records have no value. */
  ungroupedLabel?: string;
}

/** What a view asks of a table, with what isn't saved in it. */
export interface LocalQuestion {
  /** What passes the rules, in the order of the view. */
  ids: readonly string[];
  /** Every record in that order. */
  all(): readonly string[];
  groups: readonly GroupColumn[];
  groupRules: SortRule[];
}

/** Pages of one view follow each other: each question is answered once. */
const answered = new WeakMap<LocalTable, Map<string, unknown>>();

export function once<Answer>(table: LocalTable, key: unknown, make: () => Answer): Answer {
  let known = answered.get(table);
  if (!known) answered.set(table, (known = new Map()));
  const name = JSON.stringify(key);
  if (!known.has(name)) known.set(name, make());
  return known.get(name) as Answer;
}

export function readQuestion(
  table: LocalTable,
  view: TableView,
  query: ViewRecordsQuery,
  now = Date.now(),
): LocalQuestion {
  const filters = query.filters ?? view.filters;
  const filter_logic = query.filter_logic ?? view.config.filter_logic ?? view.filter_logic;
  const sorts = sortsOf(table, query.sorts ?? view.sorts);
  const groupRules = sortsOf(table, query.groups ?? view.groups).slice(0, GRID_MAX_GROUP_LEVELS);
  const words = query.search_hide_not_match_rows ? (query.search?.trim() ?? "") : "";
  const searched = words ? searchedFields(table, view, query) : [];

  const columns = [
    ...groupRules.map((rule) => columnOf(table, rule, true)),
    ...sorts.map((rule) => columnOf(table, rule, false)),
  ];
  const all = () => once(table, ["order", groupRules, sorts], () => sortIds(table.ids, columns));
  const ids = once(
    table,
    ["rows", groupRules, sorts, filters, filter_logic, words, searched.map(({ id }) => id), minuteOf(now)],
    () => {
      const fields = new Map(table.fields.map((field) => [field.id, field]));
      return all().filter((id) => {
        const cell = (fieldId: string) => table.cell(id, fieldId);
        return (
          recordMatchesViewFilter(cell, { filters, filter_logic }, fields, now) &&
          (!words || searched.some((field) => cellShowsWords(table, field, cell(field.id), words)))
        );
      });
    },
  );
  return { ids, all, groups: columns.slice(0, groupRules.length), groupRules };
}

/** "Today" is another day after midnight, also when nobody changes the table. */
const minuteOf = (now: number) => Math.floor(now / 60_000);

const sortsOf = ({ fields }: LocalTable, rules: readonly SortRule[]) =>
  rules.filter(({ field_id }) => fields.some(({ id }) => id === field_id));

function columnOf(table: LocalTable, { field_id, direction }: SortRule, asGroup: boolean): GroupColumn {
  const field: RuledField = table.fields.find(({ id }) => id === field_id)!;
  const cell = (id: string) => table.cell(id, field_id);
  const keys = once(table, ["keys", field_id, asGroup], () => {
    const keyOf = createCellKeys(field, (userId) => table.userDisplayNameById?.[userId], asGroup);
    return new Map(table.ids.map((id) => [id, keyOf(cell(id))]));
  });
  return { field, cell, keys, direction };
}

/** The fields in which a search looks. Without a choice it looks where people see what it finds. */
export function searchedFields(
  { fields }: LocalTable,
  view: TableView,
  { search_field_ids: wanted = [] }: ViewRecordsQuery,
): readonly TableField[] {
  const ids = typeof wanted === "string" ? wanted.split(",").filter(Boolean) : wanted;
  return ids.length > 0 ? fields.filter(({ id }) => ids.includes(id)) : resolveDisplayedFields(fields, view);
}

/** Numbers and days are found as people write them, whatever their fields' form. */
export function cellShowsWords(
  { userDisplayNameById }: Pick<LocalTable, "userDisplayNameById">,
  field: TableField,
  cell: CellValue | null | undefined,
  words: string,
): boolean {
  if (isEmptyValue(cell)) return false;
  switch (classOfField(field.field_type)) {
    case "checkbox":
      return false;
    case "number": {
      const shown = searchedNumber(field, Number(cell));
      return numberWords(words).some((figures) => shown.includes(figures));
    }
    case "date": {
      const shown = searchedDate(String(cell), field);
      return dateWords(words, field).some((wanted) => shown.includes(wanted));
    }
    default:
      return contains(formatCellDisplayText(cell, field, { language: "en-US", userDisplayNameById }), words);
  }
}

/*
 * Answers view and search requests from a table held in memory, in the shape of the server's
 * response. `buildLocalViewRecords` applies the request to the saved view and hands over to a
 * builder for rows, board or calendar. Each of them gets the matching ids in order from
 * `readQuestion`, cuts out the slice asked for, and only then turns ids into records. Rows and
 * search share the tree of sub-records, so that a hit's index refers to the same uppermost rows
 * that pages count.
 */
import type {
  CalendarOccurrence,
  KanbanGroup,
  SearchHit,
  SearchRecordsRequest,
  SearchTotal,
  ViewRecordsQuery,
  ViewRecordsResponse,
} from "#protocol/api/table.ts";
import {
  calendarAnswer,
  canHaveDays,
  dayInField,
  expandCalendarOccurrences,
  readDayRange,
} from "#protocol/tables/calendarDays.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import { inColumnOrder, UNGROUPED } from "#protocol/tables/groupPath.ts";
import { groupNode, withoutGroups } from "#protocol/tables/groupStretches.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import { type LinkedRecord, type TableField, type TableView, viewAsAsked } from "#protocol/tables/model.ts";
import { isEmptyValue } from "#protocol/tables/rules.ts";
import { formatCellDisplayText } from "../cellDisplay.ts";
import { itemsOf } from "./filterRules.ts";
import { cellShowsWords, type LocalTable, once, readQuestion, searchedFields } from "./localTable.ts";
import { buildGroups } from "./order.ts";
import { orderSubRecordTree, type SubRecordTree } from "./subRecords.ts";

/**
 * The part of the answer that differs by view type; `buildLocalViewRecords` adds the view and
 * version around it.
 */
type Rows = Pick<
  ViewRecordsResponse,
  "records" | "total" | "matched_total" | "page" | "page_size" | "metadata"
>;

const PAGE_SIZE = 100;

/** What the server would answer, for a table whose records are all in this window. */
export function buildLocalViewRecords(
  table: LocalTable,
  saved: TableView,
  query: ViewRecordsQuery = {},
): ViewRecordsResponse {
  const view = viewAsAsked(saved, query);
  const { id, name, view_type, config } = view;
  const build =
    view_type === "kanban"
      ? buildLocalKanbanRecords
      : view_type === "calendar"
        ? buildLocalCalendarRecords
        : buildRows;
  return {
    view: { id, name, view_type, config },
    latest_version: table.version,
    has_changes: true,
    delta: false,
    ...build(table, view, query),
  };
}

/** The rows of everything that shows records one below the other. */
function buildRows(table: LocalTable, view: TableView, query: ViewRecordsQuery): Rows {
  const { ids, all, groups, groupRules } = readQuestion(table, view, query);
  const tree = treeOf(table, view, ids, all);
  // of records that hang below others, pages and groups count the uppermost
  const rows = tree ? tree.roots : ids;
  const tops = groups.length > 0 ? buildGroups(rows, groups) : undefined;
  // Records of skipped groups leave the rows before paging, so pages count only what remains; the
  // group nodes below are still made from all groups.
  const shown = tops ? withoutGroups(rows, tops, new Set(query.skip_groups)) : rows;

  // An empty list of fields asks for ids alone, which has a page limit of its own.
  const wantsIdsOnly = Array.isArray(query.fields) && query.fields.length === 0;
  const size = clamp(query.page_size ?? PAGE_SIZE, wantsIdsOnly ? TABLE_LIMITS.idPage : TABLE_LIMITS.page);
  const { around } = query;
  // For a record that hangs below others, its uppermost one is sought, since only those are in
  // `shown`.
  const place = around === undefined ? undefined : shown.indexOf(tree ? tree.rootOf(around) : around);
  // The page holding `around` wins over the requested one: at place 250 with 100 per page, that is
  // page 3, starting at row 200. If the record isn't among the rows, the requested page applies
  // and `around_index` is null.
  const page = place !== undefined && place >= 0 ? Math.floor(place / size) + 1 : clamp(query.page ?? 1);
  const first = (page - 1) * size;
  const onPage = shown.slice(first, first + size);
  // Everything below a root comes with it, so a page can hold more records than its size.
  const branches = tree && onPage.flatMap((root) => tree.withAllBelow(root));

  // The totals count every matching record, including sub-records and those in skipped groups,
  // whereas `root_count` counts only the rows that are paged.
  return {
    records: (branches?.map(([id]) => id) ?? onPage).map((id, index) => table.record(id, first + index)),
    total: ids.length,
    matched_total: ids.length,
    page,
    page_size: size,
    metadata: {
      view_type: view.view_type,
      ...(place !== undefined && { around_index: place < 0 ? null : place }),
      ...(tops && { groups: { fields: groupRules, nodes: tops.map(groupNode) } }),
      ...(tree && {
        sub_records: { tree_data: Object.fromEntries(branches!), root_count: shown.length },
      }),
    },
  };
}

/** The tree of a view's records; undefined for one that shows them side by side. */
function treeOf(
  table: LocalTable,
  { config }: TableView,
  ids: readonly string[],
  all: () => readonly string[],
): SubRecordTree | undefined {
  const field = table.fields.find(({ id }) => id === config.subRecordParentFieldId);
  // Only a link back to the same table can form a tree.
  if (field?.field_type !== "link" || field.options.foreignTableId !== field.table_id) return undefined;
  const isThere = once(table, "ids", () => new Set(table.ids));
  return orderSubRecordTree(all(), ids, (id) => {
    // Only the first link counts as parent. If it points to a record that isn't in the table, the
    // record has no parent here.
    const [parent] = (table.cell(id, field.id) ?? []) as readonly LinkedRecord[];
    return parent && isThere.has(parent.id) ? parent.id : undefined;
  });
}

/** A board: a column for each choice or value, with a slice of its records. */
function buildLocalKanbanRecords(table: LocalTable, view: TableView, query: ViewRecordsQuery): Rows {
  // The request's grouping goes first, then the board's configured field, then the view's first
  // group.
  const groupId = query.groups?.[0]?.field_id ?? view.config.group_by_field ?? view.groups[0]?.field_id;
  const field = table.fields.find(({ id }) => id === groupId);
  // Replaces whatever grouping was asked for with exactly the board's field, so that each stretch
  // below belongs to one column.
  const asked = { ...query, groups: field ? [{ field_id: field.id, direction: "asc" as const }] : [] };
  const { ids, groups: columns } = readQuestion(table, view, asked);
  // Ids by column, with null for records without a value. Columns are taken out as they are added,
  // so what is left still needs one.
  const found = new Map<string | null, string[]>();
  for (const { from, to, value } of field
    ? buildGroups(ids, columns)
    : [{ from: 0, to: ids.length, value: null }]) {
    const text = value === null ? null : itemsOf(value).join(",");
    // Appends instead of overwriting, as two stretches can come to the same text.
    found.set(text, [...(found.get(text) ?? []), ...ids.slice(from, to)]);
  }

  const limit = clamp(query.per_group_limit ?? TABLE_LIMITS.kanbanSlice, TABLE_LIMITS.page);
  const groups: KanbanGroup[] = [];
  // The order of calls is the order of columns. A value without records still gets a column, with
  // a count of 0.
  const add = (value: string | null, label: string, color: string | null = null) => {
    const own = found.get(value) ?? [];
    found.delete(value);
    // Each column is paged on its own. With 120 records, offset 100 and limit 50, it gives the
    // last 20 and `has_more` is false, as 150 is not below 120.
    const offset = Math.max(0, Math.floor(query.group_offsets?.[value ?? UNGROUPED] ?? 0));
    groups.push({
      group_value: value,
      group_label: label,
      count: own.length,
      records: own.slice(offset, offset + limit).map((id, index) => table.record(id, offset + index)),
      offset,
      per_group_limit: limit,
      has_more: offset + limit < own.length,
      color,
    });
  };
  // Without a field, the one column holding everything is always shown; with one, only if some
  // record lacks a value.
  const hasRest = !field || found.has(null);
  if (field && classOfField(field.field_type) === "select")
    // also those that nothing has
    for (const { value, label, color } of new Map(
      (field.options.choices ?? []).filter(({ value }) => value).map((choice) => [choice.value, choice]),
    ).values())
      add(value, label || value, color ?? null);
  // Both states get a column even when no record has them, unchecked first.
  if (field?.field_type === "checkbox") for (const value of ["false", "true"]) add(value, value);
  if (field) {
    // Values not covered above, such as those of a choice that no longer exists; without this step
    // their records would be missing from the board.
    const others = [...found.keys()].filter((key) => key !== null);
    const labelOf = (value: string) => columnLabel(table, field, value);
    for (const value of inColumnOrder(others, field, labelOf)) add(value, labelOf(value));
  }
  if (hasRest) add(null, table.ungroupedLabel ?? "");

  // The records are inside the groups, so the list at the top stays empty.
  return {
    records: [],
    total: ids.length,
    matched_total: ids.length,
    page: 1,
    page_size: limit,
    metadata: { view_type: "kanban", group_by_field: field?.id ?? null, groups },
  };
}

/** A value in words, by which columns are named: lists of people and choices read as the names in them. */
function columnLabel({ userDisplayNameById }: LocalTable, field: TableField, value: string): string {
  const fieldClass = classOfField(field.field_type);
  if (fieldClass !== "user" && fieldClass !== "multi_select") return value;
  // Splitting undoes the comma join by which the column's key was made.
  return formatCellDisplayText(value.split(","), field, { language: "en-US", userDisplayNameById });
}

/** Records on the days that they last, each day for itself. */
function buildLocalCalendarRecords(table: LocalTable, view: TableView, query: ViewRecordsQuery): Rows {
  const page = clamp(query.page ?? 1);
  const page_size = clamp(query.page_size ?? PAGE_SIZE, TABLE_LIMITS.page);
  const fieldNamed = (wanted: string | undefined) =>
    table.fields.find((field) => field.id === wanted && canHaveDays(field));
  const start = fieldNamed(view.config.date_field);
  const end = fieldNamed(view.config.end_date_field);
  // Without a usable start field no record can be placed on a day.
  if (!start) return calendarAnswer(page, page_size, null);

  // The day is taken as the field sees it; null for an empty cell.
  const dayOf = (id: string, field = start) => {
    const cell = table.cell(id, field.id);
    return isEmptyValue(cell) ? null : dayInField(field, String(cell as string));
  };
  const range = readDayRange(query.date_range);
  const firsts: string[] = [];
  // Records without a first day, or with no day in the range, drop out here. Pages and `total`
  // therefore count records, not occurrences: one lasting three days takes one place on a page.
  const spans = readQuestion(table, view, { ...query, groups: [] }).ids.flatMap((id) => {
    const first = dayOf(id);
    if (first === null) return [];
    // Noted before the range is applied, so the bounds also cover records outside the days on
    // view.
    firsts.push(first);
    const days = expandCalendarOccurrences({ first, last: end ? dayOf(id, end) : null }, range);
    return days.length > 0 ? [{ id, days }] : [];
  });
  const occurrences = spans
    .slice((page - 1) * page_size, page * page_size)
    .flatMap(({ id, days }, index): CalendarOccurrence[] => {
      const record = table.record(id, index);
      // All days of a record share one record object.
      return days.map((day) => ({ ...day, record }));
    });
  // Sorted so that the two ends are the bounds; they cover first days only, not end days.
  firsts.sort();
  return calendarAnswer(page, page_size, {
    date_field: start.id,
    end_date_field: end?.id,
    date_range: query.date_range,
    occurrences,
    total: spans.length,
    date_bounds: firsts.length > 0 ? { min: firsts[0]!, max: firsts.at(-1)! } : null,
  });
}

/** The cells that show the words: from row to row, each from its first column on. */
export function findLocalCells(
  table: LocalTable,
  saved: TableView,
  { search, query = {}, field_id, skip = 0, take = PAGE_SIZE }: SearchRecordsRequest,
): [SearchTotal, ...SearchHit[]] {
  const view = viewAsAsked(saved, query);
  // Words of nothing but spaces count as no search and find nothing.
  const words = search.trim();
  // A given `field_id` narrows the search to that one field, overriding the request's own choice
  // of fields.
  const asked = field_id ? { ...query, search_field_ids: [field_id] } : query;
  // `skip` and `take` stay out of the key because the list holds every hit; they are applied only
  // to the answer.
  const hits = once(table, ["hits", view.id, asked, words], (): SearchHit[] => {
    if (!words) return [];
    const fields = searchedFields(table, view, asked);
    const { ids, all } = readQuestion(table, view, asked);
    const tree = treeOf(table, view, ids, all);
    // `index` is the place of the uppermost row, so hits in its sub-records carry the same number.
    return (tree?.roots ?? ids).flatMap((row, index) =>
      (tree ? tree.withAllBelow(row).map(([id]) => id) : [row]).flatMap((id) =>
        fields
          .filter((field) => cellShowsWords(table, field, table.cell(id, field.id), words))
          .map((field) => ({ id, field_id: field.id, index })),
      ),
    );
  });
  // The total always leads, even without hits. With 240 hits, skip 200 and take 100, it says 240
  // and 40 hits follow.
  return [{ __meta: true, total_count: hits.length }, ...hits.slice(skip, skip + take)];
}

/**
 * Gives a whole number from 1 to `most`: 0 becomes 1 and 2.7 becomes 2. NaN and infinite values
 * give 1, not the upper limit.
 */
const clamp = (value: number, most = Number.MAX_SAFE_INTEGER) =>
  Number.isFinite(value) ? Math.min(Math.max(Math.floor(value), 1), most) : 1;

import type { ResourceRole } from "#protocol/api/resource.ts";
import type { GroupNode, ViewRecordsQuery, ViewRecordsResponse } from "#protocol/api/table.ts";
import { groupPath } from "#protocol/tables/groupPath.ts";
import { GRID_MAX_GROUP_LEVELS, TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { CellValue, SortRule, TableRecord, TableView } from "#protocol/tables/model.ts";
import { fieldsOf, maySee, type StoredField } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import { readRecords } from "../recordRows.ts";
import { findTable, type Source, type TableRow } from "../schema.ts";
import type { createLists, Sorting } from "./lists.ts";
import { searchIn } from "./searchIn.ts";
import { type Condition, join, whereRules } from "./where.ts";

export interface ViewQuestion {
  tableId: string;
  /** With every rule, also on fields that whoever asks may not see. */
  view: TableView;
  role: ResourceRole;
  query: ViewRecordsQuery;
}

type Lists = ReturnType<typeof createLists>;

const PAGE_SIZE = 100;

/** A page of a view, and what is to be known of the whole. */
export function viewRecords(
  source: Source,
  lists: Lists,
  { tableId, view, role, query }: ViewQuestion,
): ViewRecordsResponse {
  const table = findTable(source, tableId)!;
  const all = fieldsOf(source, tableId);
  const visible = all.filter((field) => maySee(field, role));
  const groups = sortingsOf(visible, query.groups ?? view.groups, true).slice(0, GRID_MAX_GROUP_LEVELS);
  const sorts = query.sorts ? sortingsOf(visible, query.sorts) : sortingsOf(all, view.sorts);
  const list = lists.of(table, [...groups, ...sorts], whereOf(source, table, all, visible, view, query));

  const tree = groups.length > 0 ? groupTree(source, lists, table, list, groups) : undefined;
  const shown = tree ? withoutGroups(list, tree, new Set(query.skip_groups)) : list;
  const { isIdsOnly, fields } = wantedFields(visible, query.fields);
  const pageSize = clamp(query.page_size ?? PAGE_SIZE, isIdsOnly ? TABLE_LIMITS.idPage : TABLE_LIMITS.page);
  const aroundIndex =
    query.around === undefined ? undefined : shown.indexOf(numberOf(source, table, query.around));
  const page =
    aroundIndex !== undefined && aroundIndex >= 0
      ? Math.floor(aroundIndex / pageSize) + 1
      : clamp(query.page ?? 1);
  const from = (page - 1) * pageSize;
  const ns = shown.slice(from, from + pageSize);
  const records = isIdsOnly ? readIds(source, table, ns) : readRecords(source, table, fields, ns);

  return {
    view: { id: view.id, name: view.name, view_type: view.view_type, config: view.config },
    records: records.map((record, index) => ({
      ...record,
      ...(query.field_key_type === "name" && { fields: byName(fields, record.fields) }),
      order: from + index,
    })),
    total: list.length,
    matched_total: list.length,
    page,
    page_size: pageSize,
    latest_version: table.version,
    has_changes: true,
    delta: false,
    metadata: {
      view_type: view.view_type,
      ...(aroundIndex !== undefined && { around_index: aroundIndex < 0 ? null : aroundIndex }),
      ...(tree && {
        groups: {
          fields: groups.map(({ field, direction }) => ({ field_id: field.id, direction })),
          nodes: tree.map(toNode),
        },
      }),
    },
  };
}

/** The view's own rules also ask about fields that not everybody may see; those that come along don't. */
export function whereOf(
  source: Source,
  table: TableRow,
  all: readonly StoredField[],
  visible: readonly StoredField[],
  view: Pick<TableView, "filters" | "filter_logic">,
  query: ViewRecordsQuery,
): Condition {
  const logic = query.filter_logic ?? view.filter_logic;
  const rules = query.filters
    ? whereRules(visible, query.filters, logic)
    : whereRules(all, view.filters, logic);
  const words = query.search?.trim();
  if (!words || !query.search_hide_not_match_rows) return rules;
  const wanted = listOf(query.search_field_ids);
  const searched = wanted ? visible.filter(({ id }) => wanted.includes(id)) : visible;
  return join([rules, searchIn(source, table, searched, words)], "and");
}

const sortingsOf = (fields: readonly StoredField[], rules: readonly SortRule[], asGroup = false): Sorting[] =>
  rules.flatMap(({ field_id, direction }) => {
    const field = fields.find(({ id }) => id === field_id);
    return field ? [{ field, direction, asGroup }] : [];
  });

// ---- Groups

interface Group {
  /** Its stretch of the list. */
  from: number;
  to: number;
  path: string;
  value: CellValue | null;
  children: Group[];
}

/** The groups are the first that the list is sorted by, so that each is a stretch of it. */
function groupTree(
  source: Source,
  lists: Lists,
  table: TableRow,
  list: readonly number[],
  groups: readonly Sorting[],
): Group[] {
  const keys = groups.map(({ field }) => lists.keys.of(table, field, true));
  const first: number[] = [];
  const build = (level: number, from: number, to: number): Group[] => {
    const found: Group[] = [];
    const levelKeys = keys[level];
    if (!levelKeys) return found;
    for (let start = from; start < to;) {
      const key = levelKeys[list[start]!] ?? null;
      let end = start + 1;
      while (end < to && (levelKeys[list[end]!] ?? null) === key) end++;
      first.push(list[start]!);
      found.push({ from: start, to: end, path: "", value: null, children: build(level + 1, start, end) });
      start = end;
    }
    return found;
  };
  const tree = build(0, 0, list.length);

  const fields = groups.map(({ field }) => field);
  const records = readRecords(source, table, fields, [...new Set(first)]);
  const numbers = [...new Set(first)];
  const cells = new Map(records.map((record, index) => [numbers[index]!, record.fields]));
  const name = (nodes: readonly Group[], level: number, outer: readonly (CellValue | null)[]) => {
    for (const node of nodes) {
      node.value = cells.get(list[node.from]!)?.[fields[level]!.id] ?? null;
      const values = [...outer, node.value];
      node.path = groupPath(values);
      name(node.children, level + 1, values);
    }
  };
  name(tree, 0, []);
  return tree;
}

const toNode = ({ from, to, value, children }: Group): GroupNode => ({
  group_value: value,
  count: to - from,
  ...(children.length > 0 && { children: children.map(toNode) }),
});

function withoutGroups(
  list: readonly number[],
  tree: readonly Group[],
  skipped: ReadonlySet<string>,
): readonly number[] {
  if (skipped.size === 0) return list;
  const shown: number[] = [];
  const add = (nodes: readonly Group[]) => {
    for (const { from, to, path, children } of nodes)
      if (skipped.has(path)) continue;
      else if (children.length > 0) add(children);
      else for (let at = from; at < to; at++) shown.push(list[at]!);
  };
  add(tree);
  return shown;
}

// ---- Records

function wantedFields(visible: readonly StoredField[], fields: ViewRecordsQuery["fields"]) {
  const wanted = listOf(fields);
  return {
    isIdsOnly: Array.isArray(fields) && fields.length === 0,
    fields: wanted ? visible.filter(({ id, name }) => wanted.includes(id) || wanted.includes(name)) : visible,
  };
}

function readIds(source: Source, table: TableRow, ns: readonly number[]): TableRecord[] {
  const rows = source.query<{ n: number; id: string }>({
    text: `SELECT n, id FROM ${recordsTable(table.no)} WHERE n IN (SELECT value FROM json_each(?))`,
    values: [JSON.stringify(ns)],
  });
  const ids = new Map(rows.map(({ n, id }) => [n, id]));
  // whoever asks for ids reads nothing else
  return ns.flatMap((n) => (ids.has(n) ? [{ id: ids.get(n)! } as TableRecord] : []));
}

export function numberOf(source: Source, { no }: TableRow, recordId: string): number {
  const [row] = source.query<{ n: number }>({
    text: "SELECT n FROM record_places WHERE record_id = ? AND table_no = ?",
    values: [recordId, no],
  });
  return row?.n ?? -1;
}

const byName = (fields: readonly StoredField[], cells: TableRecord["fields"]) =>
  Object.fromEntries(fields.flatMap(({ id, name }) => (cells[id] === undefined ? [] : [[name, cells[id]]])));

function listOf(value: string | readonly string[] | undefined): readonly string[] | undefined {
  const list = typeof value === "string" ? value.split(",").map((part) => part.trim()) : value;
  const given = list?.filter(Boolean);
  return given && given.length > 0 ? given : undefined;
}

const clamp = (value: number, most = Number.MAX_SAFE_INTEGER) =>
  Number.isFinite(value) ? Math.min(Math.max(Math.floor(value), 1), most) : 1;

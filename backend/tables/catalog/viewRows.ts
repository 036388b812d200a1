import type { CreateViewRequest, FieldUsage } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { FilterLogic, TableView, ViewConfig, ViewType } from "#protocol/tables/model.ts";
import type { Backend } from "../../core/backend.ts";
import type { Database } from "../../core/database.ts";
import { isoTime } from "../../core/time.ts";
import { tableFailure } from "../failures.ts";
import type { Source, TableRow, ViewRow } from "../schema.ts";

/** The settings of a view that are stored as JSON. */
export type ViewSettings = Pick<
  TableView,
  | "description"
  | "filters"
  | "filter_logic"
  | "sorts"
  | "groups"
  | "visible_fields"
  | "field_order"
  | "column_meta"
  | "config"
  | "is_shared"
>;

export const NO_SETTINGS: ViewSettings = {
  description: "",
  filters: [],
  filter_logic: "and",
  sorts: [],
  groups: [],
  visible_fields: [],
  field_order: [],
  column_meta: {},
  config: {},
  is_shared: false,
};

/** A table's views in the order that people gave them: the first is the one with which the table opens. */
export const viewsOf = (db: Source, tableId: string): TableView[] =>
  db
    .query<ViewRow>({
      text: "SELECT * FROM table_views WHERE table_id = ? ORDER BY place, created_at, id",
      values: [tableId],
    })
    .map(toView);

export function findView(db: Source, viewId: string): TableView | undefined {
  const [row] = db.query<ViewRow>({ text: "SELECT * FROM table_views WHERE id = ?", values: [viewId] });
  return row && toView(row, row.place);
}

/** A view with every rule, also on fields that not everybody may see. */
function toView(row: ViewRow, order: number): TableView {
  const settings = readSettings(row);
  const { filter_logic } = settings;
  return {
    ...settings,
    // older parts of the pages read it there
    config: { ...settings.config, filter_logic },
    id: row.id,
    table_id: row.table_id,
    name: row.name,
    view_type: row.type as ViewType,
    is_locked: row.is_locked === 1,
    order,
    created_at: row.created_at,
    updated_at: row.updated_at,
  };
}

const readSettings = (row: Pick<ViewRow, "settings">): ViewSettings => ({
  ...NO_SETTINGS,
  ...(JSON.parse(row.settings) as Partial<ViewSettings>),
});

export type NewView = Partial<Omit<CreateViewRequest, "table_id" | "config">> & {
  name: string;
  config?: ViewConfig;
};

/** Adds a view at the end of the others, within the caller's transaction; answers its id. */
export function insertView({ db, now }: Pick<Backend, "db" | "now">, table: TableRow, view: NewView): string {
  const { name, view_type = "grid", is_locked = false, ...settings } = view;
  const places = db.all<{ place: number }>`SELECT place FROM table_views WHERE table_id = ${table.id}`;
  if (places.length >= TABLE_LIMITS.views)
    throw tableFailure("TABLE_LIMIT", { values: { limit: TABLE_LIMITS.views } });
  const [id, time] = [newId(now()), isoTime(now())];
  const place = Math.max(-1, ...places.map((row) => row.place)) + 1;
  db.run`INSERT INTO table_views (id, table_id, name, type, place, is_locked, settings, created_at, updated_at)
    VALUES (${id}, ${table.id}, ${name}, ${view_type}, ${place}, ${Number(is_locked)},
      ${JSON.stringify(merged(NO_SETTINGS, settings))}, ${time}, ${time})`;
  return id;
}

export function writeSettings(
  { db, now }: Pick<Backend, "db" | "now">,
  viewId: string,
  changes: Partial<ViewSettings>,
) {
  const before = readSettings(db.get<ViewRow>`SELECT settings FROM table_views WHERE id = ${viewId}`!);
  db.run`UPDATE table_views SET settings = ${JSON.stringify(merged(before, changes))}, config_rev = config_rev + 1,
    updated_at = ${isoTime(now())} WHERE id = ${viewId}`;
}

/** How rules go together stands once, whichever of its two places somebody writes. */
function merged(before: ViewSettings, changes: Partial<ViewSettings>): ViewSettings {
  const { filter_logic: logicOfConfig, ...config } = changes.config ?? before.config;
  const filter_logic =
    (changes.config && readLogic(logicOfConfig)) ?? changes.filter_logic ?? before.filter_logic;
  return { ...before, ...changes, filter_logic, config };
}

const readLogic = (logic: unknown): FilterLogic | undefined =>
  logic === "and" || logic === "or" ? logic : undefined;

/** For what a view uses a field beside showing it. */
export function usageOf(view: TableView, fieldId: string): FieldUsage[] {
  const has = (rules: readonly { field_id: string }[]) => rules.some((rule) => rule.field_id === fieldId);
  const usage: FieldUsage[] = [];
  if (has(view.filters)) usage.push("filter");
  if (has(view.sorts)) usage.push("sort");
  if (has(view.groups)) usage.push("group");
  if (Object.values(view.config).includes(fieldId)) usage.push("config");
  return usage;
}

/**
 * A new field shows in the grids that leave out some of the others. Where somebody has picked a few, or has locked the
 * view, it doesn't.
 */
export function showInGrids(db: Database, tableId: string, fieldId: string, others: number) {
  changeAll(db, tableId, (before, { type, is_locked }) => {
    const { visible_fields } = before;
    const showsMost = visible_fields.length > 0 && visible_fields.length * 2 >= others;
    return type === "grid" && is_locked === 0 && showsMost && !visible_fields.includes(fieldId)
      ? { ...before, visible_fields: [...visible_fields, fieldId] }
      : before;
  });
}

/** The fields have gone: no view filters, sorts, groups or shows by them any more. */
export function forgetFields(db: Database, tableId: string, ids: readonly string[]) {
  const stays = ({ field_id }: { field_id: string }) => !ids.includes(field_id);
  const without = <Value>(values: Record<string, Value>, isGone: (key: string, value: Value) => boolean) =>
    Object.fromEntries(Object.entries(values).filter(([key, value]) => !isGone(key, value)));
  changeAll(db, tableId, (before) => ({
    ...before,
    filters: before.filters.filter(stays),
    sorts: before.sorts.filter(stays),
    groups: before.groups.filter(stays),
    visible_fields: before.visible_fields.filter((id) => !ids.includes(id)),
    field_order: before.field_order.filter((id) => !ids.includes(id)),
    column_meta: without(before.column_meta, (id) => ids.includes(id)),
    config: without(before.config, (_, value) => ids.includes(value as string)),
  }));
}

/** The field holds something else now, about which the old questions mean nothing. */
export function forgetFilters(db: Database, tableId: string, fieldId: string) {
  changeAll(db, tableId, (before) => ({
    ...before,
    filters: before.filters.filter(({ field_id }) => field_id !== fieldId),
  }));
}

/** Takes new values of choices over into conditions about them. */
export function renameInFilters(
  db: Database,
  tableId: string,
  fieldId: string,
  renamed: ReadonlyMap<unknown, string>,
) {
  const rename = (value: unknown) => renamed.get(value) ?? value;
  changeAll(db, tableId, (before) => ({
    ...before,
    filters: before.filters.map((rule) =>
      rule.field_id === fieldId
        ? { ...rule, value: Array.isArray(rule.value) ? rule.value.map(rename) : rename(rule.value) }
        : rule,
    ),
  }));
}

function changeAll(
  db: Database,
  tableId: string,
  change: (before: ViewSettings, view: ViewRow) => ViewSettings,
) {
  const rows = db.all<ViewRow>`SELECT * FROM table_views WHERE table_id = ${tableId}`;
  for (const row of rows) {
    const settings = JSON.stringify(change(readSettings(row), row));
    if (settings !== row.settings)
      db.run`UPDATE table_views SET settings = ${settings}, config_rev = config_rev + 1 WHERE id = ${row.id}`;
  }
}

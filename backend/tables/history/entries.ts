/*
 * Answers one page of a table's or a record's history: it finds groups of changes that belong
 * together, newest first, and turns their stored rows into operations with readable items.
 * historyPage has findGroups choose and count the groups, changesOf load the rows of each, and
 * operationsOf put them into words. Rows name fields by id, so every group is told against the
 * fields as they were at its newest loaded row, and what a new record held is worked out for that
 * same moment. Fields that the reader's role may not see are dropped before an item is made of
 * them.
 */
import type { ResourceRole } from "#protocol/api/resource.ts";
import type { HistoryItem, HistoryOperation, HistoryPage } from "#protocol/api/table.ts";
import type { FieldsChange } from "../catalog/fieldHistory.ts";
import { everyField, maySee, type StoredField } from "../fields.ts";
import { namesIn } from "../query/people.ts";
import {
  COUNT,
  type HistoryRow,
  NO_GROUP,
  POSITION,
  RECORD,
  type RecordHistory,
  type WrittenVia,
} from "../records/history.ts";
import { findTable, type Source, type TableRow } from "../schema.ts";
import { excerpts } from "./excerpts.ts";
import { fieldsAt, historyId, recordsAt } from "./past.ts";
import { createTitler, titlesOf } from "./titles.ts";

/** How many changes are told of what was done at once. */
const CHANGES_TOLD = 50;

/**
 * The bound in cursor is exclusive, so a first page needs a number above every entry. The limit
 * must be at least 1: next_cursor is read from the last group shown.
 */
export interface HistoryQuestion {
  tableId: string;
  /** The one record whose history is asked for. */
  recordId?: string | undefined;
  role: ResourceRole;
  /** The number of an entry: those before it are told. */
  cursor: number;
  limit: number;
  /**
   * When false, a group is left out if its last change has been undone.
   */
  withUndone: boolean;
  /** The person whose own work alone is asked for. */
  userId?: string | undefined;
}

/** A kind of change in a table's history, put into words in the reader's language. */
export type ActionName =
  | "create"
  | "update"
  | "delete"
  | "import"
  | "field_create"
  | "field_delete"
  | "field_convert"
  | "table_create"
  | "table_trash";

/** An agent's name, and whether its run is the reader's own, only the main thread knows. */
export interface ToldOperation extends Omit<HistoryOperation, "action_display" | "agent_name"> {
  action: ActionName;
  via: WrittenVia;
  agent_session_id: string | null;
}

/**
 * The further columns that SELECT * brings along. A null in undone_by means that the change still
 * stands.
 */
type Row = HistoryRow & {
  created_at: string;
  user_id: string;
  via: WrittenVia;
  undone_by: string | null;
  agent_run_id: string | null;
  agent_session_id: string | null;
};

/**
 * Changes that share a group_id. Pages are ordered and continued by last, so a group isn't split
 * between two pages.
 */
interface Group {
  id: string;
  /** The number of the group's last change. */
  last: number;
}

/**
 * The table must exist, as the lookup isn't checked. With limit 2 and groups ending at 9, 7 and 4,
 * the page shows 9 and 7 and next_cursor is 7; the next page asks for last < 7 and begins with 4.
 */
export function historyPage(
  source: Source,
  question: HistoryQuestion,
): Omit<HistoryPage, "operations"> & { operations: ToldOperation[] } {
  const { tableId, recordId, role, limit } = question;
  const table = findTable(source, tableId)!;
  const { groups, total } = findGroups(source, question);
  const shown = groups.slice(0, limit);
  const told = { source, table, role, names: namesIn(source, table) };
  return {
    operations: shown.flatMap((group) => operationsOf(told, changesOf(source, tableId, group, recordId))),
    total,
    next_cursor: groups.length > limit ? historyId(shown.at(-1)!.last) : null,
  };
}

/** Finds groups of changes: one more than asked for, which tells that there are more. */
function findGroups(
  source: Source,
  { tableId, recordId, userId, withUndone, cursor, limit }: HistoryQuestion,
): { groups: Group[]; total: number } {
  // a record has few changes: the plus keeps the database from going through all of its table's
  const own = recordId === undefined ? "table_id = ?" : "+table_id = ? AND record_id = ?";
  // Both conditions are tested on the row of the group's last change alone, because the join below
  // picks just that row. What an agent's run did under the person's id doesn't count as their own
  // work.
  const conditions = [
    ...(userId === undefined ? [] : ["user_id = ? AND agent_run_id IS NULL"]),
    ...(withUndone ? [] : ["undone_by IS NULL"]),
  ];
  // an index alone answers which groups there are
  const filter =
    conditions.length > 0 ? `JOIN table_history ON no = last WHERE ${conditions.join(" AND ")}` : "";
  // Rows without a group would otherwise fall together into one. For a single record, max(no) runs
  // over that record's rows, so last is its own latest change in the group.
  const all = `SELECT id, last FROM (SELECT group_id AS id, max(no) AS last FROM table_history
    WHERE ${own} AND group_id <> '${NO_GROUP}' GROUP BY group_id) ${filter}`;
  // The order follows the question marks in the text: table, record, person. Cursor and limit come
  // after them in the second query.
  const values = [
    tableId,
    ...(recordId === undefined ? [] : [recordId]),
    ...(userId === undefined ? [] : [userId]),
  ];
  // Counted without the cursor, so the total doesn't shrink from page to page.
  const [count] = source.query<{ total: number }>({ text: `SELECT count(*) AS total FROM (${all})`, values });
  const groups = source.query<Group>({
    text: `SELECT id, last FROM (${all}) WHERE last < ? ORDER BY last DESC LIMIT ?`,
    values: [...values, cursor, limit + 1],
  });
  return { groups, total: count!.total };
}

/**
 * The rows are cut off at CHANGES_TOLD, but count covers the whole group, even when one record is
 * asked for. An import row that says 200 beside a schema row gives 200 + 0. A lone schema row sums
 * to 0, which nullif makes null, so count(*) answers 1.
 */
function changesOf(source: Source, tableId: string, { id }: Group, recordId: string | undefined) {
  const own =
    recordId === undefined
      ? "table_id = ? AND group_id = ?"
      : "+table_id = ? AND +group_id = ? AND record_id = ?";
  // Newest first matters beyond the display: operationsOf takes the first row's number as the
  // moment to look back to.
  const rows = source.query<Row>({
    text: `SELECT * FROM table_history WHERE ${own}
      ORDER BY no DESC LIMIT ${CHANGES_TOLD}`,
    values: [tableId, id, ...(recordId === undefined ? [] : [recordId])],
  });
  // fields that an import made for its records are none of them
  const [{ count }] = source.query<{ count: number }>({
    text: `SELECT coalesce(nullif(sum(CASE WHEN action = 'schema' THEN 0
        WHEN record_id IS NULL THEN coalesce(changes ->> '$.${COUNT}[1]', 1) ELSE 1 END), 0), count(*)) AS count
      FROM table_history WHERE table_id = ? AND group_id = ?`,
    values: [tableId, id],
  }) as [{ count: number }];
  return { rows, count };
}

interface Told {
  source: Source;
  table: TableRow;
  role: ResourceRole;
  names: ReadonlyMap<string, string>;
}

/**
 * Needs at least one row, which holds for a group from findGroups, since it was found by its rows.
 */
function operationsOf(
  { source, table, role, names }: Told,
  { rows, count }: { rows: readonly Row[]; count: number },
): ToldOperation[] {
  const last = rows[0]!.no;
  // Later entries win in the map: a field that was there at that moment has its type of then, and
  // one that was already deleted is still found through everyField.
  const fields = new Map(
    [...everyField(source, table.id), ...fieldsAt(source, table.id, last)].map((field) => [field.id, field]),
  );
  const idsOf = (some: readonly Row[]) => some.flatMap(({ record_id }) => record_id ?? []);
  const titles = titlesOf(source, table.id, idsOf(rows));
  // a new record stores nothing: what it held is found out from what came later
  const made = recordsAt(source, table, last, idsOf(rows.filter(({ action }) => action === "create")));
  // Worked out for all rows beforehand, so that the titler gets every value at once and cellItems
  // can reuse the result.
  const changes = new Map(rows.map((row) => [row.no, cellChanges(row)]));
  const titled = createTitler(
    source,
    [...changes.values()]
      .flat()
      .flatMap(({ field, before, after }) => [[field, before] as const, [field, after] as const]),
  );

  return rows.map((row) => ({
    id: historyId(row.no),
    record_id: row.record_id,
    record_title: row.record_id && (titles.get(row.record_id) ?? null),
    created_at: row.created_at,
    operation_group_id: row.group_id,
    group_count: count,
    user: { id: row.user_id, name: names.get(row.user_id) ?? "" },
    action: actionOf(row),
    via: row.via,
    is_undone: row.undone_by !== null,
    editor_type: row.agent_run_id ? "agent" : "user",
    agent_run_id: row.agent_run_id,
    agent_session_id: row.agent_session_id,
    items: row.action === "schema" ? fieldItems(row) : cellItems(row),
  }));

  // A row for many records has no cells to tell. For a new record each cell becomes a change from
  // null to its value after the group's last change. Keys without a field, such as the one for the
  // position, drop out here.
  function cellChanges(
    row: Row,
  ): { field: StoredField | undefined; key: string; before: unknown; after: unknown }[] {
    if (row.record_id === null) return [];
    const all =
      row.action === "create"
        ? [...(made.get(row.record_id)?.cells ?? [])].map(([key, value]) => [key, [null, value]] as const)
        : Object.entries(JSON.parse(row.changes) as RecordHistory);
    return all.flatMap(([key, [before, after]]) => {
      const field = fields.get(key);
      const isKnown = field && maySee(field, role) && !field.field_type.startsWith("last_modified");
      return isKnown ? [{ field, key, before, after }] : [];
    });
  }

  function cellItems(row: Row): HistoryItem[] {
    const items = changes.get(row.no)!.map(({ field, key, before, after }): HistoryItem => ({
      field_key: key,
      field_name: field!.name,
      field_type: field!.field_type,
      ...excerpts(titled(field, before), titled(field, after)),
    }));
    // Read once more for the two keys that cellChanges has dropped: a move is added at the end, a
    // deletion at the front.
    const special = JSON.parse(row.changes) as RecordHistory;
    if (POSITION in special) items.push(sign("_order"));
    if (RECORD in special) items.unshift({ ...sign("_deleted"), before: false, after: true });
    return items;
  }

  // After a conversion the spare field carries the former type. If text became a number, the field
  // is a number and its spare is text by then, so before says text and after says number. A
  // created field has no before, a deleted one no after.
  function fieldItems({ changes }: Row): HistoryItem[] {
    const { kind, fields: ids, spare } = JSON.parse(changes) as FieldsChange;
    return ids.flatMap((id) => {
      const field = fields.get(id);
      if (!field || !maySee(field, role)) return [];
      const { name, field_type } = field;
      const before = { name, field_type: (spare && fields.get(spare)?.field_type) || field_type };
      return [
        {
          field_key: `field:${id}`,
          field_name: name,
          field_type,
          ...(kind !== "created" && { before }),
          ...(kind !== "deleted" && { after: { name, field_type } }),
        },
      ];
    });
  }
}

const sign = (field_key: string): HistoryItem => ({ field_key, field_name: null, field_type: null });

/**
 * A row that has no record and isn't about the table or its fields stands for an import.
 */
function actionOf({ action, record_id, changes }: Row): ActionName {
  switch (action) {
    case "made":
      return "table_create";
    case "trashed":
      return "table_trash";
    case "schema":
      return FIELD_ACTIONS[(JSON.parse(changes) as FieldsChange).kind];
    default:
      return record_id === null ? "import" : action;
  }
}

/**
 * The Record type makes the compiler ask for a name whenever a kind is added.
 */
const FIELD_ACTIONS: Record<FieldsChange["kind"], ActionName> = {
  created: "field_create",
  deleted: "field_delete",
  converted: "field_convert",
};

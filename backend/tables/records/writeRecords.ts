import type { SQLInputValue } from "node:sqlite";
import { type CellConflict, type RecordsAction, TABLE_EVENT } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import { isSameCell } from "#protocol/tables/cells.ts";
import { applyFieldDefaultValues } from "#protocol/tables/defaults.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { CellValue, LinkedRecord } from "#protocol/tables/model.ts";
import { allocatePositionIds } from "#protocol/tables/positions.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { isoTime } from "../../core/time.ts";
import { fromColumn, toColumn } from "../columns.ts";
import { tellTable } from "../events.ts";
import { tableFailure } from "../failures.ts";
import { fieldsOf, hasHiddenFields, type StoredField } from "../fields.ts";
import { column, type RecordRow, recordsTable } from "../physical.ts";
import { readLinks, readRecords } from "../recordRows.ts";
import { findTable, type TableRow } from "../schema.ts";
import { checkCells, type CheckedCells, type Refusal } from "./checkCells.ts";
import { removeLinks, touchLinking, type Touched, writeLinks } from "./links.ts";

export interface RecordChanges {
  /** They come to stand in this order. */
  create?: readonly NewRecord[];
  update?: readonly ChangedRecord[];
  /** Ids. */
  remove?: readonly string[];
}

export interface NewRecord {
  id?: string | undefined;
  /** By field id. Missing ones get their defaults, null stays empty. */
  fields: Readonly<Record<string, unknown>>;
  /** Its key among the others; at the end without one. */
  position?: string | undefined;
}

export interface ChangedRecord {
  id: string;
  fields: Readonly<Record<string, unknown>>;
  /** The cells as they were when the person began. */
  base?: Readonly<Record<string, unknown>> | undefined;
  position?: string | undefined;
}

export interface WriteOptions {
  who: Actor;
  /** Those that the person may see; all without it. */
  fields?: readonly StoredField[] | undefined;
  /** What belongs together is undone together. */
  groupId?: string | undefined;
  via: "request" | "document" | "import" | "form" | "undo" | "schema";
}

export interface WrittenRecords {
  /** The same as `version` when nothing has changed. */
  previousVersion: number;
  version: number;
  /** Ids, also of those that stood already because they were sent before. */
  created: string[];
  updated: string[];
  removed: string[];
  refused: Refusal[];
  conflicts: CellConflict[];
}

/** Windows get more than this by asking. */
const RECORDS_TOLD = 50;

type StoredRow = RecordRow & Record<string, unknown>;

/**
 * The only way to write records, whoever asks. The caller has asked whether `who` may; everything else is done here,
 * in one transaction: defaults, checks, links with their other ends, history, versions, events.
 */
export function writeRecords(
  backend: Backend,
  { id: tableId }: Pick<TableRow, "id">,
  { create = [], update = [], remove = [] }: RecordChanges,
  { who, fields: allowed, groupId = newId(), via }: WriteOptions,
): WrittenRecords {
  const { db, resources, now } = backend;
  return db.transaction(() => {
    const table = findTable(db, tableId);
    if (!table) throw failure("NOT_FOUND");
    const fields = fieldsOf(db, tableId);
    const byId = new Map(fields.map((field) => [field.id, field]));
    const primary = fields.find(({ is_primary }) => is_primary);
    const name = recordsTable(table.no);
    const [version, time] = [table.version + 1, isoTime(now())];
    const written: WrittenRecords = {
      previousVersion: table.version,
      version: table.version,
      created: [],
      updated: [],
      removed: [],
      refused: [],
      conflicts: [],
    };
    const touched: Touched = new Map();
    const changed = new Set<number>();
    const counts = { created: 0, updated: 0, moved: 0, removed: 0 };

    createAll();
    updateAll();
    removeAll();
    settle();
    return written;

    function createAll() {
      const known = new Set(findRows(create.flatMap(({ id }) => id ?? [])).keys());
      const { cells, refused } = checkCells(allowed ?? fields, create, { alone: via === "document" });
      written.refused.push(...refused);
      // a default that no longer fits its field stays away, and the record comes all the same
      const defaults = checkCells(
        fields,
        create.map(({ fields: sent }) => ({ fields: defaultsBeside(sent) })),
        {
          alone: true,
        },
      );

      const fresh = create.flatMap(({ id = newId(now()), position }, index) => {
        const sent = cells[index];
        if (known.has(id)) written.created.push(id);
        else if (isTaken(id)) written.refused.push({ record_id: id, index, code: "RECORD_ID_TAKEN" });
        else if (sent) {
          known.add(id);
          return [{ id, position, cells: new Map([...defaults.cells[index]!, ...sent]) }];
        }
        return [];
      });
      if (table!.record_count + fresh.length > TABLE_LIMITS.records)
        throw tableFailure("TABLE_FULL", { values: { limit: TABLE_LIMITS.records } });

      const [last] = db.query<{ position: string | null }>({
        text: `SELECT max(position) AS position FROM ${name}`,
      });
      const ends = allocatePositionIds(
        last?.position ?? null,
        null,
        fresh.map(({ id }) => id),
      );
      const columns = fields.filter(({ slot }) => slot !== null);
      const links = fields.filter(({ link }) => link !== null);
      const text = `INSERT INTO ${name} (id, position, version, born, created_at, created_by, updated_at, updated_by
        ${columns.map(({ slot }) => `, ${column(slot!)}`).join("")})
        VALUES (?, ?, ?, ?, ?, ?, ?, ?${", ?".repeat(columns.length)}) RETURNING n`;
      for (const [index, record] of fresh.entries()) {
        const { id, position = ends[index]! } = record;
        const values = columns.map((field) => toColumn(field, record.cells.get(field.id) ?? null));
        const own = [id, position, version, version, time, who.userId, time, who.userId];
        const [{ n }] = db.query<{ n: number }>({ text, values: [...own, ...values] }) as [{ n: number }];
        db.run`INSERT INTO record_places (record_id, table_no, n) VALUES (${id}, ${table!.no}, ${n})`;
        for (const field of links) {
          const value = record.cells.get(field.id);
          if (value) writeLinks(db, field, n, value, touched);
        }
        note(id, "create", {});
        written.created.push(id);
        changed.add(n);
        counts.created++;
      }
    }

    /** Those of fields of which nothing was said. */
    function defaultsBeside(sent: Readonly<Record<string, unknown>>) {
      const all = applyFieldDefaultValues(sent, fields, who.userId, now());
      return Object.fromEntries(Object.entries(all).filter(([id]) => !Object.hasOwn(sent, id)));
    }

    function updateAll() {
      const rows = findRows(update.map(({ id }) => id));
      const { cells, refused } = checkCells(allowed ?? fields, update, { alone: via === "document" });
      written.refused.push(...refused);
      const titled: number[] = [];
      for (const [index, { id, base, position }] of update.entries()) {
        const row = rows.get(id);
        if (!row) written.refused.push({ record_id: id, index, code: "RECORD_GONE" });
        if (!row || !cells[index]) continue;
        const changes = updateOne(row, cells[index], base);
        if (position !== undefined && position !== row.position) {
          set(row.n, ["position"], [position]);
          changes.__position = [row.position, position];
          counts.moved++;
        }
        written.updated.push(id);
        if (Object.keys(changes).length === 0) continue;
        note(id, "update", changes);
        changed.add(row.n);
        if (primary && primary.id in changes) titled.push(row.n);
      }
      if (titled.length > 0) touchLinking(db, table!, titled, touched);
    }

    /** Answers each cell that is another one now: before and after. */
    function updateOne(row: StoredRow, cells: CheckedCells, base: ChangedRecord["base"]) {
      const changes: Record<string, [unknown, unknown]> = {};
      const columns: string[] = [];
      const values: SQLInputValue[] = [];
      for (const [id, value] of cells) {
        const field = byId.get(id);
        // what a record knows of itself nobody writes
        if (!field || (field.link === null && field.slot === null)) continue;
        const current = currentCell(field, row);
        if (base && Object.hasOwn(base, field.id) && !isSameCell(field.field_type, base[field.id], current))
          written.conflicts.push({
            record_id: row.id,
            field_id: field.id,
            base: base[field.id],
            current,
            written: value,
          });
        if (isSameCell(field.field_type, current, value)) continue;
        if (field.link !== null) writeLinks(db, field, row.n, value, touched);
        else {
          columns.push(column(field.slot!));
          values.push(toColumn(field, value));
          row[column(field.slot!)] = values.at(-1);
        }
        changes[field.id] = [withoutTitles(current), value];
      }
      if (Object.keys(changes).length > 0) {
        set(row.n, ["updated_at", "updated_by", ...columns], [time, who.userId, ...values]);
        counts.updated++;
      }
      return changes;
    }

    function removeAll() {
      for (const row of findRows(remove).values()) {
        const cells = fields.flatMap((field): [string, [unknown, null]][] => {
          const value = currentCell(field, row);
          return value === null ? [] : [[field.id, [withoutTitles(value), null]]];
        });
        removeLinks(db, table!, row.n, touched);
        db.query({ text: `DELETE FROM ${name} WHERE n = ?`, values: [row.n] });
        db.run`DELETE FROM record_places WHERE record_id = ${row.id}`;
        const own = { position: row.position, created_at: row.created_at, created_by: row.created_by };
        note(row.id, "delete", { ...Object.fromEntries(cells), __record: [own, null] });
        touched.get(tableId)?.delete(row.n);
        written.removed.push(row.id);
        counts.removed++;
      }
    }

    /** Versions, and what the windows hear. */
    function settle() {
      const others = touched.get(tableId) ?? new Set();
      touched.delete(tableId);
      const ns = new Set([...changed, ...others]);
      if (ns.size > 0 || counts.removed > 0) {
        written.version = version;
        db.query({
          text: `UPDATE ${name} SET version = ? WHERE n IN (SELECT value FROM json_each(?))`,
          values: [version, JSON.stringify([...ns])],
        });
        db.run`UPDATE tables SET version = ${version}, record_count = record_count + ${counts.created - counts.removed},
          updated_at = ${time} WHERE id = ${tableId}`;
        resources.changed("kivdata", tableId, { by: who.userId, change: "updated", run: who.run });
        tell(table!, [...ns], actionOf(counts), written.removed);
      }
      for (const [id, numbers] of touched) {
        const other = findTable(db, id);
        if (!other || numbers.size === 0) continue;
        db.query({
          text: `UPDATE ${recordsTable(other.no)} SET version = ? WHERE n IN (SELECT value FROM json_each(?))`,
          values: [other.version + 1, JSON.stringify([...numbers])],
        });
        db.run`UPDATE tables SET version = version + 1 WHERE id = ${id}`;
        tell(other, [...numbers], "records.updated", []);
      }
    }

    function tell(of: TableRow, ns: readonly number[], action: RecordsAction, removed: readonly string[]) {
      const shown = of.id === tableId ? fields : fieldsOf(db, of.id);
      const isShort = ns.length <= RECORDS_TOLD && !hasHiddenFields(shown);
      const records = isShort ? readRecords(db, of, shown, ns) : undefined;
      const ids =
        records?.map(({ id }) => id) ??
        db
          .query<{ id: string }>({
            text: `SELECT id FROM ${recordsTable(of.no)} WHERE n IN (SELECT value FROM json_each(?))`,
            values: [JSON.stringify(ns)],
          })
          .map(({ id }) => id);
      tellTable(backend, of, TABLE_EVENT.DELTA, {
        table_id: of.id,
        action,
        ...(records && { records }),
        record_ids: [...ids, ...removed],
        latest_version: of.version + 1,
        previous_version: of.version,
        operation_group_id: groupId,
        metadata: { total: findTable(db, of.id)!.record_count },
      });
    }

    function note(recordId: string, action: string, changes: Record<string, unknown>) {
      db.run`INSERT INTO table_history (table_id, version, group_id, record_id, action, user_id, agent_run_id,
          agent_session_id, via, changes, created_at)
        VALUES (${tableId}, ${version}, ${groupId}, ${recordId}, ${action}, ${who.userId}, ${who.run?.id ?? null},
          ${who.run?.session_id ?? null}, ${via}, ${JSON.stringify(changes)}, ${time})`;
    }

    function findRows(ids: readonly string[]): Map<string, StoredRow> {
      if (ids.length === 0) return new Map();
      const rows = db.query<StoredRow>({
        text: `SELECT * FROM ${name} WHERE n IN (SELECT n FROM record_places
          WHERE table_no = ? AND record_id IN (SELECT value FROM json_each(?)))`,
        values: [table!.no, JSON.stringify(ids)],
      });
      return new Map(rows.map((row) => [row.id, row]));
    }

    function isTaken(id: string) {
      return db.get`SELECT 1 FROM record_places WHERE record_id = ${id}` !== undefined;
    }

    function set(n: number, columns: readonly string[], values: readonly SQLInputValue[]) {
      const pieces = columns.map((one) => `${one} = ?`).join(", ");
      db.query({ text: `UPDATE ${name} SET ${pieces} WHERE n = ?`, values: [...values, n] });
    }

    function currentCell(field: StoredField, row: StoredRow): CellValue | null {
      if (field.link !== null) return readLinks(db, field, [row.n]).get(row.n) ?? null;
      return field.slot === null ? null : (fromColumn(field, row[column(field.slot)]) ?? null);
    }
  });
}

/** What kind of change windows are told of. */
function actionOf({
  created,
  updated,
  moved,
  removed,
}: Record<"created" | "updated" | "moved" | "removed", number>): RecordsAction {
  const kinds = [created, updated, moved, removed].filter((count) => count > 0).length;
  if (kinds !== 1) return "records.changed";
  if (created) return "records.created";
  if (removed) return "records.deleted";
  return moved ? "records.reordered" : "records.updated";
}

/** Links are kept by their ids: titles change. */
function withoutTitles(value: CellValue | null): CellValue | null {
  if (!Array.isArray(value)) return value;
  return value.map((item) => (isLinked(item) ? { id: item.id } : item)) as CellValue;
}

const isLinked = (item: unknown): item is LinkedRecord =>
  typeof item === "object" && item !== null && "title" in item;

import type { SQLInputValue } from "node:sqlite";
import type { CellConflict } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import { isSameCell } from "#protocol/tables/cells.ts";
import { applyFieldDefaultValues } from "#protocol/tables/defaults.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { AttachmentReference, CellValue } from "#protocol/tables/model.ts";
import { isPosition } from "#protocol/tables/positions.ts";
import { isAtLeast } from "../../access/roles.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { isoTime } from "../../core/time.ts";
import { fromColumn, toColumn } from "../columns.ts";
import { tableFailure } from "../failures.ts";
import { fieldsOf, type StoredField, toField } from "../fields.ts";
import { offerNewChoices, takeChoicesBack } from "../catalog/newChoices.ts";
import { column, type RecordRow, recordsTable } from "../physical.ts";
import { readLinks } from "../recordRows.ts";
import { roleFor } from "../rights.ts";
import { type FieldRow, FILE_CONTEXT, findTable, type TableRow } from "../schema.ts";
import { checkCells, type CheckedCells, type Refusal } from "./checkCells.ts";
import {
  COUNT,
  type DeletedRecord,
  goneRecords,
  hiddenIn,
  linkedIds,
  noteChange,
  POSITION,
  RECORD,
  type RecordHistory,
  withoutTitles,
  type WrittenVia,
} from "./history.ts";
import {
  fieldsLinkingTo,
  linksInto,
  removeLinks,
  restoreLinksInto,
  touchLinking,
  type Touched,
  writeLinks,
} from "./links.ts";
import { createParentJudge } from "./parents.ts";
import { placeIn } from "./place.ts";
import { actionOf, tellRecords } from "./tellRecords.ts";

export interface RecordChanges {
  /** New records, which come to stand in this order. */
  create?: readonly NewRecord[];
  update?: readonly ChangedRecord[];
  /** Ids. */
  remove?: readonly string[];
  /** Records that stay where they are, under other keys: there was no room left between them. */
  spread?: readonly Placed[];
}

export interface NewRecord {
  id?: string | undefined;
  /** The record's cells by field id. Missing ones get their defaults, null stays empty. */
  fields: Readonly<Record<string, unknown>>;
  /** The record's key among the others; at the end without one. */
  position?: string | undefined;
  /** What is known of a record that was deleted and comes back: it gets no defaults. */
  returning?: DeletedRecord;
}

export interface ChangedRecord {
  id: string;
  fields: Readonly<Record<string, unknown>>;
  /** The cells as they were when the person began. */
  base?: Readonly<Record<string, unknown>> | undefined;
  position?: string | undefined;
}

export interface Placed {
  id: string;
  position: string;
}

export interface WriteOptions {
  who: Actor;
  /** The fields that the person may see; all without this. */
  fields?: readonly StoredField[] | undefined;
  /** What belongs together is undone together. */
  groupId?: string | undefined;
  via: WrittenVia;
  /** The field by which records hang below others, though no view may say so yet. */
  parentFieldId?: string | undefined;
  /** Whether lists and windows hear nothing of it: whoever writes very many at once tells them now and then. */
  isQuiet?: boolean;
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

type StoredRow = RecordRow & Record<string, unknown>;

/**
 * The only way to write records, whoever asks. The caller has asked whether `who` may; everything else is done here,
 * in one transaction: defaults, checks, links with their other ends, history, versions, events.
 */
export function writeRecords(
  backend: Backend,
  { id: tableId }: Pick<TableRow, "id">,
  { create = [], update = [], remove = [], spread = [] }: RecordChanges,
  { who, fields: allowed, groupId = newId(), via, parentFieldId, isQuiet }: WriteOptions,
): WrittenRecords {
  const { db, resources, storage, now } = backend;
  const isReturning = via === "undo" || via === "redo" || via === "restore";
  /** A refused cell refuses only itself. */
  const alone = via === "document" || isReturning;
  return db.transaction(() => {
    const table = findTable(db, tableId);
    if (!table) throw failure("NOT_FOUND");
    const fields = fieldsOf(db, tableId);
    const byId = new Map(fields.map((field) => [field.id, field]));
    const defaulting = fields.filter(({ default_value }) => default_value !== null);
    const primary = fields.find(({ is_primary }) => is_primary);
    const parents = createParentJudge(db, table, fields, parentFieldId);
    const name = recordsTable(table.no);
    const [version, time] = [table.version + 1, isoTime(now())];
    const moment = { tableId, version, groupId, who, via, time };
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
    let linking: StoredField[] | undefined;
    const linkingFields = () => (linking ??= fieldsLinkingTo(db, tableId));
    let deletedLinking: StoredField[] | undefined;
    /** The fields that link here, also those that may still come back. */
    const everLinkingFields = () => [
      ...linkingFields(),
      ...(deletedLinking ??= fieldsLinkingTo(db, tableId, { areDeleted: true })),
    ];
    let deleted: StoredField[] | undefined;
    const deletedFields = () =>
      (deleted ??= db.all<FieldRow>`SELECT * FROM table_fields
        WHERE table_id = ${tableId} AND deleted_at IS NOT NULL AND (slot IS NOT NULL OR link IS NOT NULL)`.map(
        toField,
      ));
    const accepted: (CheckedCells | undefined)[] = [];
    /** The tables to whose records `who` may add links. */
    const openTables = new Map<string, boolean>();
    const changed = new Set<number>();
    const made = new Set<number>();
    const gone = new Set<number>();
    const counts = { created: 0, updated: 0, moved: 0, removed: 0 };

    giveKeys(spread);
    // first of all, so that those who get its links don't take them away before they are noted
    removeAll();
    createAll();
    updateAll();
    settle();
    const fieldsNow =
      written.version === written.previousVersion ? fields : takeChoicesBack(backend, who, table, fields);
    // whoever only fills in a form, or writes by a token, changes no fields
    if ((via === "request" || via === "document" || isReturning) && !who.reach)
      offerNewChoices(backend, who, table, fieldsNow, accepted, version);
    return written;

    function createAll() {
      const sent = create.map((record) => ({
        ...record,
        id: record.id ?? newId(now()),
        ...(record.returning && { fields: { ...linksBefore(record.returning), ...record.fields } }),
      }));
      const known = new Set(findRows(sent.map(({ id }) => id)).keys());
      // made, deleted, and sent once more since the answer got lost: it has no second life
      const dead = new Set(
        goneRecords(
          db,
          create.flatMap(({ id }) => id ?? []),
        ).map(({ id }) => id),
      );
      const { cells, refused } = check(sent);
      written.refused.push(...refused.filter(({ record_id }) => !known.has(record_id!)));
      // a default that no longer fits its field stays away, and the record comes all the same
      const defaults = checkCells(
        fields,
        sent.map((record) => ({ fields: record.returning ? {} : defaultsBeside(record.fields) })),
        { alone: true },
      );

      for (const [index, { id }] of sent.entries()) if (cells[index]) parents.expect(id, cells[index]);
      const fresh = sent.flatMap((record, index) => {
        const { id } = record;
        if (known.has(id)) written.created.push(id);
        else if (dead.has(id) && !record.returning)
          written.refused.push({ record_id: id, index, code: "RECORD_GONE" });
        else if (isTaken(id)) written.refused.push({ record_id: id, index, code: "RECORD_ID_TAKEN" });
        else {
          const own = cells[index] && belowOthers(id, index, cells[index]);
          if (!own) return [];
          known.add(id);
          written.created.push(id);
          return [{ ...record, cells: withDefaults(own, defaults.cells[index]!) }];
        }
        return [];
      });
      if (fresh.length === 0) return;
      if (table!.record_count + fresh.length > TABLE_LIMITS.records)
        throw tableFailure("TABLE_FULL", { values: { limit: TABLE_LIMITS.records } });
      insert(fresh);
    }

    function insert(records: readonly (NewRecord & { id: string; cells: CheckedCells })[]) {
      const [last] = db.query<{ position: string | null }>({
        text: `SELECT max(position) AS position FROM ${name}`,
      });
      const homeless = records.flatMap(({ id, position }) => (isPosition(position) ? [] : [id]));
      const ends = placeIn(db, table!, { left: last?.position ?? null, right: null }, homeless);
      giveKeys(ends.spread);
      const places = new Map(ends.placed.map(({ id, position }) => [id, position]));

      const columns = fields.filter(({ slot }) => slot !== null);
      const text = `INSERT INTO ${name} (id, position, version, born, created_at, created_by, updated_at, updated_by
        ${columns.map(({ slot }) => `, ${column(slot!)}`).join("")})
        VALUES (?, ?, ?, ?, ?, ?, ?, ?${", ?".repeat(columns.length)}) RETURNING n`;
      const rows = records.map((record) => {
        const { id, position, returning } = record;
        const values = columns.map((field) => toColumn(field, record.cells.get(field.id) ?? null));
        const [bornAt, bornBy] = [returning?.created_at ?? time, returning?.created_by ?? who.userId];
        const born = returning?.born ?? version;
        const own = [id, places.get(id) ?? position!, version, born, bornAt, bornBy, time, who.userId];
        const [{ n }] = db.query<{ n: number }>({ text, values: [...own, ...values] }) as [{ n: number }];
        db.run`INSERT INTO record_places (record_id, table_no, n) VALUES (${id}, ${table!.no}, ${n})`;
        changed.add(n);
        made.add(n);
        return { record, n };
      });
      counts.created += rows.length;

      // once all are there: they may link to each other
      const links = fields.filter(({ link }) => link !== null);
      for (const { record, n } of rows) {
        for (const field of links) {
          const value = record.cells.get(field.id);
          if (value) linkTo(field, n, value);
        }
        if (!record.returning) continue;
        const { links: into, hiddenLinks = {} } = record.returning;
        restoreLinksInto(db, everLinkingFields(), n, into, touched);
        for (const { field, stored } of hiddenIn(record.returning, [...fields, ...deletedFields()]))
          if (!Object.hasOwn(record.fields, field.id)) set(n, [column(field.slot!)], [stored]);
        for (const field of deletedFields())
          if (field.id in hiddenLinks) writeLinks(db, field, n, linksTo(hiddenLinks[field.id]!), touched);
      }

      // behind those who lost links to them: what goes back goes the other way round
      if (via === "import")
        // it would fill the history with records that tell themselves when they were made
        noteChange(db, moment, null, "create", { [COUNT]: [0, records.length] });
      else for (const { id } of records) noteChange(db, moment, id, "create");
    }

    /** The links of a returning record by fields that were deleted like itself, and came back before it. */
    function linksBefore({ hiddenLinks = {} }: DeletedRecord): Record<string, unknown> {
      const back = fields.filter(({ id }) => id in hiddenLinks);
      return Object.fromEntries(back.map(({ id }) => [id, linksTo(hiddenLinks[id]!)]));
    }

    /** The defaults of fields of which nothing was said. */
    function defaultsBeside(sent: Readonly<Record<string, unknown>>) {
      const unsaid = defaulting.filter(({ id }) => !Object.hasOwn(sent, id));
      return applyFieldDefaultValues({}, unsaid, who.userId, now());
    }

    function updateAll() {
      const rows = findRows(update.map(({ id }) => id));
      const { cells, refused } = check(update);
      written.refused.push(...refused);
      const titled: number[] = [];
      for (const [index, { id, base, position }] of update.entries()) {
        const row = rows.get(id);
        if (!row) written.refused.push({ record_id: id, index, code: "RECORD_GONE" });
        const own = row && cells[index] && belowOthers(id, index, cells[index]);
        if (!own) continue;
        const changes = updateOne(row, own, base);
        if (isPosition(position) && position !== row.position) {
          set(row.n, ["position"], [position]);
          changes[POSITION] = [row.position, position];
          row.position = position;
          counts.moved++;
        }
        written.updated.push(id);
        if (Object.keys(changes).length === 0) continue;
        noteChange(db, moment, id, "update", changes);
        changed.add(row.n);
        if (primary && primary.id in changes) titled.push(row.n);
      }
      if (titled.length > 0) touchLinking(db, linkingFields(), titled, touched);
    }

    /** Answers each cell that is another one now: before and after. */
    function updateOne(row: StoredRow, cells: CheckedCells, base: ChangedRecord["base"]) {
      const changes: Record<string, RecordHistory[string]> = {};
      const columns: string[] = [];
      const values: SQLInputValue[] = [];
      const linksItself = ({ id, link }: StoredField) =>
        link !== null && linkedIds(cells.get(id)).includes(row.id);
      // where both ends of a link are written, the other one would take such a link away from a record that never had it
      const own = [...cells.keys()]
        .flatMap((id) => byId.get(id) ?? [])
        .toSorted((one, other) => Number(linksItself(other)) - Number(linksItself(one)));
      // all of them first: a record that is linked to itself changes at both ends
      const links = own
        .filter(({ link }) => link !== null)
        .map((field) => ({ field, before: currentCell(field, row) }));
      for (const field of own) {
        // what a record knows of itself nobody writes
        if (field.link === null && field.slot === null) continue;
        const value = cells.get(field.id) ?? null;
        const linked = links.find((one) => one.field === field);
        const current = linked ? linked.before : currentCell(field, row);
        if (base && Object.hasOwn(base, field.id) && !isSameCell(field.field_type, base[field.id], current))
          written.conflicts.push({
            record_id: row.id,
            field_id: field.id,
            base: base[field.id],
            current,
            written: value,
          });
        if (isSameCell(field.field_type, current, value)) continue;
        if (linked) linkTo(field, row.n, value);
        else {
          columns.push(column(field.slot!));
          values.push(toColumn(field, value));
          row[column(field.slot!)] = values.at(-1);
          changes[field.id] = [current, value];
        }
      }
      for (const { field, before } of links) {
        // records that don't exist can't be linked
        const after = currentCell(field, row);
        if (!isSameCell(field.field_type, before, after))
          changes[field.id] = [withoutTitles(before), withoutTitles(after)];
      }
      if (Object.keys(changes).length > 0) {
        set(row.n, ["updated_at", "updated_by", ...columns], [time, who.userId, ...values]);
        counts.updated++;
      }
      return changes;
    }

    function removeAll() {
      const leaving = [...findRows(remove).values()].map((row) => {
        const cells = fields.flatMap((field): [string, [unknown, null]][] => {
          const value = currentCell(field, row);
          return value === null ? [] : [[field.id, [withoutTitles(value), null]]];
        });
        const { position, born, created_at, created_by } = row;
        const own: DeletedRecord = {
          position,
          born,
          created_at,
          created_by,
          links: linksInto(db, everLinkingFields(), row.n),
          hidden: Object.fromEntries(
            deletedFields().flatMap(({ id, slot }) => {
              const value = slot === null ? null : (row[column(slot)] as SQLInputValue);
              return value === null ? [] : [[id, value]];
            }),
          ),
          slots: Object.fromEntries(
            deletedFields().flatMap(({ id, slot }) => (slot === null ? [] : [[id, slot]])),
          ),
          hiddenLinks: Object.fromEntries(
            deletedFields().flatMap((field) => {
              const linked = field.link === null ? [] : linkedIds(currentCell(field, row));
              return linked.length > 0 ? [[field.id, linked]] : [];
            }),
          ),
        };
        return { row, changes: { ...Object.fromEntries(cells), [RECORD]: [own, null] } };
      });
      // only now: they may link to each other
      for (const { row, changes } of leaving) {
        removeLinks(db, tableId, everLinkingFields(), row.n, touched);
        db.query({ text: `DELETE FROM ${name} WHERE n = ?`, values: [row.n] });
        db.run`DELETE FROM record_places WHERE record_id = ${row.id}`;
        noteChange(db, moment, row.id, "delete", changes);
        written.removed.push(row.id);
        gone.add(row.n);
        counts.removed++;
      }
    }

    /** Versions, and what the windows hear. */
    function settle() {
      const others = [...(touched.get(tableId) ?? [])].filter((n) => !changed.has(n) && !gone.has(n));
      touched.delete(tableId);
      const ns = [...changed, ...others];
      if (ns.length > 0 || counts.removed > 0) {
        written.version = version;
        // new ones were written with it
        const older = ns.filter((n) => !made.has(n));
        setVersion(table!, version, older);
        db.run`UPDATE tables SET record_count = record_count + ${counts.created - counts.removed}, updated_at = ${time}
          WHERE id = ${tableId}`;
        if (!isQuiet) {
          resources.changed("kivdata", tableId, { by: who.userId, change: "updated", run: who.run });
          tellRecords(backend, table!, {
            action: actionOf(counts, others.length),
            ns,
            removed: written.removed,
            groupId,
          });
        }
      }
      for (const [id, numbers] of touched) {
        const other = findTable(db, id);
        if (!other || numbers.size === 0) continue;
        setVersion(other, other.version + 1, [...numbers]);
        tellRecords(backend, other, { action: "records.updated", ns: [...numbers], groupId });
      }
    }

    function setVersion({ id, no }: TableRow, version: number, ns: readonly number[]) {
      db.query({
        text: `UPDATE ${recordsTable(no)} SET version = ? WHERE n IN (SELECT value FROM json_each(?))`,
        values: [version, JSON.stringify(ns)],
      });
      db.run`UPDATE tables SET version = ${version} WHERE id = ${id}`;
    }

    function check(records: readonly (NewRecord | ChangedRecord)[]) {
      const judging = allowed ?? fields;
      // what stood there may stand there again, also when rules have been added since
      const judges = isReturning ? judging.map((field) => ({ ...field, validation_rules: null })) : judging;
      const checked = checkCells(judges, records, {
        alone,
        refusalOf(field, value, recordId) {
          if (field.field_type === "attachment" && !claimFiles(value as readonly AttachmentReference[]))
            return "FILE_GONE";
          return field.link !== null && via !== "form" && !mayLink(field, value, recordId)
            ? "LINK_DENIED"
            : undefined;
        },
      });
      accepted.push(...checked.cells);
      return checked;
    }

    /**
     * Links show what the other table says, and its records the other end: that takes the right to read there, or to
     * write. What is linked already anybody keeps or removes.
     */
    function mayLink(field: StoredField, value: CellValue, recordId: string | undefined): boolean {
      const other = findTable(db, field.options.foreignTableId ?? "");
      if (!other || other.id === tableId) return true;
      let isOpen = openTables.get(field.id);
      if (isOpen === undefined) {
        isOpen = isAtLeast(roleFor(backend, who, other), field.options.isOneWay ? "viewer" : "editor");
        openTables.set(field.id, isOpen);
      }
      if (isOpen) return true;
      const row = recordId === undefined ? undefined : findRows([recordId]).get(recordId);
      const linked = row ? linkedIds(currentCell(field, row)) : [];
      return linkedIds(value).every((id) => linked.includes(id));
    }

    /**
     * Claims files for the table: from now on whoever reads it may read them. Nobody can name a file that isn't theirs.
     */
    function claimFiles(files: readonly AttachmentReference[]): boolean {
      try {
        for (const { file_id } of files) storage.claim(file_id, who.userId, FILE_CONTEXT, tableId);
        return true;
      } catch {
        return false;
      }
    }

    /** The cells, without the one that would hang a record where it can't. Undefined when that refuses the record. */
    function belowOthers(id: string, index: number, cells: CheckedCells): CheckedCells | undefined {
      const wrong = parents.refusalOf(id, cells);
      if (!wrong) return cells;
      written.refused.push({ record_id: id, index, ...wrong });
      return alone ? new Map([...cells].filter(([fieldId]) => fieldId !== wrong.field_id)) : undefined;
    }

    function linkTo(field: StoredField, n: number, value: CellValue | null) {
      for (const { n: other, before, after } of writeLinks(db, field, n, value, touched)) {
        // new ones store nothing
        if (made.has(other)) continue;
        const [row] = db.query<{ id: string }>({
          text: `SELECT id FROM ${name} WHERE n = ?`,
          values: [other],
        });
        noteChange(db, moment, row!.id, "update", {
          [field.id]: [withoutTitles(before), withoutTitles(after)],
        });
      }
    }

    function giveKeys(places: readonly Placed[]) {
      const rows = findRows(places.map(({ id }) => id));
      for (const { id, position } of places) {
        const row = rows.get(id);
        if (!row) continue;
        set(row.n, ["position"], [position]);
        changed.add(row.n);
      }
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

const linksTo = (ids: readonly string[]) => ids.map((id) => ({ id, title: "" }));

const withDefaults = (own: CheckedCells, defaults: CheckedCells): CheckedCells =>
  defaults.size > 0 ? new Map([...defaults, ...own]) : own;

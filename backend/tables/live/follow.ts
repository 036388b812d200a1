import type { Doc } from "yjs";
import { TABLE_EVENT, type TableDeltaPayload, type TableFieldPayload } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import { CELLS_REFUSED, type RecordDeletedNotice, RECORDS_DELETED } from "#protocol/tables/liveTable.ts";
import { roleOn } from "../../access/roles.ts";
import type { Backend } from "../../core/backend.ts";
import { inSlices } from "../../core/slices.ts";
import { profilesIn } from "../../organizations/profiles.ts";
import { fieldsOf } from "../fields.ts";
import { lastDeletion } from "../records/history.ts";
import { explained } from "../records/refusals.ts";
import { writeRecords } from "../records/writeRecords.ts";
import { placeOf } from "../rights.ts";
import { findTable, type TableRow } from "../schema.ts";
import { editsIn, touchedBy } from "./edits.ts";
import {
  catchUp,
  fillAll,
  fillIn,
  FROM_TABLE,
  noteStateIn,
  recordsIn,
  strangersIn,
  type TableState,
} from "./fill.ts";
import { obstacleTo } from "./mode.ts";
import { liveName, peopleName, tableIn } from "./names.ts";

interface OpenTable {
  document: Doc;
  /** The state up to which the document is equal to the table. */
  state: TableState;
  /** Set while all of the table is compared, of which nobody notices much. */
  renewal: Promise<void> | undefined;
}

/**
 * Keeps the documents in which people edit tables equal to the tables, whose rows are the truth: what people write there
 * goes by `writeRecords` like everything else, and what the rows say then goes back into the document.
 */
export function followLiveTables(backend: Backend) {
  const { collaboration, db, events } = backend;
  /** The tables that somebody has open. */
  const open = new Map<string, OpenTable>();

  collaboration.judge("table", ({ userId }, name) => {
    const asked = tableIn(name);
    if (!asked) return undefined;
    const table = findTable(db, asked.id);
    const own = table && (asked.isLive ? liveName(table) : peopleName(table));
    if (!table || table.trashed_at || name !== own) return "DOCUMENT_NOT_FOUND";
    const role = roleOn(backend, userId, placeOf(table));
    if (!role) return "PERMISSION_DENIED";
    if (!asked.isLive) return "read";
    // of all reasons the one after which windows go on by requests
    if (obstacleTo(db, table)) return "DOCUMENT_TOO_LARGE";
    return role === "viewer" ? "read" : "write";
  });

  collaboration.attend("table", {
    opened(name, document) {
      const table = liveTable(name);
      if (!table) return;
      const known: OpenTable = { document, state: table, renewal: undefined };
      open.set(table.id, known);
      document.once("destroy", () => {
        if (open.get(table.id)?.document === document) open.delete(table.id);
      });
      // until somebody asks for them by their kind, an edit doesn't say which have come or gone
      const records = recordsIn(document);
      if (obstacleTo(db, table) || (catchUp(db, table, document) && records.size === table.record_count))
        return;
      takeStrangers(table, document);
      renew(table.id, known);
    },

    edited(name, document, transaction, editor) {
      const table = liveTable(name);
      if (!table || !editor || transaction.origin === FROM_TABLE) return;
      const { userId } = editor;
      const { touched, late, ...changes } = editsIn(db, table, document, touchedBy(document, transaction));
      if (touched.length === 0) return;
      const { refused } = writeRecords(backend, table, changes, { who: { userId }, via: "document" });
      db.afterCommit(() => {
        fillIn(db, table, document, touched);
        if (late.length > 0) tellOfDeletions(table, late, userId);
        if (refused.length > 0)
          editor.tell({
            type: CELLS_REFUSED,
            errors: explained(refused, fieldsOf(db, table.id), editor.language),
          });
      });
    },

    // noted at every edit, it would double their number
    stored: noteState,
    left: noteState,
  });

  const end = events.subscribe(({ type, payload }) => {
    if (type === TABLE_EVENT.DELTA) takeIn(payload as unknown as TableDeltaPayload);
    if (type === TABLE_EVENT.FIELD) takeInFields(payload as unknown as TableFieldPayload);
  });
  return {
    isOpen: (tableId: string) => open.has(tableId),

    /** Has the table's document ready for those who are about to open it: the first time takes longest. */
    async prepare(table: TableRow) {
      await collaboration.documents("table").change(liveName(table), () => undefined);
      const known = open.get(table.id);
      // it may still be here from before the table was too large for a while
      if (known && !known.renewal && !isLevel(known.state, table)) renew(table.id, known);
      await known?.renewal;
    },
    /** Has what is still being compared stop at its next step. */
    end() {
      end();
      open.clear();
    },
  };

  function liveTable(name: string): TableRow | undefined {
    const asked = tableIn(name);
    return asked?.isLive ? findTable(db, asked.id) : undefined;
  }

  /** Made in the document when its edits didn't always reach the table: they come into it now. */
  function takeStrangers(table: TableRow, document: Doc) {
    const strangers = strangersIn(db, table, document);
    if (strangers.length === 0) return;
    const { create } = editsIn(db, table, document, new Map(strangers.map((id) => [id, undefined])));
    writeRecords(backend, table, { create }, { who: { userId: table.owner_id }, via: "document" });
  }

  function noteState(name: string) {
    const known = open.get(liveTable(name)?.id ?? "");
    if (known && !known.renewal) noteStateIn(known.document, known.state);
  }

  function takeIn({ table_id, record_ids, previous_version }: TableDeltaPayload) {
    const [known, table] = [open.get(table_id), findTable(db, table_id)];
    if (!known || !table || !staysLive(table)) return;
    if (!known.renewal && known.state.version !== previous_version) return renew(table_id, known);
    // without any of them all look different; so many, as when a record's title shows everywhere, would hold people up
    if (record_ids.length === 0 || record_ids.length > TABLE_LIMITS.write) return renew(table_id, known);
    fillIn(db, table, known.document, record_ids);
    known.state = { ...known.state, version: table.version };
  }

  function takeInFields({ table_id }: TableFieldPayload) {
    const [known, table] = [open.get(table_id), findTable(db, table_id)];
    if (known && table && staysLive(table)) renew(table_id, known);
  }

  function staysLive(table: TableRow): boolean {
    if (!obstacleTo(db, table)) return true;
    collaboration.documents("table").review(liveName(table));
    return false;
  }

  /**
   * Compares all of a table with its document. Until it is through, the document says that it is as old as before:
   * after a crash all of it is compared again.
   */
  function renew(tableId: string, known: OpenTable) {
    const work = function* () {
      const table = findTable(db, tableId);
      if (!table) return;
      for (const _ of fillAll(db, table, known.document)) {
        yield;
        if (open.get(tableId) !== known) return;
      }
    };
    const renewal = (known.renewal ?? Promise.resolve())
      .then(() => inSlices(work()))
      .catch((error) => console.error(`[backend] live table ${tableId}:`, error))
      .then(() => {
        if (known.renewal !== renewal || open.get(tableId) !== known) return;
        known.renewal = undefined;
        known.state = findTable(db, tableId) ?? known.state;
      });
    known.renewal = renewal;
  }

  function tellOfDeletions(table: TableRow, ids: readonly string[], editorId: string) {
    const notices = ids.map((record_id): RecordDeletedNotice => {
      const { deleted_by } = lastDeletion(db, table.id, record_id)!;
      const [person] = profilesIn(db, table.organization_id, [deleted_by]);
      return {
        event_id: newId(backend.now()),
        record_id,
        target_editor_id: editorId,
        deleted_by_id: deleted_by,
        deleted_by_name: person ? person.nickname || person.username : "",
        created_at: backend.now(),
      };
    });
    collaboration.documents("table").tell(liveName(table), { type: RECORDS_DELETED, notices });
  }
}

const isLevel = (one: TableState, other: TableState) =>
  one.version === other.version && one.schema_version === other.schema_version;

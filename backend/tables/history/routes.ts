/*
 * Registers the HTTP routes that show, name and bring back earlier states of tables and records.
 * Each handler turns its path id into an admission for editors, through admit or admitToRecord,
 * and works on the table found there. Questions about the past go to the "tables" reader through
 * ask, while saved versions are read and written directly. A restore keeps a fixed order: the
 * entry becomes a state number, stateAt adds the links of that state, and only then does
 * restore.ts write.
 */
import type { Context } from "hono";
import { z } from "zod";
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import { type HistoryPage, TABLE_VERSION, UNDO_REDO } from "#protocol/api/table.ts";
import { languageFrom } from "#protocol/language.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { answer, languageOf, pathId, readBody, readQuery, route } from "../../core/http.ts";
import { title } from "../../core/titles.ts";
import { goneRecords } from "../records/history.ts";
import { type Admitted, admitToTable } from "../rights.ts";
import { findRecord } from "../schema.ts";
import { actionText } from "./actionTexts.ts";
import type { HistoryQuestion, ToldOperation } from "./entries.ts";
import { stateAfter } from "./past.ts";
import type { PastLinks } from "./pastLinks.ts";
import { restoreRecord, restoreTable } from "./restore.ts";
import { recordStateAfter } from "./snapshots.ts";
import { savedVersions, saveVersion } from "./versions.ts";

const PAGE = 50;

/**
 * Fifteen digits stay below Number.MAX_SAFE_INTEGER, which has sixteen, so turning such an id into
 * a number loses nothing.
 */
const historyId = z.string().regex(/^\d{1,15}$/);
/**
 * A bad limit never fails the request: 0, 200 or none at all become 50 through catch. A malformed
 * cursor has no such fallback and fails the schema.
 */
const requests = {
  history: z.object({
    cursor: historyId.optional(),
    limit: z.coerce.number().int().min(1).max(PAGE).catch(PAGE),
    include_undone: z.stringbool().default(true),
    only_my_operations: z.stringbool().default(false),
  }),
  restoreRecord: z.object({ history_id: historyId }),
  restoreTable: z.union([z.object({ history_id: historyId }), z.object({ version_id: z.string() })]),
  save: z.object({ name: title, history_id: historyId.optional() }),
  rename: z.object({ name: title }),
};

/** What a table and its records were before, for those who may edit it. */
export function historyRoutes(backend: Backend) {
  const { api, db, reader, resources } = backend;

  api.get(route(UNDO_REDO.TABLE_HISTORY, "id"), async (c) =>
    answer<typeof UNDO_REDO.TABLE_HISTORY>(c, await readHistory(c, admit(c))),
  );

  api.get(route(UNDO_REDO.RECORD_HISTORY, "id"), async (c) => {
    const recordId = pathId(c, "id");
    return answer<typeof UNDO_REDO.RECORD_HISTORY>(c, await readHistory(c, admitToRecord(c), recordId));
  });

  api.get(route(UNDO_REDO.TABLE_SNAPSHOT, "id", "history"), async (c) => {
    const { table, role } = admit(c);
    const question = { tableId: table.id, role, historyId: pathId(c, "history") };
    return answer<typeof UNDO_REDO.TABLE_SNAPSHOT>(c, await ask("tableSnapshot", question));
  });

  api.get(route(UNDO_REDO.RECORD_SNAPSHOT, "id", "history"), async (c) => {
    const { table, role } = admitToRecord(c);
    const question = { tableId: table.id, role, historyId: pathId(c, "history"), recordId: pathId(c, "id") };
    return answer<typeof UNDO_REDO.RECORD_SNAPSHOT>(c, await ask("recordSnapshot", question));
  });

  api.post(route(UNDO_REDO.RESTORE_RECORD, "id"), async (c) => {
    const { history_id } = await readBody(c, requests.restoreRecord);
    const admitted = admitToRecord(c);
    const recordId = pathId(c, "id");
    // For an entry that deleted the record this is the state just before it, so restoring from a
    // deletion brings the record back.
    const at = recordStateAfter(db, admitted.table.id, recordId, history_id);
    if (at === undefined) throw failure("NOT_FOUND");
    const changed = restoreRecord(backend, admitted, await stateAt(admitted, at), recordId);
    // Compared with undefined because 0 is a good answer: the record was there at that state and
    // no cell had to change.
    if (changed === undefined) throw failure("NOT_FOUND");
    return answer<typeof UNDO_REDO.RESTORE_RECORD>(c, { changed_fields: changed });
  });

  api.get(route(TABLE_VERSION.LIST, "id"), (c) =>
    answer<typeof TABLE_VERSION.LIST>(c, { versions: savedVersions(backend, admit(c).table) }),
  );

  api.post(route(TABLE_VERSION.SAVE, "id"), async (c) => {
    const request = await readBody(c, requests.save);
    return answer<typeof TABLE_VERSION.SAVE>(c, saveVersion(backend, admit(c), request));
  });

  api.patch(route(TABLE_VERSION.UPDATE, "id", "version"), async (c) => {
    const { name } = await readBody(c, requests.rename);
    const { table } = admit(c);
    // The condition on table_id keeps an editor of one table from renaming a version of another.
    // If no row matches, nothing is written and findVersion below answers NOT_FOUND.
    db.run`UPDATE table_versions SET name = ${name} WHERE id = ${pathId(c, "version")} AND table_id = ${table.id}`;
    return answer<typeof TABLE_VERSION.UPDATE>(c, findVersion(admit(c), pathId(c, "version")));
  });

  api.delete(route(TABLE_VERSION.DELETE, "id", "version"), (c) => {
    const { table } = admit(c);
    // Unlike renaming, deleting a version that isn't there, or that belongs to another table,
    // changes nothing and still answers as done.
    db.run`DELETE FROM table_versions WHERE id = ${pathId(c, "version")} AND table_id = ${table.id}`;
    return answer<typeof TABLE_VERSION.DELETE>(c);
  });

  api.post(route(TABLE_VERSION.RESTORE, "id"), async (c) => {
    const request = await readBody(c, requests.restoreTable);
    const admitted = admit(c);
    // Both forms of the request end in a history_id. A saved version is looked up among those of
    // the admitted table only, so a foreign version_id is NOT_FOUND.
    const entry = "history_id" in request ? request : findVersion(admitted, request.version_id);
    const tableId = admitted.table.id;
    const at = stateAfter(db, tableId, entry.history_id);
    if (at === undefined) throw failure("NOT_FOUND");
    // Links and changed records are asked for with the same number. With different ones, records
    // could be left out of the restore or get links of another moment.
    const state = await stateAt(admitted, at);
    const own = await ask<string[]>("changedRecords", { tableId, at });
    // those whose links somebody has changed in another table, too
    const changed = [...new Set([...own, ...Object.keys(state.links.changes)])];
    return answer<typeof TABLE_VERSION.RESTORE>(c, await restoreTable(backend, admitted, state, changed));
  });

  // Set after the routes above are registered, which works because handlers run only once a
  // request comes in. It fits routes whose "id" is a table; where it is a record, admitToRecord is
  // needed.
  const admit = (c: Context) => admitToTable(backend, c, pathId(c, "id"), "editor");

  /** Admits somebody to a record, also to one that was deleted. */
  function admitToRecord(c: Context): Admitted {
    // A living record is found through findRecord, a deleted one through its history. Without the
    // second step nobody could look at or restore a deleted record.
    const id = pathId(c, "id");
    const tableId = findRecord(db, id)?.table.id ?? goneRecords(db, [id])[0]?.table_id;
    return admitToTable(backend, c, tableId, "editor");
  }

  function findVersion({ table }: Admitted, id: string) {
    const version = savedVersions(backend, table).find((one) => one.id === id);
    if (!version) throw failure("NOT_FOUND");
    return version;
  }

  // Makes the state that restore.ts expects. The links must belong to the same number as the
  // state, since they undo exactly the link changes with a higher one.
  const stateAt = async ({ table }: Admitted, at: number) => ({
    at,
    links: await ask<PastLinks>("pastLinks", { tableId: table.id, at }),
  });

  async function ask<Data>(job: string, question: object): Promise<Data> {
    const bytes = await reader("tables").ask(job, question);
    const { data } = JSON.parse(new TextDecoder().decode(bytes)) as ApiEnvelope<Data>;
    // Only null and undefined count as not found. An empty list, such as no changed records, goes
    // through as an answer.
    if (data == null) throw failure("NOT_FOUND");
    return data;
  }

  async function readHistory(c: Context, admitted: Admitted, recordId?: string): Promise<HistoryPage> {
    const { cursor, limit, include_undone, only_my_operations } = readQuery(c, requests.history);
    const { who, table, role } = admitted;
    // Without a cursor the number is higher than any id that historyId lets through, so no entry
    // is cut off at the first page.
    const question: HistoryQuestion = {
      tableId: table.id,
      recordId,
      role,
      cursor: Number(cursor ?? Number.MAX_SAFE_INTEGER),
      limit,
      withUndone: include_undone,
      userId: only_my_operations ? who.userId : undefined,
    };
    const page = await ask<Omit<HistoryPage, "operations"> & { operations: ToldOperation[] }>(
      "history",
      question,
    );
    const language = languageFrom(languageOf(c));
    // Kept for this one page, by run id: twenty operations of the same run need a single call of
    // workOf.
    const agents = new Map<string, ReturnType<typeof resources.workOf>>();
    return { ...page, operations: page.operations.map(explained) };

    // Takes via and agent_session_id out of the operation, so neither is sent to the client: via
    // only goes into the text, the session id only into the lookup.
    function explained({ via, agent_session_id, ...operation }: ToldOperation) {
      const { agent_run_id: id, action } = operation;
      const work =
        id && agent_session_id
          ? (agents.get(id) ?? resources.workOf(who.userId, [{ id, session_id: agent_session_id }]))
          : undefined;
      if (id && work) agents.set(id, work);
      return {
        ...operation,
        action_display: actionText(language, action, via),
        agent_name: work?.agent_name ?? null,
        // whose conversation it is, is their own matter
        agent_run_id: work?.conversation ? id : null,
      };
    }
  }
}

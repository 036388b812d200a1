import type { SavedVersion, SaveVersionRequest } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../../core/backend.ts";
import type { Database } from "../../core/database.ts";
import { failure } from "../../core/failure.ts";
import { isoTime } from "../../core/time.ts";
import { profilesIn } from "../../organizations/profiles.ts";
import type { Admitted } from "../rights.ts";
import type { TableRow } from "../schema.ts";
import { historyId, stateAfter } from "./past.ts";

interface VersionRow {
  id: string;
  name: string;
  /** The last change in the version. */
  history_no: number;
  snapshot_at: string;
  created_by: string;
  created_at: string;
}

/** The latest state first. */
export function savedVersions({ db }: Pick<Backend, "db">, table: TableRow): SavedVersion[] {
  const rows = db.all<VersionRow>`SELECT id, name, history_no, snapshot_at, created_by, created_at FROM table_versions
    WHERE table_id = ${table.id} ORDER BY history_no DESC, created_at DESC`;
  const people = profilesIn(db, table.organization_id, [
    ...new Set(rows.map(({ created_by }) => created_by)),
  ]);
  const names = new Map(people.map(({ id, nickname, username }) => [id, nickname || username]));
  return rows.map(({ history_no, created_by, ...version }) => ({
    ...version,
    history_id: historyId(history_no),
    created_by: { id: created_by, name: names.get(created_by) ?? "" },
  }));
}

/** Nothing is copied: the history is kept as long as somebody may want to see this state. */
export function saveVersion(
  backend: Backend,
  { who, table }: Admitted,
  { name, history_id }: SaveVersionRequest,
): SavedVersion {
  const { db, now } = backend;
  const [id, time] = [newId(now()), isoTime(now())];
  const last = db.get<{
    no: number | null;
  }>`SELECT max(no) AS no FROM table_history WHERE table_id = ${table.id}`;
  const at = history_id === undefined ? (last?.no ?? 0) : stateAfter(db, table.id, history_id);
  if (at === undefined) throw failure("NOT_FOUND");
  const change = db.get<{ created_at: string }>`SELECT created_at FROM table_history WHERE no = ${at}`;
  const snapshotAt = history_id === undefined ? time : (change?.created_at ?? table.created_at);
  db.run`INSERT INTO table_versions (id, table_id, name, history_no, snapshot_at, created_by, created_at)
    VALUES (${id}, ${table.id}, ${name}, ${at}, ${snapshotAt}, ${who.userId}, ${time})`;
  return savedVersions(backend, table).find((version) => version.id === id)!;
}

/**
 * Forgets history, for `inSlices`: what is older than this, and no saved version needs, can't be brought back from then
 * on.
 */
export function* forgetHistory(db: Database, before: string) {
  const tables = db.all<{ id: string; kept: number | null }>`SELECT tables.id,
      (SELECT min(history_no) FROM table_versions WHERE table_id = tables.id) AS kept FROM tables`;
  for (const { id, kept } of tables)
    while (
      db.run`DELETE FROM table_history WHERE no IN (
        SELECT no FROM table_history WHERE table_id = ${id} AND created_at < ${before}
          AND no < ${kept ?? Number.MAX_SAFE_INTEGER} ORDER BY version LIMIT 500)` > 0
    )
      yield;
}

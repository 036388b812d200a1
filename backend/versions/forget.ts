import type { ResourceType } from "#protocol/api/resource.ts";
import type { Backend } from "../core/backend.ts";
import type { Database } from "../core/database.ts";
import { DAY, isoTime } from "../core/time.ts";

/** How long a version stays that nobody has named or pinned, once there is a newer one. */
export const KEPT_FOR = 90 * DAY;

const AT_A_TIME = 20;

/** The resource was deleted for good, and what it was before goes with it. */
export function forgetPast(db: Database, type: ResourceType, id: string) {
  db.run`DELETE FROM agent_steps WHERE resource_type = ${type} AND resource_id = ${id}`;
  db.run`DELETE FROM versions WHERE resource_type = ${type} AND resource_id = ${id}`;
  db.run`DELETE FROM version_work WHERE resource_type = ${type} AND resource_id = ${id}`;
}

/** Forgets old versions piece by piece, for `inSlices`. */
export function* forgetOldVersions({ db, now }: Pick<Backend, "db" | "now">) {
  const forget = () => db.run`DELETE FROM versions WHERE id IN (SELECT id FROM versions
    WHERE aging_since <= ${isoTime(now() - KEPT_FOR)} AND name IS NULL AND NOT is_pinned LIMIT ${AT_A_TIME})`;
  while (forget() > 0) yield;
}

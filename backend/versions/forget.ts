import type { ResourceType } from "#protocol/api/resource.ts";
import type { Database } from "../core/database.ts";

/** The resource was deleted for good, and what it was before goes with it. */
export function forgetPast(db: Database, type: ResourceType, id: string) {
  db.run`DELETE FROM agent_steps WHERE resource_type = ${type} AND resource_id = ${id}`;
  db.run`DELETE FROM recovery_drafts WHERE resource_type = ${type} AND resource_id = ${id}`;
}

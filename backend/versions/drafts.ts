import { zstdCompressSync } from "node:zlib";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../core/backend.ts";
import type { Actor, ResourcePlace } from "../core/resourceDesk.ts";
import { isoTime } from "../core/time.ts";

export const DRAFT_MIGRATIONS = [
  `CREATE TABLE recovery_drafts (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    resource_type TEXT NOT NULL,
    resource_id TEXT NOT NULL,
    user_id TEXT NOT NULL,
    base_version INTEGER,
    content BLOB NOT NULL,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX recovery_drafts_by_organization ON recovery_drafts (organization_id);
  CREATE INDEX recovery_drafts_by_resource ON recovery_drafts (resource_type, resource_id, created_at);`,
];

/** What somebody wrote and nobody can merge any more; answers its id. The content is JSON, packed by zstd. */
export function keepDraft(
  { db, now }: Pick<Backend, "db" | "now">,
  { userId }: Actor,
  { type, id, organization_id }: ResourcePlace,
  { base_version, content }: { base_version: number | null; content: unknown },
): string {
  const draftId = newId(now());
  db.run`INSERT INTO recovery_drafts
      (id, organization_id, resource_type, resource_id, user_id, base_version, content, created_at)
    VALUES (${draftId}, ${organization_id}, ${type}, ${id}, ${userId}, ${base_version},
      ${zstdCompressSync(JSON.stringify(content))}, ${isoTime(now())})`;
  return draftId;
}

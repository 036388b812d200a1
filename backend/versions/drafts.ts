import { zstdCompressSync } from "node:zlib";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../core/backend.ts";
import type { Actor, ResourcePlace } from "../core/resourceDesk.ts";
import { isoTime } from "../core/time.ts";
import { nextNumber } from "./keep.ts";

/**
 * What somebody wrote and nobody can merge any more; answers its id. Without the version that it began with it is a
 * part of the text, such as blocks that somebody else has deleted.
 */
export function keepDraft(
  { db, now }: Pick<Backend, "db" | "now">,
  { userId }: Actor,
  place: ResourcePlace,
  { base_version, content }: { base_version: number | null; content: unknown },
): string {
  const draftId = newId(now());
  const { type, id, organization_id } = place;
  db.run`INSERT INTO versions (id, organization_id, resource_type, resource_id, number, draft_by, is_part,
      editor_type, editors, created_at, content)
    VALUES (${draftId}, ${organization_id}, ${type}, ${id}, ${nextNumber(db, place)}, ${userId},
      ${Number(base_version === null)}, 'user', ${JSON.stringify([userId])}, ${isoTime(now())},
      ${zstdCompressSync(JSON.stringify(content))})`;
  return draftId;
}

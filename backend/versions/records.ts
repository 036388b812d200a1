import { zstdDecompressSync } from "node:zlib";
import type { VersionEditor, VersionPage, VersionRecord } from "#protocol/api/version.ts";
import { isAtLeast, requireOn, standingOn } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import type { AgentRun, ResourceFacts, ResourcePlace } from "../core/resourceDesk.ts";
import { resourceTypeOf } from "../core/resourceTypes.ts";
import { isoTime } from "../core/time.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { KEPT_FOR } from "./forget.ts";
import { newestOf } from "./keep.ts";
import type { VersionRow } from "./schema.ts";

const PAGE = 50;

/** One page of those versions that this person may see. */
export function listVersions(
  backend: Backend,
  userId: string,
  place: ResourcePlace,
  { isNamed, cursor }: { isNamed: boolean; cursor: number | undefined },
): VersionPage {
  const { db } = backend;
  const { type, id } = place;
  const standing = standingOn(backend, userId, place);
  const [mayEdit, mayManage] = [isAtLeast(standing, "editor"), isAtLeast(standing, "manager")].map(Number);
  const seen = db.all<VersionRow>`SELECT id, organization_id, resource_type, resource_id, number, name, is_pinned,
      draft_by, is_part, editor_type, editors, runs, created_at, aging_since FROM versions
    WHERE resource_type = ${type} AND resource_id = ${id} AND (NOT ${Number(isNamed)} OR name IS NOT NULL)
      AND iif(draft_by IS NULL, ${mayEdit!}, draft_by = ${userId} OR ${mayManage!})
    ORDER BY number DESC`;
  const others = seen.filter((row) => !row.is_pinned && (cursor === undefined || row.number < cursor));
  const page = others.slice(0, PAGE);
  const shown = cursor === undefined ? [...seen.filter((row) => row.is_pinned), ...page] : page;
  return {
    versions: recordsOf(backend, userId, place, shown),
    total: seen.length,
    next_cursor: others.length > page.length ? page.at(-1)!.number : null,
  };
}

export const readVersion = (backend: Backend, userId: string, facts: ResourcePlace, id: string) =>
  recordsOf(backend, userId, facts, [findVersion(backend, id)!])[0]!;

/** The version, and what it is one of, for somebody who may see it. */
export function admitToVersion(
  backend: Backend,
  userId: string,
  versionId: string,
): { version: VersionRow; facts: ResourceFacts } {
  const version = findVersion(backend, versionId);
  const type = version && resourceTypeOf(version.resource_type);
  const facts = type && backend.resources.facts(type, version.resource_id);
  if (!facts) throw failure("NOT_FOUND");
  requireOn(backend, userId, facts);
  const standing = standingOn(backend, userId, facts);
  const maySee = version.draft_by
    ? version.draft_by === userId || isAtLeast(standing, "manager")
    : isAtLeast(standing, "editor");
  if (!maySee) throw failure("NOT_FOUND");
  return { version, facts };
}

/** What a version holds, and what stood there in the version before it. */
export function contentOf({ db }: Pick<Backend, "db">, version: VersionRow) {
  const { content } = db.get<{ content: Uint8Array }>`SELECT content FROM versions WHERE id = ${version.id}`!;
  const before = version.is_part
    ? undefined
    : db.get<{ content: Uint8Array }>`SELECT content FROM versions
        WHERE resource_type = ${version.resource_type} AND resource_id = ${version.resource_id}
          AND number < ${version.number} AND draft_by IS NULL ORDER BY number DESC LIMIT 1`;
  return { content: unpack(content), before: before && unpack(before.content) };
}

const unpack = (content: Uint8Array) => zstdDecompressSync(content).toString();

const findVersion = ({ db }: Pick<Backend, "db">, id: string) =>
  db.get<VersionRow>`SELECT id, organization_id, resource_type, resource_id, number, name, is_pinned, draft_by,
    is_part, editor_type, editors, runs, created_at, aging_since FROM versions WHERE id = ${id}`;

function recordsOf(
  backend: Backend,
  userId: string,
  place: ResourcePlace,
  rows: readonly VersionRow[],
): VersionRecord[] {
  const { db, resources } = backend;
  const editors = new Map(rows.map(({ id, editors }) => [id, JSON.parse(editors) as string[]]));
  const people = profilesIn(db, place.organization_id, [...new Set([...editors.values()].flat())]);
  const names = new Map(people.map(({ id, nickname, username }) => [id, nickname || username]));
  const hasNewWork = db.get`SELECT 1 FROM version_work
    WHERE resource_type = ${place.type} AND resource_id = ${place.id}`;
  const currentId = hasNewWork ? undefined : newestOf(db, place)?.id;

  return rows.map((row) => {
    const runs = JSON.parse(row.runs) as AgentRun[];
    const work = runs.length > 0 ? resources.workOf(userId, runs) : undefined;
    const {
      agent_run_id = null,
      session_id = null,
      message_id = null,
      sub_tasks = [],
    } = work?.conversation ?? {};
    const agent: VersionEditor[] = work ? [{ id: null, name: work.agent_name }] : [];
    const isStaying = row.name !== null || row.is_pinned || row.aging_since === null;
    return {
      id: row.id,
      number: row.number,
      name: row.name,
      is_pinned: Boolean(row.is_pinned),
      is_current: row.id === currentId,
      is_draft: row.draft_by !== null,
      is_part: Boolean(row.is_part),
      created_at: row.created_at,
      expires_at: isStaying ? null : isoTime(Date.parse(row.aging_since!) + KEPT_FOR),
      editor_type: row.editor_type,
      editors: [...agent, ...editors.get(row.id)!.map((id) => ({ id, name: names.get(id) ?? "" }))],
      agent_run_id,
      session_id,
      message_id,
      sub_tasks,
    };
  });
}

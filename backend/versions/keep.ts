import { createHash } from "node:crypto";
import { zstdCompressSync } from "node:zlib";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../core/backend.ts";
import type { Database } from "../core/database.ts";
import type { Actor, AgentRun, ResourcePlace } from "../core/resourceDesk.ts";
import { MINUTE, isoTime } from "../core/time.ts";
import { changedIn } from "./agentSteps.ts";

/** How much of a person's work without a pause is one version. */
const ONE_SITTING = 10 * MINUTE;

/** How often it is kept what somebody writes beside an agent. */
const BESIDE_AGENT = MINUTE;

type Place = Pick<ResourcePlace, "type" | "id" | "organization_id">;

interface Work {
  user_id: string;
  run_id: string;
  session_id: string;
}

/**
 * Somebody has changed the resource: an agent, where there is a run, else a person. Within the transaction of each
 * edit, so it writes only for the first one since the last version.
 */
export function noteWork({ db, now }: Pick<Backend, "db" | "now">, { type, id }: Place, who: Actor) {
  const { userId, run } = who;
  db.run`INSERT OR IGNORE INTO version_work (resource_type, resource_id, user_id, run_id, session_id, began_at)
    VALUES (${type}, ${id}, ${userId}, ${run?.id ?? ""}, ${run?.session_id ?? ""}, ${isoTime(now())})`;
}

/**
 * Keeps what stands there now, with those who have worked on it since the last version. Answers the version that
 * holds it: the last one, where nothing is different; none, where nobody has ever written.
 */
export function keepVersion(
  backend: Backend,
  place: Place,
  { name = null, turn }: { name?: string | null; turn?: AgentRun } = {},
): string | undefined {
  const { db, resources, now } = backend;
  const { type, id, organization_id } = place;
  return db.transaction(() => {
    const last = newestOf(db, place);
    const work = db.all<Work>`SELECT user_id, run_id, session_id FROM version_work
      WHERE resource_type = ${type} AND resource_id = ${id} ORDER BY began_at`;
    const isNamedAnew = name !== null && last?.name !== name;
    if (last && work.length === 0 && !isNamedAnew) return last.id;
    db.run`DELETE FROM version_work WHERE resource_type = ${type} AND resource_id = ${id}`;
    const content = resources.kindOf(type)?.past?.read(id);
    if (content == null) return undefined;
    const hash = createHash("sha256").update(content).digest("base64");
    if (last?.hash === hash && !(isNamedAnew && last.name)) {
      if (isNamedAnew) db.run`UPDATE versions SET name = ${name} WHERE id = ${last.id}`;
      return last.id;
    }
    const time = isoTime(now());
    db.run`UPDATE versions SET aging_since = ${time}
      WHERE resource_type = ${type} AND resource_id = ${id} AND draft_by IS NULL AND aging_since IS NULL`;
    const versionId = newId(now());
    const runs = work.flatMap(({ run_id: id, session_id }) => (id ? [{ id, session_id }] : []));
    // an agent whose helpers did it all has no work of its own
    if (turn && runs.every(({ id }) => id !== turn.id)) runs.unshift(turn);
    const people = work.filter(({ run_id }) => !run_id).map(({ user_id }) => user_id);
    db.run`INSERT INTO versions (id, organization_id, resource_type, resource_id, number, name, editor_type, editors,
        runs, hash, created_at, content)
      VALUES (${versionId}, ${organization_id}, ${type}, ${id}, ${nextNumber(db, place)}, ${name},
        ${runs.length > 0 ? "agent" : people.length > 0 ? "user" : "system"}, ${JSON.stringify(people)},
        ${JSON.stringify(runs)}, ${hash}, ${time}, ${zstdCompressSync(content)})`;
    return versionId;
  });
}

/** Keeps what people have written, before an agent, an import or the history writes. */
export function keepBefore(backend: Backend, place: Place, run?: AgentRun): void {
  const { db, now } = backend;
  const { type, id } = place;
  const work = db.get<{ since: string | null }>`SELECT min(began_at) AS since FROM version_work
    WHERE resource_type = ${type} AND resource_id = ${id} AND (run_id = '' OR ${Number(!run)})`;
  if (!work?.since) return newestOf(db, place) ? undefined : void keepVersion(backend, place);
  const isBesideAgent = run && changedIn(db, type, run.id).includes(id);
  if (!isBesideAgent || Date.parse(work.since) <= now() - BESIDE_AGENT) keepVersion(backend, place);
}

/**
 * Keeps a version when this person has left, or everybody: what they wrote may give way to what others bring along
 * later, and they aren't there to see it.
 */
export function keepAtLeaving(backend: Backend, place: Place, userId: string | null = null) {
  const { type, id } = place;
  const hasWritten = backend.db.get`SELECT 1 FROM version_work
    WHERE resource_type = ${type} AND resource_id = ${id} AND run_id = '' AND user_id = coalesce(${userId}, user_id)`;
  if (hasWritten) keepVersion(backend, place);
}

/** An agent has come to the end of its turn, and those who helped it. */
export const keepWorkOf = (backend: Backend, turn: AgentRun) =>
  keepEach(
    backend,
    backend.db.all<WorkPlace>`SELECT DISTINCT resource_type AS type, resource_id AS id FROM version_work
      WHERE session_id = ${turn.session_id} AND run_id <> ''`,
    turn,
  );

/** People who go on for long. */
export const keepLongWork = (backend: Backend) =>
  keepEach(
    backend,
    backend.db.all<WorkPlace>`SELECT DISTINCT resource_type AS type, resource_id AS id FROM version_work
      WHERE run_id = '' AND began_at <= ${isoTime(backend.now() - ONE_SITTING)}`,
  );

type WorkPlace = Pick<ResourcePlace, "type" | "id">;

function* keepEach(backend: Backend, places: readonly WorkPlace[], turn?: AgentRun) {
  const { db, resources } = backend;
  for (const { type, id } of places) {
    const facts = resources.facts(type, id);
    if (facts) yield keepVersion(backend, facts, { ...(turn && { turn }) });
    else yield db.run`DELETE FROM version_work WHERE resource_type = ${type} AND resource_id = ${id}`;
  }
}

export const newestOf = (db: Database, { type, id }: WorkPlace) =>
  db.get<{ id: string; name: string | null; hash: string }>`SELECT id, name, hash FROM versions
    WHERE resource_type = ${type} AND resource_id = ${id} AND draft_by IS NULL ORDER BY number DESC LIMIT 1`;

export const nextNumber = (db: Database, { type, id }: WorkPlace) =>
  db.get<{ next: number }>`SELECT coalesce(max(number), 0) + 1 AS next FROM versions
    WHERE resource_type = ${type} AND resource_id = ${id}`!.next;

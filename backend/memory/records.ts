import {
  MEMORY_EVENT,
  type MemoryChangedPayload,
  type MemoryPage,
  type MemoryRecord,
  type MemoryType,
} from "#protocol/api/memory.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { isoTime } from "../core/time.ts";
import { readAgent } from "../agents/records.ts";
import { eraseRecalled } from "./recalled.ts";
import { type MemoryRow, type Owner, PORTRAIT } from "./schema.ts";

/** How many notes are kept; beyond these the least important ones go. */
const MOST = { notes: 5_000, task_summary: 1_000 };

/** When the person has switched notes on in this organisation; null while they are off. */
export const enabledSince = ({ db }: Pick<Backend, "db">, userId: string, organizationId: string) =>
  db.get<{ enabled_at: string }>`SELECT enabled_at FROM memory_preferences
    WHERE user_id = ${userId} AND organization_id = ${organizationId}`?.enabled_at ?? null;

/** The newest first. */
export function listMemories(
  { db }: Pick<Backend, "db">,
  { userId, agentId }: Owner,
  { type = null, cursor, limit }: { type?: MemoryType | null; cursor?: string | undefined; limit: number },
): MemoryPage {
  const rows = db.all<MemoryRow>`SELECT * FROM memories
    WHERE agent_id = ${agentId} AND user_id = ${userId} AND (${type} IS NULL OR memory_type = ${type})
      AND id < ${Number(cursor) || Number.MAX_SAFE_INTEGER}
    ORDER BY id DESC LIMIT ${limit + 1}`;
  const items = rows.slice(0, limit).map(recordOf);
  return { items, next_cursor: rows.length > limit ? items.at(-1)!.id : null };
}

/** A note about this person; to all others it doesn't exist. */
export function requireMemory(backend: Backend, userId: string, memoryId: string): MemoryRow {
  const row = backend.db.get<MemoryRow>`SELECT * FROM memories
    WHERE id = ${Number(memoryId) || 0} AND user_id = ${userId}`;
  if (!row) throw failure("NOT_FOUND");
  readAgent(backend, userId, row.agent_id);
  return row;
}

export type NewMemory = Pick<MemoryRow, "memory_type" | "content" | "importance" | "session_id"> & {
  tags: readonly string[];
  message_id?: string | undefined;
};

export function addMemory(
  { db, now }: Pick<Backend, "db" | "now">,
  { userId, agentId }: Owner,
  { memory_type, content, importance, tags, session_id, message_id = undefined }: NewMemory,
): MemoryRecord {
  const time = isoTime(now());
  const row =
    db.get<MemoryRow>`INSERT INTO memories (user_id, agent_id, memory_type, content, importance, tags,
      session_id, message_id, created_at, updated_at)
    VALUES (${userId}, ${agentId}, ${memory_type}, ${content}, ${importance}, ${JSON.stringify(tags)},
      ${session_id}, ${message_id ?? null}, ${time}, ${time})
    RETURNING *`!;
  return recordOf(row);
}

/** The person says how it really is: running conversations hear that at their next message. */
export function correctMemory(backend: Backend, row: MemoryRow, content: string) {
  const { db, now } = backend;
  return db.transaction(() => {
    leaveConversations(backend, row);
    const corrected = db.get<MemoryRow>`UPDATE memories
      SET content = ${content}, is_corrected = 1, updated_at = ${isoTime(now())}
      WHERE id = ${row.id} RETURNING *`!;
    return recordOf(corrected);
  });
}

/** Forgets a note for good: also what was made of it, and what conversations have heard of it. */
export function forgetMemory(backend: Backend, row: MemoryRow) {
  backend.db.transaction(() => {
    leaveConversations(backend, row);
    backend.db.run`DELETE FROM memories WHERE id = ${row.id}`;
  });
}

export function forgetAll(backend: Backend, { userId, agentId }: Owner) {
  const { db } = backend;
  db.transaction(() => {
    eraseRecalled(backend, { userId, agentId });
    db.run`DELETE FROM memories WHERE agent_id = ${agentId} AND user_id = ${userId}`;
    db.run`DELETE FROM portraits WHERE agent_id = ${agentId} AND user_id = ${userId}`;
    db.run`DELETE FROM portrait_hints WHERE agent_id = ${agentId} AND user_id = ${userId}`;
    // what was said until now and isn't read yet would bring it back
    db.run`INSERT INTO memory_progress (session_id, position, last_message_at)
      SELECT id, (SELECT coalesce(max(position), 0) FROM chat_messages WHERE session_id = chat_sessions.id), last_message_at
      FROM chat_sessions WHERE agent_id = ${agentId} AND user_id = ${userId}
      ON CONFLICT DO UPDATE SET position = excluded.position, last_message_at = excluded.last_message_at`;
  });
}

function leaveConversations(backend: Backend, row: MemoryRow) {
  const owner = { userId: row.user_id, agentId: row.agent_id };
  eraseRecalled(backend, owner, row.id);
  if (!isInPortrait(row.memory_type)) return;
  // nobody knows which of its words came from this note
  eraseRecalled(backend, owner, PORTRAIT);
  backend.db
    .run`UPDATE portraits SET holds_forgotten = 1 WHERE agent_id = ${row.agent_id} AND user_id = ${row.user_id}
    AND content_md <> ''`;
}

/** Whether portraits are made of such notes. */
const isInPortrait = (type: MemoryType): boolean => type === "about_you" || type === "insight";

/** Drops old notes to make room for new ones. What the person has mended stays, whatever it is about. */
export function makeRoom({ db }: Pick<Backend, "db">, { userId, agentId }: Owner) {
  for (const [isSummary, most] of [
    [0, MOST.notes],
    [1, MOST.task_summary],
  ] as const)
    db.run`DELETE FROM memories WHERE id IN (SELECT id FROM memories
      WHERE agent_id = ${agentId} AND user_id = ${userId} AND (memory_type = 'task_summary') = ${isSummary}
      ORDER BY is_corrected DESC, importance DESC, coalesce(used_at, created_at) DESC LIMIT -1 OFFSET ${most})`;
}

export const recordOf = (row: MemoryRow): MemoryRecord => ({
  id: String(row.id),
  memory_type: row.memory_type,
  content: row.content,
  importance: row.importance,
  tags: JSON.parse(row.tags),
  session_id: row.session_id,
  message_id: row.message_id,
  created_at: row.created_at,
  updated_at: row.updated_at,
});

/** Tells all windows of this person, and nobody else's, that an agent's notes have changed. */
export function announce({ db, events }: Pick<Backend, "db" | "events">, { userId, agentId }: Owner) {
  const agent = db.get<{ organization_id: string }>`SELECT organization_id FROM agents WHERE id = ${agentId}`;
  if (!agent) return;
  const { organization_id } = agent;
  events.publish({
    type: MEMORY_EVENT.CHANGED,
    payload: { organization_id, agent_id: agentId } satisfies MemoryChangedPayload,
    audience: { userId },
    organizationId: organization_id,
  });
}

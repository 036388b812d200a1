import { shorten } from "#protocol/shorten.ts";
import { type ContentBlock, isNobodysWord, type StoredMessage } from "#protocol/agent/messages.ts";
import type {
  MessagePage,
  MessageQuery,
  PendingInteraction,
  MessageChangeAnswer,
} from "#protocol/api/chat.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";
import { chatFailure } from "./failures.ts";
import { isLeft } from "./runs.ts";

type Storage = Pick<Backend, "db" | "now">;

const PREVIEW_LENGTH = 200;
const DEFAULT_PAGE = 50;

interface MessageRow {
  position: number;
  message: string;
}

/**
 * Stores a message under its own id: a new one at the end, a known one in its place. The same again changes
 * nothing, so a host whose answer got lost simply repeats it. What was taken back stays hidden, also what another device
 * still brings of it; of a run that its person has left there, it stands with that run.
 */
export function putMessage(storage: Storage, sessionId: string, message: StoredMessage): MessageChangeAnswer {
  const { db } = storage;
  const text = JSON.stringify(message);
  return db.transaction(() => {
    const isKnown = db.get`SELECT 1 FROM chat_messages WHERE session_id = ${sessionId} AND id = ${message.id}`;
    const rewindId = isKnown ? null : rewindOf(db, sessionId, message.agent_run_id);
    const position = isKnown ? 0 : placeFor(db, sessionId, message.agent_run_id);
    const changed = db.run`INSERT INTO chat_messages
        (session_id, id, position, created_at, preview, interaction_status, message, rewind_id)
      VALUES (${sessionId}, ${message.id}, ${position},
        ${message.created_at}, ${previewOf(message)}, ${message.metadata?.hitl?.status ?? null}, ${text}, ${rewindId})
      ON CONFLICT (session_id, id) DO UPDATE SET created_at = excluded.created_at, preview = excluded.preview,
        interaction_status = excluded.interaction_status, message = excluded.message
      WHERE message <> excluded.message`;
    if (!isKnown && !rewindId && message.role === "user") goOn(db, sessionId);
    if (changed) summarize(storage, sessionId);
    return headOf(db, sessionId);
  });
}

/** The place for a new message: at the end, but for a run that was left: what follows it makes room. */
function placeFor(db: Backend["db"], sessionId: string, runId: string | undefined): number {
  const { end } = db.get<{ end: number }>`SELECT coalesce(max(position), 0) AS end FROM chat_messages
    WHERE session_id = ${sessionId}`!;
  const last = isLeft({ db }, sessionId, runId)
    ? db.get<{ position: number | null }>`SELECT max(position) AS position FROM chat_messages
        WHERE session_id = ${sessionId} AND run_id = ${runId!}`!.position
    : null;
  if (last === null || last === end) return end + 1;
  // each place is taken once, also in the middle of a change
  db.run`UPDATE chat_messages SET position = -position - 1 WHERE session_id = ${sessionId} AND position > ${last}`;
  db.run`UPDATE chat_messages SET position = -position WHERE session_id = ${sessionId} AND position < 0`;
  return last + 1;
}

export function deleteMessage(storage: Storage, sessionId: string, messageId: string): MessageChangeAnswer {
  const { db } = storage;
  return db.transaction(() => {
    const deleted = db.run`DELETE FROM chat_messages WHERE session_id = ${sessionId} AND id = ${messageId}`;
    if (deleted) summarize(storage, sessionId);
    return headOf(db, sessionId);
  });
}

/**
 * One page of a conversation's messages, oldest first: the newest page, or the one at the place that the query names.
 */
export function readMessages(
  { db }: Pick<Backend, "db">,
  sessionId: string,
  query: MessageQuery,
): MessagePage {
  const { limit = DEFAULT_PAGE, before, around, offset } = query;
  const rows =
    offset !== undefined
      ? db.all<MessageRow>`SELECT position, message FROM chat_messages
          WHERE session_id = ${sessionId} AND rewind_id IS NULL ORDER BY position LIMIT ${limit} OFFSET ${offset}`
      : around
        ? neighbours(placeOf(around))
        : upTo(before ? placeOf(before) - 1 : Number.MAX_SAFE_INTEGER, limit);

  const first = rows[0]?.position ?? 0;
  const { total, older } = db.get<{ total: number; older: number }>`SELECT count(*) AS total,
    count(*) FILTER (WHERE position < ${first}) AS older FROM chat_messages
    WHERE session_id = ${sessionId} AND rewind_id IS NULL`!;
  return { messages: rows.map(({ message }) => JSON.parse(message)), has_more: older > 0, total };

  function upTo(position: number, count: number): MessageRow[] {
    return db.all<MessageRow>`SELECT position, message FROM chat_messages
      WHERE session_id = ${sessionId} AND position <= ${position} AND rewind_id IS NULL
      ORDER BY position DESC LIMIT ${count}`.toReversed();
  }

  function neighbours(position: number): MessageRow[] {
    const older = upTo(position, Math.ceil(limit / 2));
    const newer = db.all<MessageRow>`SELECT position, message FROM chat_messages
      WHERE session_id = ${sessionId} AND position > ${position} AND rewind_id IS NULL
      ORDER BY position LIMIT ${limit - older.length}`;
    return [...older, ...newer];
  }

  function placeOf(messageId: string): number {
    const row = db.get<{ position: number }>`SELECT position FROM chat_messages
      WHERE session_id = ${sessionId} AND id = ${messageId} AND rewind_id IS NULL`;
    if (!row) throw chatFailure("MESSAGE_GONE");
    return row.position;
  }
}

/** The beginning of what the agent has said last; null while it hasn't said anything. */
export function lastAnswerIn(backend: Pick<Backend, "db">, sessionId: string, length: number): string | null {
  const { messages } = readMessages(backend, sessionId, { limit: 10 });
  const answer = messages.findLast((message) => message.role === "assistant" && writtenIn(message).trim());
  return answer ? writtenIn(answer).trim().slice(0, length).toWellFormed() : null;
}

/** Approvals and questions that wait for a person, as their messages hold them. */
export function openInteractions({ db, now }: Storage, sessionId: string): PendingInteraction[] {
  return db.all<MessageRow>`SELECT position, message FROM chat_messages
    WHERE session_id = ${sessionId} AND interaction_status = 'pending' AND rewind_id IS NULL
    ORDER BY position`.flatMap((row) => {
    const { id, metadata } = JSON.parse(row.message) as StoredMessage;
    const { kind, request_key, status, payload, expires_at = Infinity } = metadata!.hitl!;
    return expires_at <= now()
      ? []
      : [{ kind, request_key, status, payload, session_id: sessionId, message_id: id }];
  });
}

/** The rewind that took back this run. */
function rewindOf(db: Backend["db"], sessionId: string, runId: string | undefined): string | null {
  const row = db.get<{ id: string }>`SELECT chat_rewinds.id FROM chat_rewinds, json_each(run_ids) AS run
    WHERE session_id = ${sessionId} AND undone_at IS NULL AND run.value = ${runId ?? null}
      AND record ->> '$.is_of_records' IS NULL`;
  return row?.id ?? null;
}

/** Notes that the person goes on: what was taken back before stays so. */
function goOn(db: Backend["db"], sessionId: string) {
  db.run`UPDATE chat_rewinds SET is_final = 1 WHERE session_id = ${sessionId} AND NOT is_final`;
  db.run`UPDATE chat_sessions SET rollback_state = NULL WHERE id = ${sessionId} AND rollback_state IS NOT NULL`;
}

export function headOf(db: Backend["db"], sessionId: string): MessageChangeAnswer {
  return db.get<MessageChangeAnswer>`SELECT revision, last_message_id FROM chat_sessions WHERE id = ${sessionId}`!;
}

/** What lists show of the session's messages. A device whose clock runs ahead doesn't keep it on top for ever. */
export function summarize({ db, now }: Storage, sessionId: string) {
  db.run`UPDATE chat_sessions SET revision = revision + 1,
      message_count = (SELECT count(*) FROM chat_messages
        WHERE session_id = ${sessionId} AND rewind_id IS NULL),
      (last_message_id, last_message_at) = (SELECT id, min(created_at, ${isoTime(now())}) FROM chat_messages
        WHERE session_id = ${sessionId} AND rewind_id IS NULL ORDER BY position DESC LIMIT 1),
      last_message_preview = (SELECT preview FROM chat_messages
        WHERE session_id = ${sessionId} AND rewind_id IS NULL AND preview IS NOT NULL ORDER BY position DESC LIMIT 1)
    WHERE id = ${sessionId}`;
}

function previewOf(message: StoredMessage) {
  const text = writtenIn(message).slice(0, 5 * PREVIEW_LENGTH);
  return shorten(text.replace(/\s+/g, " ").trim(), PREVIEW_LENGTH) || null;
}

/** What a person or an agent says in a message, without steps and thoughts. */
export function writtenIn(message: StoredMessage): string {
  const { content, content_blocks_json: blocks = [], message_kind: kind = "llm" } = message;
  if (kind !== "llm" || isNobodysWord(message)) return "";
  const texts = blocks.filter((block): block is ContentBlock & { text: string } => block.type === "text");
  return content || texts.map(({ text }) => text).join(" ");
}

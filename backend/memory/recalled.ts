import type { StoredMessage } from "#protocol/agent/messages.ts";
import type { Backend } from "../core/backend.ts";
import { inSlices } from "../core/slices.ts";
import { DAY, isoTime } from "../core/time.ts";
import { putMessage } from "../chat/messages.ts";
import { tellDevices } from "./devices.ts";
import { type Owner, PORTRAIT } from "./schema.ts";

/**
 * What conversations have heard of an agent's notes. It stands hidden in the person's messages, where models go on reading
 * it: what is forgotten has to go there, too.
 */

/** A note as an agent recalls it: a line with the note's number, by which it can be found again. */
export const lineOf = (memoryId: number, text: string): string =>
  `- [${memoryId}] ${text.replace(/\s+/g, " ").trim()}`;

/** A line for each of the portrait's, likewise. */
export const portraitLines = (markdown: string): string =>
  markdown
    .split("\n")
    .filter((line) => line.trim())
    .map((line) => `| ${line.trim()}`)
    .join("\n");

export function noteRecalled(
  { db }: Pick<Backend, "db">,
  { userId, agentId }: Owner,
  messageId: string,
  memoryIds: readonly number[],
) {
  for (const id of memoryIds)
    db.run`INSERT OR IGNORE INTO memory_recalls (message_id, memory_id, user_id, agent_id)
      VALUES (${messageId}, ${id}, ${userId}, ${agentId})`;
}

/** The notes that an agent still has before it in this conversation; the portrait counts as `PORTRAIT`. */
export const recalledIn = ({ db }: Pick<Backend, "db">, sessionId: string): number[] =>
  db.all<{ memory_id: number }>`SELECT DISTINCT memory_id
    FROM chat_messages JOIN memory_recalls ON message_id = chat_messages.id
    WHERE session_id = ${sessionId} AND rewind_id IS NULL AND forgotten_at IS NULL
      AND position > ${summarizedUpTo({ db }, sessionId)}`.map(({ memory_id }) => memory_id);

/** The place of the last message that a summary stands for; -1 without one. */
function summarizedUpTo({ db }: Pick<Backend, "db">, sessionId: string): number {
  // a search through the text is much quicker than reading each message
  const summary = db.get<{
    up_to: string;
  }>`SELECT message ->> '$.metadata.compacted_up_to_message_id' AS up_to
    FROM chat_messages WHERE session_id = ${sessionId} AND rewind_id IS NULL
      AND instr(message, '"compacted_up_to_message_id"') > 0 AND up_to IS NOT NULL
    ORDER BY position DESC LIMIT 1`;
  const last =
    summary &&
    db.get<{ position: number }>`SELECT position FROM chat_messages
    WHERE session_id = ${sessionId} AND id = ${summary.up_to}`;
  return last?.position ?? -1;
}

/** Erases everything that was recalled, or one note. */
export function eraseRecalled(
  backend: Backend,
  { userId, agentId }: { userId?: string; agentId: string },
  memoryId: number | null = null,
) {
  const { db, now } = backend;
  db.run`UPDATE memory_recalls SET forgotten_at = ${isoTime(now())}
    WHERE agent_id = ${agentId} AND (${userId ?? null} IS NULL OR user_id = ${userId ?? null})
      AND (${memoryId} IS NULL OR memory_id = ${memoryId}) AND forgotten_at IS NULL`;
  db.afterCommit(() => {
    const erasing = inSlices(eraseForgotten(backend));
    void erasing.then(() => tellDevices(backend)).catch(console.error);
  });
}

/** A device that was away may still bring the message as it was. */
const LATE_MESSAGES = 7 * DAY;

/** Takes what is forgotten out of all conversations that have heard of it, for `inSlices`. */
export function* eraseForgotten(backend: Pick<Backend, "db" | "now">) {
  const { db, now } = backend;
  db.run`DELETE FROM memory_recalls WHERE forgotten_at < ${isoTime(now() - LATE_MESSAGES)}`;
  const messages = db.all<{ message_id: string; user_id: string; ids: string }>`
    SELECT message_id, user_id, json_group_array(memory_id) AS ids FROM memory_recalls
    WHERE forgotten_at IS NOT NULL GROUP BY message_id`;
  for (const { message_id, user_id, ids } of messages)
    yield erase(backend, user_id, message_id, new Set(JSON.parse(ids) as number[]));
}

/** Copies of a conversation have messages of the same ids. The devices read what has changed before they go on. */
function erase(
  backend: Pick<Backend, "db" | "now">,
  userId: string,
  messageId: string,
  forgotten: ReadonlySet<number>,
) {
  const copies = backend.db.all<{ session_id: string; message: string }>`SELECT session_id, message
    FROM chat_sessions CROSS JOIN chat_messages ON session_id = chat_sessions.id AND chat_messages.id = ${messageId}
    WHERE user_id = ${userId}`;
  for (const { session_id, message } of copies) {
    const known = JSON.parse(message) as StoredMessage;
    const text = known.metadata?.["model_text"];
    if (typeof text !== "string") continue;
    const model_text = withoutForgotten(text, forgotten);
    if (model_text !== text)
      putMessage(backend, session_id, { ...known, metadata: { ...known.metadata, model_text } });
  }
}

const BLOCK = /^<context type="memory">\n[^]*?\n<\/context>/m;

export const withoutForgotten = (text: string, forgotten: ReadonlySet<number>): string =>
  text.replace(BLOCK, (block) =>
    block
      .split("\n")
      .filter((line) => {
        const [, id = line.startsWith("| ") ? PORTRAIT : undefined] = /^- \[(\d+)\] /.exec(line) ?? [];
        return id === undefined || !forgotten.has(Number(id));
      })
      .join("\n"),
  );

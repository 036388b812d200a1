import { randomUUID } from "node:crypto";
import { isBlock, type StoredMessage } from "#protocol/agent/messages.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";
import { chatFailure } from "./failures.ts";
import { shareGivenFiles } from "./givenFiles.ts";
import { summarize } from "./messages.ts";
import { cutAt } from "./rewinds.ts";

/**
 * A new conversation that begins as a copy: of all, or up to the end of one message's turn. Its messages keep their ids,
 * which count within a conversation. Answers its id.
 */
export function forkSession(
  backend: Pick<Backend, "db" | "now">,
  sessionId: string,
  anchorMessageId?: string,
): string {
  const { db, now } = backend;
  const id = randomUUID();
  return db.transaction(() => {
    const end = anchorMessageId
      ? cutAt(db, sessionId, anchorMessageId, "upTo")
      : (db.get<{ end: number }>`SELECT coalesce(max(position), 0) + 1 AS end FROM chat_messages
          WHERE session_id = ${sessionId} AND rewind_id IS NULL`?.end ?? 1);
    const last = lastWhole(db, sessionId, end);
    if (!last) throw chatFailure("MESSAGE_GONE");
    db.run`INSERT INTO chat_sessions (id, organization_id, user_id, workspace_id, agent_id, title, title_is_default,
        agent_mode, current_model_id, context_tier_id, model_param_overrides, target_device_id, context, created_at,
        imported_from, forked_from_id, fork_point_message_id, copied_to)
      SELECT ${id}, organization_id, user_id, workspace_id, agent_id, title, title_is_default, agent_mode,
        current_model_id, context_tier_id, model_param_overrides, target_device_id, context, ${isoTime(now())},
        imported_from, id, ${last.id}, ${last.position} FROM chat_sessions WHERE id = ${sessionId}`;
    db.run`INSERT INTO chat_messages (session_id, id, position, created_at, preview, interaction_status, message)
      SELECT ${id}, id, position, created_at, preview, interaction_status, message FROM chat_messages
      WHERE session_id = ${sessionId} AND position <= ${last.position} AND rewind_id IS NULL
        AND interaction_status IS NOT 'pending'`;
    shareGivenFiles(backend, sessionId, id);
    summarize(backend, id);
    // it stands in the lists where its person works now
    db.run`UPDATE chat_sessions SET last_message_at = ${isoTime(now())} WHERE id = ${id}`;
    return id;
  });
}

/** Has a fork stand in the lists by itself from now on. */
export function unforkSession({ db }: Pick<Backend, "db">, sessionId: string) {
  db.run`UPDATE chat_sessions SET forked_from_id = NULL, fork_point_message_id = NULL WHERE id = ${sessionId}`;
}

/** A call whose answer is still to come would leave the copy unreadable for every model. */
function lastWhole(db: Backend["db"], sessionId: string, end: number) {
  for (let before = end; ;) {
    const row = db.get<{ id: string; position: number; message: string }>`SELECT id, position, message
      FROM chat_messages WHERE session_id = ${sessionId} AND position < ${before} AND rewind_id IS NULL
        AND interaction_status IS NOT 'pending'
      ORDER BY position DESC LIMIT 1`;
    if (!row || !hasOpenCalls(JSON.parse(row.message))) return row;
    before = row.position;
  }
}

function hasOpenCalls({ content_blocks_json: blocks = [] }: StoredMessage): boolean {
  const answered = new Set(blocks.map((block) => isBlock(block, "tool_result") && block.tool_use_id));
  return blocks.some((block) => isBlock(block, "tool_use") && !answered.has(block.id));
}

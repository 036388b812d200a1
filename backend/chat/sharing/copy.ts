import type { StoredMessage } from "#protocol/agent/messages.ts";
import type { Backend } from "../../core/backend.ts";
import { isoTime } from "../../core/time.ts";
import { insertSession } from "../create.ts";
import { putMessage, summarize, writtenIn } from "../messages.ts";
import { forGuests } from "./guestView.ts";
import type { ShareRow } from "./schema.ts";

/**
 * A task of the colleague's own, with the words of the shared one: those of the people, and the agent's answers. Steps of
 * which nobody knows what they did would mislead its agent.
 */
export function copyForGuest(
  backend: Backend,
  { id, session_id: source, organization_id, grantee_id }: ShareRow,
  work: { workspace_id: string; agent_id: string },
): string {
  const { db, now } = backend;
  return db.transaction(() => {
    const { title } = db.get<{ title: string }>`SELECT title FROM chat_sessions WHERE id = ${source}`!;
    const sessionId = insertSession(backend, grantee_id, { ...work, organization_id });
    db.run`UPDATE chat_sessions SET title = ${title}, title_is_default = 0
      WHERE id = ${sessionId}`;
    const rows = db.all<{ message: string }>`SELECT message FROM chat_messages
      WHERE session_id = ${source} AND rewind_id IS NULL ORDER BY position`;
    for (const row of rows) {
      const message = forGuests(JSON.parse(row.message));
      const text = message && writtenIn(message).trim();
      if (text) putMessage(backend, sessionId, wordsOf(message, text));
    }
    summarize(backend, sessionId);
    db.run`UPDATE chat_sessions SET last_message_at = ${isoTime(now())} WHERE id = ${sessionId}`;
    db.run`UPDATE session_shares SET forked_session_id = ${sessionId} WHERE id = ${id}`;
    return sessionId;
  });
}

/** A copied message's words. What the other people wrote there isn't this person's word, also for their agent. */
function wordsOf(message: StoredMessage, text: string): StoredMessage {
  const { id, role, created_at, agent_id, agent_name, agent_avatar, sender_user_id, sender_display_name } =
    message;
  const author = { agent_id, agent_name, agent_avatar, sender_user_id, sender_display_name };
  return {
    id,
    role,
    created_at,
    content: text,
    content_blocks_json: [{ type: "text", text }],
    message_kind: "llm",
    ...(role === "user" && {
      metadata: {
        triggered_by: "shared-task",
        model_text: `<context type="source">\nA colleague wrote the words below in their own task, from which this one was copied.\n</context>\n\n${text}`,
      },
    }),
    ...(Object.fromEntries(Object.entries(author).filter(([, value]) => value)) as Partial<StoredMessage>),
  };
}

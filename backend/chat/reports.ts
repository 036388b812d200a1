import { type BroughtReport, reportIn } from "#protocol/agent/messages.ts";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";
import { deleteMessage, putMessage, readMessages } from "./messages.ts";
import { readSession } from "./records.ts";
import { tellMessages, tellSessionChanged } from "./tellSession.ts";

/**
 * An agent says in this conversation what it has done elsewhere. As long as nobody has read the last report of the same
 * automation, the new one takes its place.
 */
export function bringReport(
  backend: Backend,
  userId: string,
  sessionId: string,
  report: BroughtReport & { words: string },
): void {
  const { words, ...tracker_run } = report;
  const { db, now } = backend;
  db.transaction(() => {
    const [last] = readMessages(backend, sessionId, { limit: 1 }).messages;
    const isUnread = readSession(backend, sessionId).has_unread_reply;
    if (isUnread && last && reportIn(last)?.tracker_id === report.tracker_id)
      deleteMessage(backend, sessionId, last.id);
    putMessage(backend, sessionId, {
      id: newId(now()),
      role: "assistant",
      created_at: isoTime(now()),
      content: words,
      metadata: { proactive_report: true, tracker_run },
    });
    // its agent's last answer has got news
    db.run`UPDATE chat_sessions SET latest_completed_run =
        json_set(latest_completed_run, '$.revision', (latest_completed_run ->> '$.revision') + 1)
      WHERE id = ${sessionId} AND latest_completed_run IS NOT NULL`;
  });
  db.afterCommit(() => {
    tellMessages(backend, userId, sessionId);
    tellSessionChanged(backend, userId, readSession(backend, sessionId), "updated");
  });
}

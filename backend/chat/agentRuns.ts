import type { StoredMessage } from "#protocol/agent/messages.ts";
import type { AgentRunRecord, ConversationSegment } from "#protocol/api/chat.ts";
import type { VersionSubTask } from "#protocol/api/version.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import type { AgentRun, AgentWork } from "../core/resourceDesk.ts";
import { writtenIn } from "./messages.ts";
import { isOwnSession } from "./rights.ts";

const SEGMENT_TEXT = 2000;

type Storage = Pick<Backend, "db">;

/**
 * Where an agent's run stands among this person's conversations: the one in which it worked comes before its forks. Also
 * one that they went back from, when it stands nowhere else.
 */
export function findAgentRun({ db }: Storage, userId: string, runId: string): AgentRunRecord {
  const rows = db.all<{
    session_id: string;
    space_id: string;
    organization_id: string;
    id: string;
    role: string;
    target: string | null;
  }>`
    SELECT session_id, (SELECT coalesce(project_id, id) FROM workspaces WHERE workspaces.id = workspace_id) AS space_id, organization_id, chat_messages.id, message ->> 'role' AS role,
      (SELECT target_message_id FROM chat_rewinds WHERE chat_rewinds.id = rewind_id) AS target
    FROM chat_sessions JOIN members USING (organization_id, user_id)
      JOIN chat_messages ON session_id = chat_sessions.id AND run_id = ${runId}
    WHERE user_id = ${userId} ORDER BY rewind_id IS NOT NULL, position <= copied_to, position`;
  const [first] = rows;
  if (!first) throw failure("NOT_FOUND");
  const { session_id, space_id, organization_id, target } = first;
  return {
    session_id,
    assistant_message_id: rows.findLast(({ role }) => role === "assistant")?.id ?? null,
    user_message_id: rows.find(({ role }) => role === "user")?.id ?? null,
    is_reverted_out: target !== null,
    revert_message_id: target,
    space_id,
    organization_id,
  };
}

/** Words around a message, for whoever wants to know why something was done. What was taken back counts there, too. */
export function readSegment(
  { db }: Storage,
  sessionId: string,
  { around, before, after }: { around: string; before: number; after: number },
): ConversationSegment {
  const anchor = db.get<{ position: number; rewind_id: string | null }>`SELECT position, rewind_id
    FROM chat_messages WHERE session_id = ${sessionId} AND id = ${around}`;
  if (!anchor) throw failure("NOT_FOUND");
  const { position, rewind_id } = anchor;
  // one more tells whether there are more
  const older = db.all<MessageRow>`SELECT message FROM chat_messages
    WHERE session_id = ${sessionId} AND position < ${position} AND preview IS NOT NULL
      AND (rewind_id IS NULL OR rewind_id = ${rewind_id}) ORDER BY position DESC LIMIT ${before + 1}`;
  const newer = db.all<MessageRow>`SELECT message FROM chat_messages
    WHERE session_id = ${sessionId} AND position >= ${position} AND preview IS NOT NULL
      AND (rewind_id IS NULL OR rewind_id = ${rewind_id}) ORDER BY position LIMIT ${after + 2}`;
  const { status } = db.get<{ status: string }>`SELECT status FROM chat_sessions WHERE id = ${sessionId}`!;
  const rows = [...older.slice(0, before).toReversed(), ...newer.slice(0, after + 1)];
  return {
    messages: rows.map(({ message }) => {
      const stored = JSON.parse(message) as StoredMessage;
      const text = writtenIn(stored).trim();
      return {
        id: stored.id,
        role: stored.role,
        content: text.slice(0, SEGMENT_TEXT).toWellFormed(),
        content_truncated: text.length > SEGMENT_TEXT,
        created_at: stored.created_at,
        is_anchor: stored.id === around,
      };
    }),
    has_more_before: older.length > before,
    has_more_after: newer.length > after + 1,
    session_archived: status === "archived",
  };
}

interface MessageRow {
  message: string;
}

/** Who these agents were; and for the person whose conversation it is, where in it they worked. */
export function workOf({ db }: Storage, userId: string, runs: readonly AgentRun[]): AgentWork {
  const { session_id } = runs[0]!;
  const agent = db.get<{ name: string }>`SELECT name FROM chat_sessions JOIN agents ON agents.id = agent_id
    WHERE chat_sessions.id = ${session_id}`;
  const agent_name = agent?.name ?? "";
  if (!isOwnSession({ db }, userId, session_id)) return { agent_name };
  const ids = JSON.stringify(runs.map(({ id }) => id));
  // the plus keeps the database from looking through the whole conversation in its order
  const answer = db.get<{ id: string; run_id: string }>`SELECT id, run_id FROM chat_messages
    WHERE session_id = ${session_id} AND run_id IN (SELECT value FROM json_each(${ids}))
      AND message ->> 'role' = 'assistant' AND preview IS NOT NULL ORDER BY +position DESC LIMIT 1`;
  return {
    agent_name,
    conversation: {
      agent_run_id: answer?.run_id ?? runs[0]!.id,
      session_id,
      message_id: answer?.id ?? null,
      sub_tasks: answer && runs.length > 1 ? subTasksOf(db, session_id, answer.run_id, ids) : [],
    },
  };
}

/** The calls by which an agent had others work, as far as their runs are among these. */
function subTasksOf(db: Backend["db"], sessionId: string, runId: string, ids: string): VersionSubTask[] {
  const calls = db.all<{ id: string; message_id: string; label: string | null }>`
    SELECT child.value AS id, chat_messages.id AS message_id,
      json_extract(block.value, child.path || '.label') AS label
    FROM chat_messages JOIN json_each(message, '$.content_blocks_json') AS block
      JOIN json_tree(block.value, '$.presentation.data.runs') AS child
    WHERE session_id = ${sessionId} AND run_id = ${runId} AND message LIKE '%"subagent_result"%'
      AND block.type = 'object' AND child.key = 'subagentRunId'
      AND child.value IN (SELECT value FROM json_each(${ids}))
    ORDER BY +position`;
  // whoever is waited for shows in several answers, the last of which tells most
  return [...new Map(calls.map((call) => [call.id, call])).values()].map(({ message_id, label }) => ({
    session_id: sessionId,
    message_id,
    ...(label && { label }),
  }));
}

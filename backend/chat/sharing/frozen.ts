import { isBlock, type StoredMessage } from "#protocol/agent/messages.ts";
import type { FrozenTranscript, FrozenTurn } from "#protocol/api/sessionShare.ts";
import type { Backend } from "../../core/backend.ts";
import { profilesIn } from "../../organizations/profiles.ts";
import { writtenIn } from "../messages.ts";
import { conversationOf, originOf } from "./continuationRecords.ts";
import { forGuests } from "./guestView.ts";

/** How many letters of a conversation are frozen: as much as anybody reads; the model gets its newest part anyway. */
const MAX_LETTERS = 2_000_000;

/**
 * The conversation as guests see it at this moment: words, answers and names of steps. It begins with what came along when
 * the task was handed to its owner.
 */
export function freeze({ db }: Pick<Backend, "db">, sessionId: string): FrozenTranscript {
  const { title, agent, ...owner } = db.get<{
    title: string;
    agent: string | null;
    user_id: string;
    organization_id: string;
  }>`SELECT title, name AS agent, chat_sessions.user_id, chat_sessions.organization_id
    FROM chat_sessions LEFT JOIN agents ON agents.id = agent_id WHERE chat_sessions.id = ${sessionId}`!;
  const names = {
    user: profilesIn(db, owner.organization_id, [owner.user_id])[0]?.nickname ?? "",
    assistant: agent ?? "",
  };
  const rows = db.all<{ message: string }>`SELECT message FROM chat_messages
    WHERE session_id = ${sessionId} AND rewind_id IS NULL ORDER BY position DESC`;
  const turns: FrozenTurn[] = [];
  let letters = 0;
  for (const { message } of rows) {
    const turn = turnOf(JSON.parse(message), names);
    if (!turn) continue;
    letters += turn.text.length;
    if (letters > MAX_LETTERS) return { title, turns: joined(turns.toReversed()), truncated: true };
    turns.push(turn);
  }
  const origin = originOf({ db }, sessionId);
  const before = origin && conversationOf({ db }, origin);
  for (const turn of before?.turns.toReversed() ?? []) {
    letters += turn.text.length;
    if (letters > MAX_LETTERS) return { title, turns: joined(turns.toReversed()), truncated: true };
    turns.push(turn);
  }
  return { title, turns: joined(turns.toReversed()), truncated: before?.truncated ?? false };
}

function turnOf(stored: StoredMessage, names: Record<FrozenTurn["role"], string>): FrozenTurn | null {
  const message = forGuests(stored);
  if (!message || message.message_kind === "hitl_interaction") return null;
  const { created_at, attachments_json = [], content_blocks_json: blocks = [] } = message;
  const text = writtenIn(message).trim();
  const tools = blocks.flatMap((block) => (isBlock(block, "tool_use") ? [{ label: block.name }] : []));
  const attachments = attachments_json.map(({ filename, size }) => ({ filename, size }));
  if (!text && tools.length === 0 && attachments.length === 0) return null;
  const role = message.role === "user" ? "user" : "assistant";
  const author = message.sender_display_name || names[role];
  return { role, author, text, created_at, tools, attachments };
}

/** Joins what an agent says step by step into one turn. */
function joined(turns: readonly FrozenTurn[]): FrozenTurn[] {
  const all: FrozenTurn[] = [];
  for (const turn of turns) {
    const last = all.at(-1);
    if (turn.role === "assistant" && last?.role === "assistant")
      all[all.length - 1] = {
        ...last,
        text: [last.text, turn.text].filter(Boolean).join("\n\n"),
        tools: [...last.tools, ...turn.tools],
      };
    else all.push(turn);
  }
  return all;
}

import type { StoredMessage } from "#protocol/agent/messages.ts";
import { shorten } from "#protocol/shorten.ts";
import { writtenIn } from "../chat/messages.ts";

/** What the two have said to each other. */
export interface SaidTurn {
  /** The id of the person's message. */
  messageId: string;
  person: string;
  /** The agent's last words on what the person said. */
  agent: string;
}

const MOST = 12_000;
const MOST_PERSON = 2_000;
const MOST_AGENT = 1_200;

/**
 * What was said in a conversation: only what the person has typed, and what the agent answered to that in the end. What
 * programs, pages, files and tools said stands elsewhere in the messages, and is never read here. The newest turns,
 * where not all have room.
 */
export function saidIn(messages: readonly StoredMessage[]): SaidTurn[] {
  const turns = new Array<SaidTurn>();
  let turn: SaidTurn | undefined;
  for (const message of messages) {
    if (message.role === "user") {
      // the person has only told the agent to go on
      if (message.metadata?.triggered_by === "continuation") continue;
      turn = isTyped(message)
        ? { messageId: message.id, person: cut(writtenIn(message), MOST_PERSON), agent: "" }
        : undefined;
      if (turn?.person) turns.push(turn);
    } else if (message.role === "assistant" && turn) {
      turn.agent = cut(writtenIn(message), MOST_AGENT) || turn.agent;
    }
  }
  let room = MOST;
  const first = turns.findLastIndex(({ person, agent }) => (room -= person.length + agent.length) < 0);
  return turns.slice(first + 1);
}

const isTyped = ({ message_kind: kind = "llm", sender_user_id, metadata }: StoredMessage): boolean =>
  kind === "llm" &&
  sender_user_id !== undefined &&
  !metadata?.triggered_by &&
  !metadata?.source &&
  // of a colleague, or of a program
  !metadata?.asker;

const cut = (text: string, most: number): string => shorten(text.trim(), most);

import { isNobodysWord, reportIn } from "#protocol/agent/messages.ts";
import {
  isCompactionSummary,
  isEmptyInterruptedMessage,
  isPushNotification,
  isVisibleSystemMessage,
} from "#src/chat/runtime/messageKinds.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";

/**
 * What the list draws. An agent writes a message for each of its steps; all that follow each other are one turn, and
 * mostly one row. Pages of older messages end anywhere: what was a row stays one when the beginning of its turn
 * arrives, so that nothing moves under the reader's eyes.
 */
export type MessageRow =
  | { kind: "person"; key: string; message: ChatMessage }
  /** Work in the background has ended, or earlier messages were condensed: one line. */
  | { kind: "notice"; key: string; message: ChatMessage }
  /** What the conversation's agent has done elsewhere. */
  | { kind: "report"; key: string; message: ChatMessage }
  | {
      kind: "turn";
      key: string;
      messages: readonly ChatMessage[];
      /** The turn's beginning, which stands in rows above. */
      earlier: readonly ChatMessage[];
    };

/** Rows in which nothing has changed are taken over from `before`, so that they aren't drawn anew. */
export function buildMessageRows(
  messages: readonly ChatMessage[],
  before: readonly MessageRow[] = [],
): readonly MessageRow[] {
  const rows: MessageRow[] = [];
  const known = new Map(before.map((row) => [row.key, row]));
  let turn: ChatMessage[] | undefined;
  let earlier = NONE;
  /** Whether something was told in the middle of the turn. */
  let isCut = false;
  for (const message of messages) {
    if (!isShown(message) || message.subagent_run_id) continue;
    if (reportIn(message)) {
      turn = undefined;
      rows.push({ kind: "report", key: message.id, message });
      continue;
    }
    if (message.role === "assistant") {
      if (turn && !isCut && !known.has(message.id)) turn.push(message);
      else {
        earlier = turn ? [...earlier, ...turn] : NONE;
        turn = [message];
        rows.push({ kind: "turn", key: message.id, messages: turn, earlier });
      }
      isCut = false;
      continue;
    }
    isCut = isWithinTurn(message);
    if (!isCut) turn = undefined;
    rows.push({ kind: isNotice(message) ? "notice" : "person", key: message.id, message });
  }
  const kept = rows.map((row) => {
    const old = known.get(row.key);
    return old && isSameRow(old, row) ? old : row;
  });
  return kept.length === before.length && kept.every((row, place) => row === before[place]) ? before : kept;
}

const NONE: readonly ChatMessage[] = [];

/** The agent goes on with less in mind, or hears news while it works. Others begin a run of their own. */
const isWithinTurn = (message: ChatMessage) =>
  isCompactionSummary(message) || (isPushNotification(message) && !message.agent_run_id);

/** Whether the turn in this row goes on below it, perhaps with what is still to come. */
export function isContinued(rows: readonly MessageRow[], place: number, isBusy: boolean): boolean {
  const isWithin = (row: MessageRow) => row.kind === "notice" && isWithinTurn(row.message);
  let below = place + 1;
  while (below < rows.length && isWithin(rows[below]!)) below++;
  const next = rows[below];
  return next ? next.kind === "turn" : isBusy && below > place + 1;
}

function isShown(message: ChatMessage): boolean {
  // an approval or question that waits stands above the composer, an answered one with its tool call
  if (message.message_kind === "hitl_interaction") return false;
  return (
    isVisibleSystemMessage(message) &&
    (isPushNotification(message) || !isNobodysWord(message)) &&
    !isEmptyInterruptedMessage(message)
  );
}

const isNotice = (message: ChatMessage) =>
  message.role === "system" || isCompactionSummary(message) || isPushNotification(message);

function isSameRow(one: MessageRow, other: MessageRow): boolean {
  if (one.kind !== "turn" || other.kind !== "turn")
    return one.kind === other.kind && "message" in one && "message" in other && one.message === other.message;
  return isSameList(one.messages, other.messages) && isSameList(one.earlier, other.earlier);
}

const isSameList = (one: readonly ChatMessage[], other: readonly ChatMessage[]) =>
  one.length === other.length && one.every((message, place) => message === other[place]);

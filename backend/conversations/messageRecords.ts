import {
  IM_LIMITS,
  MESSAGE_TYPE,
  type MessageMetadata,
  type MessageRecord,
  type ReplyPreview,
} from "#protocol/api/im.ts";
import type { Backend } from "../core/backend.ts";
import { cardTypeOf, previewOf } from "./preview.ts";
import { type ConversationRow, keyOf, type MessageRow, seqOf } from "./schema.ts";
import type { Seat } from "./seats.ts";

/**
 * Messages as windows get them: for one person, or for all who are in the conversation, and then without what only some
 * of them may know.
 */
export function messageRecords(
  { db }: Pick<Backend, "db">,
  conversation: ConversationRow,
  rows: readonly MessageRow[],
  reader?: Seat,
): MessageRecord[] {
  const { no } = conversation;
  const floor = reader ? reader.floor : conversation.joined_seq;
  const reactions = reactionsOf(db, rows);
  const answered = rows.flatMap(({ reply_to }) => (reply_to !== null && reply_to > floor ? [reply_to] : []));
  const quotes = quotesOf(db, no, answered);
  const avatars = avatarsOf(db, rows);
  const countReaders = reader && rows.some(isTheirs) ? readerCounter(db, no, reader.userId) : undefined;
  return rows.map(toRecord);

  function isTheirs({ sender_id, type }: MessageRow): boolean {
    return sender_id === reader?.userId && type !== MESSAGE_TYPE.SYSTEM;
  }

  function toRecord(row: MessageRow): MessageRecord {
    const seq = seqOf(row.key);
    const reacted = reactions.get(row.key) ?? {};
    const quote = row.reply_to === null ? undefined : quotes.get(row.reply_to);
    return {
      id: seq,
      seq,
      transport: { kind: "group", sequence: seq },
      conversation_id: conversation.id,
      sender_id: row.sender_id,
      sender_type: row.sender_type,
      sender_name: row.sender_name,
      sender_avatar: avatars.get(row.sender_id) ?? "",
      content: row.content,
      message_type: row.type as MessageRecord["message_type"],
      reply_to_id: row.reply_to,
      reply_to_ref: quote?.ref ?? null,
      reply_to_preview: quote?.preview ?? null,
      has_attachment: (row.type === MESSAGE_TYPE.IMAGE || row.type === MESSAGE_TYPE.FILE) && !row.recalled_at,
      metadata: {
        ...(JSON.parse(row.metadata) as Partial<MessageMetadata>),
        message_ref: row.ref,
        client_request_id: row.ref,
        norvane_message_id: String(seq),
      },
      created_at: row.created_at,
      is_deleted: row.recalled_at !== null,
      is_pinned: row.pinned_at !== null,
      pinned_at: row.pinned_at,
      edited_at: row.edited_at,
      reactions: reacted,
      reaction_counts: Object.fromEntries(
        Object.entries(reacted).map(([emoji, people]) => [emoji, people.length]),
      ),
      read_receipt: isTheirs(row) ? (countReaders?.(seq) ?? null) : null,
      revision: row.revision,
      reply_count: row.replies,
      last_reply_at: row.last_reply_at,
    };
  }
}

const listOf = (values: readonly unknown[]) => JSON.stringify(values);

function reactionsOf(db: Backend["db"], rows: readonly MessageRow[]) {
  const found = new Map<number, Record<string, string[]>>();
  const reactions = db.all<{ key: number; emoji: string; user_id: string }>`SELECT key, emoji, user_id
    FROM im_reactions WHERE key IN (SELECT value FROM json_each(${listOf(rows.map(({ key }) => key))}))
    ORDER BY place`;
  for (const { key, emoji, user_id } of reactions) {
    const known = found.get(key) ?? {};
    found.set(key, known);
    (known[emoji] ??= []).push(user_id);
  }
  return found;
}

/** The messages that others answer, by their numbers. */
function quotesOf(db: Backend["db"], no: number, answered: readonly number[]) {
  const quotes = new Map<number, { ref: string; preview: ReplyPreview }>();
  if (answered.length === 0) return quotes;
  const keys = listOf([...new Set(answered)].map((seq) => keyOf(no, seq)));
  for (const row of db.all<MessageRow>`SELECT * FROM im_messages
      WHERE key IN (SELECT value FROM json_each(${keys}))`) {
    const card = cardTypeOf(row);
    quotes.set(seqOf(row.key), {
      ref: row.ref,
      preview: {
        sender_id: row.sender_id,
        sender_name: row.sender_name,
        content: previewOf(row, IM_LIMITS.quote),
        message_type: row.type,
        ...(card && { card }),
        is_deleted: row.recalled_at !== null,
      },
    });
  }
  return quotes;
}

function avatarsOf(db: Backend["db"], rows: readonly MessageRow[]): Map<string, string> {
  const ids = listOf([...new Set(rows.map(({ sender_id }) => sender_id))]);
  const found = db.all<{ id: string; avatar: string }>`
    SELECT id, avatar FROM users WHERE id IN (SELECT value FROM json_each(${ids}))
    UNION ALL SELECT id, avatar FROM agents WHERE id IN (SELECT value FROM json_each(${ids}))`;
  return new Map(found.map(({ id, avatar }) => [id, avatar]));
}

/** How many people have read a message of this person, and how many could. */
function readerCounter(db: Backend["db"], no: number, authorId: string) {
  const others = db.all<{ from_seq: number; read_seq: number }>`SELECT from_seq, read_seq
    FROM conversation_members WHERE no = ${no} AND is_agent = 0 AND member_id <> ${authorId}`;
  return (seq: number) => {
    let [read_count, recipient_count] = [0, 0];
    for (const { from_seq, read_seq } of others) {
      if (from_seq >= seq) continue;
      recipient_count++;
      if (read_seq >= seq) read_count++;
    }
    return { read_count, recipient_count };
  };
}

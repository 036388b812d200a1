import {
  type ConversationEvents,
  type MessageChange,
  type MessageMentions,
  type MessageMetadata,
  MESSAGE_TYPE,
  type SystemNote,
} from "#protocol/api/im.ts";
import { newId } from "#protocol/ids.ts";
import { IM_CHANNEL } from "#protocol/im.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { isoTime } from "../core/time.ts";
import { messageRecords } from "./messageRecords.ts";
import { noteReceipt } from "./receipts.ts";
import { type ConversationRow, keyOf, type MemberRow, type MessageRow, seqOf, SPAN } from "./schema.ts";
import { settleMention, tellUnread } from "./unread.ts";

export interface NewMessage {
  /** The message's name, unique among all messages. */
  ref: string;
  sender: { id: string; type: MessageRow["sender_type"]; name: string };
  type: number;
  content: string;
  metadata?: Partial<MessageMetadata>;
  replyTo?: number | null | undefined;
  /** The people for whom the message is no news. */
  knownTo?: readonly string[];
}

type Writer = Pick<Backend, "db" | "events" | "now">;

/**
 * The one way for a message into a conversation: it gets the next number, and all windows that show the conversation
 * hear of it in this order. Runs in its caller's transaction.
 */
export function addMessage(backend: Writer, no: number, message: NewMessage): MessageRow {
  const { db } = backend;
  const { sender, type, replyTo = null } = message;
  const isNews = type !== MESSAGE_TYPE.SYSTEM;
  const time = isoTime(backend.now());
  const conversation = db.get<ConversationRow>`UPDATE conversations SET
      last_seq = last_seq + 1, revision = revision + 1, counted = counted + ${Number(isNews)},
      shown_seq = iif(${Number(isNews)}, last_seq + 1, shown_seq),
      last_message_at = iif(${Number(isNews)}, ${time}, last_message_at)
    WHERE no = ${no} RETURNING *`!;
  // the next number is another conversation's
  if (conversation.last_seq >= SPAN) throw new Error(`The conversation ${conversation.id} is full.`);
  const answered = replyTo === null ? undefined : findMessage(db, no, replyTo);
  const root = answered ? (answered.root ?? replyTo) : null;
  const key = keyOf(no, conversation.last_seq);
  const row = db.get<MessageRow>`INSERT INTO im_messages (key, revision, counted, ref, sender_id, sender_type,
      sender_name, type, content, metadata, reply_to, root, created_at)
    VALUES (${key}, ${conversation.revision}, ${conversation.counted}, ${message.ref}, ${sender.id}, ${sender.type},
      ${sender.name}, ${type}, ${message.content}, ${JSON.stringify(message.metadata ?? {})},
      ${answered ? replyTo : null}, ${root}, ${time})
    RETURNING *`!;
  tell(backend, conversation, row, "im.message");
  if (isNews) {
    db.run`INSERT INTO im_changes (key) VALUES (${key})`;
    const author = db.get<MemberRow>`SELECT * FROM conversation_members
      WHERE no = ${no} AND member_id = ${sender.id} AND is_agent = 0`;
    countAsRead(db, conversation, sender.id, message.knownTo);
    if (author) {
      settleMention(backend, conversation, author, conversation.last_seq);
      const read = [sender.id, author.read_seq, conversation.last_seq] as const;
      db.afterCommit(() => noteReceipt(backend, conversation, [...read]));
    }
    const mentioned = noteMentions(db, conversation, row);
    db.afterCommit(() => tellUnread(backend, conversation.id, row, mentioned));
  }
  if (root !== null)
    changeMessage(
      backend,
      no,
      root,
      (rootKey) => {
        db.run`UPDATE im_messages SET replies = replies + 1, last_reply_at = ${time} WHERE key = ${rootKey}`;
      },
      "im.message.answered",
    );
  return row;
}

/** What the system notes in the conversation itself. */
export function addNote(backend: Writer, no: number, system: SystemNote): MessageRow {
  return addMessage(backend, no, {
    ref: newId(backend.now()),
    sender: { id: "", type: "system", name: "" },
    type: MESSAGE_TYPE.SYSTEM,
    content: "",
    metadata: { system },
  });
}

type Change =
  | "im.message.edited"
  | "im.message.pinned"
  | "im.message.unpinned"
  | "im.message.deleted"
  | "im.message.answered"
  | { reaction: "im.reaction.added" | "im.reaction.removed"; emoji: string; userId: string };

/** Changes a message, and tells all windows that show the conversation. Runs in its caller's transaction. */
export function changeMessage(
  backend: Writer,
  no: number,
  seq: number,
  work: (key: number) => void,
  change: Change = "im.message.edited",
): MessageRow {
  const { db } = backend;
  const key = keyOf(no, seq);
  work(key);
  const conversation = db.get<ConversationRow>`UPDATE conversations SET revision = revision + 1
    WHERE no = ${no} RETURNING *`!;
  const row = db.get<MessageRow>`UPDATE im_messages SET revision = ${conversation.revision}
    WHERE key = ${key} RETURNING *`;
  if (!row) throw failure("NOT_FOUND");
  tell(backend, conversation, row, change);
  return row;
}

export const findMessage = (db: Backend["db"], no: number, seq: number) =>
  db.get<MessageRow>`SELECT * FROM im_messages WHERE key = ${keyOf(no, seq)}`;

function tell(
  backend: Writer,
  conversation: ConversationRow,
  row: MessageRow,
  change: Change | "im.message",
) {
  const [type, payload] = eventOf(backend, conversation, row, change);
  const audience = { topic: IM_CHANNEL.chat(conversation.id) };
  backend.db.afterCommit(() => backend.events.publish({ type, payload, audience }));
}

/** The event of a message, for its people: nobody hears words from before their time. */
function eventOf(
  backend: Writer,
  conversation: ConversationRow,
  row: MessageRow,
  change: Change | "im.message",
): [type: keyof ConversationEvents, payload: Record<string, unknown>] {
  const { revision } = row;
  const about: MessageChange = {
    conversation_id: conversation.id,
    message_id: seqOf(row.key),
    message_ref: row.ref,
    revision,
  };
  if (typeof change === "object") {
    const { reaction, emoji, userId } = change;
    const { count } = backend.db.get<{ count: number }>`SELECT count(*) AS count FROM im_reactions
      WHERE key = ${row.key} AND emoji = ${emoji}`!;
    return [reaction, { ...about, emoji, user_id: userId, count }];
  }
  if (change === "im.message.unpinned") return [change, { ...about }];
  if (change === "im.message.deleted") {
    const { recalled_by } = JSON.parse(row.metadata) as Partial<MessageMetadata>;
    return [change, { ...about, ...(recalled_by && { recalled_by }) }];
  }
  if (change === "im.message.answered")
    return [change, { ...about, reply_count: row.replies, last_reply_at: row.last_reply_at }];
  if (seqOf(row.key) <= conversation.joined_seq)
    return ["im.message.changed", { conversation_id: conversation.id, revision }];
  return [change, { ...messageRecords(backend, conversation, [row])[0]! }];
}

/** Whoever writes has read what stands above; whoever knows of it by another way may still have unread ones there. */
function countAsRead(
  db: Backend["db"],
  { no, last_seq, counted }: ConversationRow,
  authorId: string,
  knownTo: readonly string[] = [],
) {
  db.run`UPDATE conversation_members SET read_seq = ${last_seq}, read_counted = ${counted}
    WHERE no = ${no} AND (member_id = ${authorId} OR (read_counted = ${counted - 1}
      AND member_id IN (SELECT value FROM json_each(${JSON.stringify(knownTo)}))))`;
}

/** Notes whom a message calls, and answers them. */
function noteMentions(
  db: Backend["db"],
  { no, last_seq }: ConversationRow,
  { metadata, sender_id }: MessageRow,
): string[] {
  const { mentioned_user_ids: people = [], mention_all: isForAll = false } = JSON.parse(
    metadata,
  ) as MessageMentions;
  if (people.length === 0 && !isForAll) return [];
  return db.all<{ member_id: string }>`UPDATE conversation_members SET mention_seq = ${last_seq}
    WHERE no = ${no} AND is_agent = 0 AND member_id <> ${sender_id}
      AND (${Number(isForAll)} OR member_id IN (SELECT value FROM json_each(${JSON.stringify(people)})))
    RETURNING member_id`.map(({ member_id }) => member_id);
}

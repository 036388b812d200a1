import {
  CODEX_SESSION,
  type EditMessageRequest,
  IM_LIMITS,
  MEMBER_ROLE,
  MESSAGE_TYPE,
  type MessageCard,
  type MessageMentions,
  type MessageMetadata,
  SENT_CARDS,
  type SendMessageRequest,
  type SentMetadata,
} from "#protocol/api/im.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { HOUR, isoTime } from "../core/time.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { takeCardBack } from "./cardAccess.ts";
import { tellUpdate } from "./changes.ts";
import { conversationFailure } from "./failures.ts";
import { shownFacts } from "./conversationRecords.ts";
import { addMessage, changeMessage, findMessage } from "./messageLog.ts";
import { type ConversationRow, keyOf, type MemberRow, type MessageRow, seqOf, SPAN } from "./schema.ts";
import { requireMayWrite, requireOpen, requireSeat, type Seat } from "./seats.ts";
import { reviseUnread } from "./unread.ts";

/** What the storage calls the owner of a message's file: each has its own, by its `ref`. */
export const FILE_CONTEXT = "im";

const RECALL_TIME = IM_LIMITS.recallHours * HOUR;
const CARD_LETTERS = 16_000;

/**
 * Sends a message; the same request again answers the same one. Nothing that a page says of a file, card or person is
 * believed.
 */
export async function sendMessage(
  backend: Backend,
  seat: Seat,
  request: SendMessageRequest,
  /** Called in the transaction that makes the message. */
  onSent: (message: MessageRow) => void,
): Promise<MessageRow> {
  const { db } = backend;
  const { conversation, userId } = seat;
  const ref = request.client_request_id;
  const sent = findSent(backend, seat, ref);
  if (sent) return sent;
  requireMayWrite(backend, seat);

  const { forwarded_from: source } = request.metadata ?? {};
  const content = source
    ? await forwarded(backend, seat, ref, source)
    : { ...request, ...written(backend, seat, request) };
  if (content.content.length > IM_LIMITS.content) throw conversationFailure("MESSAGE_TOO_LONG");

  return db.transaction(() => {
    // it may have come by another way while a file was copied
    const known = findSent(backend, seat, ref);
    if (known) return known;
    const now = requireSeat(backend, userId, conversation.id);
    const replyTo = request.reply_to_id ?? null;
    if (replyTo !== null) requireReadable(backend, now, replyTo);
    const fileId = request.metadata?.file_id;
    const file = fileId && !source ? backend.storage.claim(fileId, userId, FILE_CONTEXT, ref) : undefined;
    const metadata = file ? { ...content.metadata, ...fileFacts(file) } : content.metadata;
    const message = addMessage(backend, conversation.no, {
      ref,
      sender: { id: userId, type: "user", name: nameOf(backend, now) },
      type: content.type,
      content: content.content,
      metadata,
      replyTo,
    });
    onSent(message);
    return message;
  });
}

/** Edits a message: people can change their own texts, for a while. */
export function editMessage(
  backend: Backend,
  seat: Seat,
  seq: number,
  request: EditMessageRequest,
): MessageRow {
  const { db } = backend;
  const row = requireReadable(backend, seat, seq);
  if (row.recalled_at) throw failure("NOT_FOUND");
  if (row.sender_id !== seat.userId || row.type === MESSAGE_TYPE.SYSTEM) throw failure("PERMISSION_DENIED");
  requireInTime(backend, row);
  requireMayWrite(backend, seat);
  const content = request.content.trim();
  if (!content && row.type === MESSAGE_TYPE.TEXT) throw failure("VALIDATION_ERROR");
  if (content.length > IM_LIMITS.content) throw conversationFailure("MESSAGE_TOO_LONG");
  const called = mentionsOf(backend, seat, request);
  const nobody = { mentioned_user_ids: undefined, mentioned_agent_ids: undefined, mention_all: undefined };
  const metadata = JSON.stringify({ ...metadataOf(row), ...nobody, ...called });
  return db.transaction(() => {
    const changed = changeMessage(backend, seat.conversation.no, seq, (key) => {
      db.run`UPDATE im_messages SET content = ${content}, metadata = ${metadata},
        edited_at = ${isoTime(backend.now())} WHERE key = ${key}`;
      db.run`INSERT INTO im_changes (key) VALUES (${key})`;
    });
    if (seat.conversation.shown_seq === seq) tellShown(backend, seat.conversation.no);
    reviseUnread(backend, seat.conversation, changed);
    return changed;
  });
}

/**
 * Recalls a message with its file: people can take back their own words and those of their agents, for a while;
 * managers those of all others at any time.
 */
export function recallMessage(
  backend: Backend,
  seat: Seat,
  seq: number,
): { row: MessageRow; recalled: string | null } {
  const { db, storage } = backend;
  const { no } = seat.conversation;
  const row = requireReadable(backend, seat, seq);
  const isOwn = row.sender_id === seat.userId || isBroughtBy(db, no, row.sender_id, seat.userId);
  if (row.type === MESSAGE_TYPE.SYSTEM) throw failure("PERMISSION_DENIED");
  if (row.recalled_at) return { row, recalled: null };
  if (seat.role < MEMBER_ROLE.ADMIN) {
    if (!isOwn) throw failure("PERMISSION_DENIED");
    requireInTime(backend, row);
  }
  const isAuthor = row.sender_id === seat.userId;
  const metadata: Partial<MessageMetadata> = isAuthor
    ? {}
    : { recalled_by: { id: seat.userId, name: nameOf(backend, seat) } };
  const recalled = db.transaction(() => {
    storage.drop(FILE_CONTEXT, row.ref);
    const changed = changeMessage(
      backend,
      no,
      seq,
      (key) => {
        db.run`UPDATE im_messages SET content = '', metadata = ${JSON.stringify(metadata)}, pinned_at = NULL,
          recalled_at = ${isoTime(backend.now())} WHERE key = ${key}`;
        db.run`DELETE FROM im_reactions WHERE key = ${key}`;
        db.run`INSERT INTO im_changes (key) VALUES (${key})`;
      },
      "im.message.deleted",
    );
    if (seat.conversation.shown_seq === seq) showLastOf(backend, no, seq);
    reviseUnread(backend, seat.conversation, changed);
    takeCardBack(backend, no, row);
    backend.hooks.run("messageRecalled", { conversationId: seat.conversation.id, messageId: seq });
    return changed;
  });
  return { row: recalled, recalled: isAuthor ? row.content : null };
}

export function pinMessage(backend: Backend, seat: Seat, seq: number, isPinned: boolean): MessageRow {
  const { db } = backend;
  const { no } = seat.conversation;
  const row = requireReadable(backend, seat, seq);
  requireMayWrite(backend, seat);
  if (Boolean(row.pinned_at) === isPinned) return row;
  if (row.recalled_at || row.type === MESSAGE_TYPE.SYSTEM) throw failure("NOT_FOUND");
  if (isPinned) {
    const { count } = db.get<{ count: number }>`SELECT count(*) AS count FROM im_messages
      WHERE key BETWEEN ${keyOf(no, 0)} AND ${keyOf(no, SPAN - 1)} AND pinned_at IS NOT NULL`!;
    if (count >= IM_LIMITS.pins) throw conversationFailure("PIN_LIMIT");
  }
  const time = isPinned ? isoTime(backend.now()) : null;
  return db.transaction(() =>
    changeMessage(
      backend,
      no,
      seq,
      (key) => void db.run`UPDATE im_messages SET pinned_at = ${time} WHERE key = ${key}`,
      isPinned ? "im.message.pinned" : "im.message.unpinned",
    ),
  );
}

export function react(
  backend: Backend,
  seat: Seat,
  seq: number,
  emoji: string,
  isAdded: boolean,
): MessageRow {
  const { db } = backend;
  const { userId } = seat;
  const row = requireReadable(backend, seat, seq);
  requireOpen(seat);
  if (isAdded) {
    requireMayWrite(backend, seat);
    if (!/^\p{RGI_Emoji}$/v.test(emoji)) throw failure("VALIDATION_ERROR");
    if (row.recalled_at || row.type === MESSAGE_TYPE.SYSTEM) throw failure("NOT_FOUND");
    const { kinds } = db.get<{ kinds: number }>`SELECT count(DISTINCT emoji) AS kinds FROM im_reactions
      WHERE key = ${row.key} AND emoji <> ${emoji}`!;
    if (kinds >= IM_LIMITS.reactions) throw conversationFailure("REACTION_LIMIT");
  }
  return db.transaction(() => {
    const isChange = isAdded
      ? db.run`INSERT OR IGNORE INTO im_reactions (key, emoji, user_id) VALUES (${row.key}, ${emoji}, ${userId})`
      : db.run`DELETE FROM im_reactions WHERE key = ${row.key} AND emoji = ${emoji} AND user_id = ${userId}`;
    // pressed twice, or in two windows
    if (!isChange) return row;
    const reaction = isAdded ? "im.reaction.added" : "im.reaction.removed";
    return changeMessage(backend, seat.conversation.no, seq, () => undefined, { reaction, emoji, userId });
  });
}

/** Refuses to show what came before somebody, or what they cleared away. */
export function requireReadable({ db }: Pick<Backend, "db">, seat: Seat, seq: number): MessageRow {
  const row = seq > seat.floor && seq < SPAN ? findMessage(db, seat.conversation.no, seq) : undefined;
  if (!row) throw failure("NOT_FOUND");
  return row;
}

const metadataOf = (row: MessageRow) => JSON.parse(row.metadata) as Partial<MessageMetadata>;

/** An id that another message has is no second try. */
function findSent({ db }: Backend, { conversation, userId }: Seat, ref: string): MessageRow | undefined {
  const row = db.get<MessageRow>`SELECT * FROM im_messages WHERE ref = ${ref}`;
  if (row && (row.sender_id !== userId || Math.floor(row.key / SPAN) !== conversation.no))
    throw failure("VALIDATION_ERROR");
  return row;
}

interface Content {
  type: number;
  content: string;
  metadata: Partial<MessageMetadata>;
}

function written(backend: Backend, seat: Seat, request: SendMessageRequest): Content {
  const { content = "", message_type: type = MESSAGE_TYPE.TEXT, metadata = {} } = request;
  const isFile = type === MESSAGE_TYPE.IMAGE || type === MESSAGE_TYPE.FILE;
  const card =
    type === MESSAGE_TYPE.CARD || (type === MESSAGE_TYPE.FILE && metadata.card)
      ? cardOf(metadata.card)
      : undefined;
  if (card && type !== (card.type === CODEX_SESSION ? MESSAGE_TYPE.FILE : MESSAGE_TYPE.CARD))
    throw failure("VALIDATION_ERROR");
  if (isFile !== Boolean(metadata.file_id)) throw failure("VALIDATION_ERROR");
  if (type === MESSAGE_TYPE.TEXT && !content.trim()) throw failure("VALIDATION_ERROR");
  return {
    type,
    content: content.trim(),
    metadata: { ...mentionsOf(backend, seat, metadata), ...sizeOf(metadata), ...(card && { card }) },
  };
}

function cardOf(card: MessageCard | undefined): MessageCard {
  const isKnown = SENT_CARDS.some((type) => type === card?.type);
  if (!card || !isKnown || JSON.stringify(card).length > CARD_LETTERS) throw failure("VALIDATION_ERROR");
  return card;
}

const sizeOf = ({ image_width, image_height }: SentMetadata) =>
  image_width && image_height ? { image_width, image_height } : {};

/** The people whom a message calls, as far as they are there. In large groups managers alone call all. */
function mentionsOf(
  { db }: Backend,
  { conversation, role }: Seat,
  mentions: MessageMentions,
): MessageMentions {
  const { mentioned_user_ids: people = [], mentioned_agent_ids: agents = [], mention_all } = mentions;
  const isForAll = mention_all && (conversation.people <= IM_LIMITS.quietGroup || role >= MEMBER_ROLE.ADMIN);
  const there =
    people.length + agents.length > 0
      ? db.all<{ member_id: string; is_agent: number }>`SELECT member_id, is_agent FROM conversation_members
          WHERE no = ${conversation.no}
            AND member_id IN (SELECT value FROM json_each(${JSON.stringify([...people, ...agents])}))`
      : [];
  const [calledPeople, calledAgents] = [0, 1].map((isAgent) =>
    there.filter(({ is_agent }) => is_agent === isAgent).map(({ member_id }) => member_id),
  ) as [string[], string[]];
  return {
    ...(calledPeople.length > 0 && { mentioned_user_ids: calledPeople }),
    ...(calledAgents.length > 0 && { mentioned_agent_ids: calledAgents }),
    ...(isForAll && { mention_all: true }),
  };
}

/** A forwarded message: it says what the first one said, and brings a file of its own. */
async function forwarded(
  backend: Backend,
  seat: Seat,
  ref: string,
  source: NonNullable<SentMetadata["forwarded_from"]>,
): Promise<Content> {
  const from = requireSeat(backend, seat.userId, source.original_conversation_id);
  const row = requireReadable(backend, from, source.original_message_id);
  const { card, file_id: fileId, image_width, image_height, forwarded_from } = metadataOf(row);
  const isShare = card && !SENT_CARDS.some((type) => type === card.type);
  if (row.recalled_at || row.type === MESSAGE_TYPE.SYSTEM || isShare) throw failure("PERMISSION_DENIED");
  const file = fileId
    ? await backend.storage.copy(fileId, seat.userId, FILE_CONTEXT, ref, seat.member.organization_id)
    : undefined;
  return {
    type: row.type,
    content: row.content,
    metadata: {
      ...(card && { card }),
      ...(file && fileFacts(file)),
      ...(image_width && image_height && { image_width, image_height }),
      // whoever said it first, also when it has gone through several hands
      forwarded_from: forwarded_from ?? {
        original_message_id: seqOf(row.key),
        original_conversation_id: from.conversation.id,
        original_conversation_name: from.conversation.name,
        original_sender_id: row.sender_id,
        original_sender_name: row.sender_name,
      },
    },
  };
}

interface StoredFile {
  file_id: string;
  file_name: string;
  content_type: string;
  file_size: number;
}

const fileFacts = ({ file_id, file_name, content_type, file_size }: StoredFile) => ({
  file_id,
  file_name,
  file_type: content_type,
  file_size,
});

const nameOf = ({ db }: Backend, { member, userId }: Seat) =>
  profilesIn(db, member.organization_id, [userId])[0]?.nickname ?? "";

function requireInTime({ now }: Backend, { created_at }: MessageRow) {
  if (Date.parse(created_at) < now() - RECALL_TIME) throw conversationFailure("RECALL_TIMEOUT");
}

const isBroughtBy = (db: Backend["db"], no: number, agentId: string, userId: string) =>
  db.get`SELECT 1 FROM conversation_members WHERE no = ${no} AND member_id = ${agentId}
    AND brought_by = ${userId}` !== undefined;

/** Has lists show the newest words that are left. */
function showLastOf(backend: Backend, no: number, before: number) {
  const { db } = backend;
  const last = db.get<{ key: number }>`SELECT key FROM im_messages
    WHERE key > ${keyOf(no, 0)} AND key < ${keyOf(no, before)} AND recalled_at IS NULL
      AND type <> ${MESSAGE_TYPE.SYSTEM}
    ORDER BY key DESC LIMIT 1`;
  db.run`UPDATE conversations SET shown_seq = ${last ? seqOf(last.key) : 0} WHERE no = ${no}`;
  tellShown(backend, no);
}

/**
 * Windows that don't show the conversation still have its last words in their list; not those of people who came later,
 * or have cleared them away.
 */
function tellShown(backend: Backend, no: number) {
  const { id, shown_seq } = backend.db.get<ConversationRow>`SELECT * FROM conversations WHERE no = ${no}`!;
  const row = shown_seq > 0 ? findMessage(backend.db, no, shown_seq) : undefined;
  const isReader = ({ from_seq, cleared_seq }: MemberRow) => shown_seq > Math.max(from_seq, cleared_seq);
  tellUpdate(backend, no, { conversation_id: id, ...shownFacts(row) }, isReader);
  tellUpdate(backend, no, { conversation_id: id, ...shownFacts(undefined) }, (member) => !isReader(member));
}

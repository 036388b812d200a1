import {
  type ConversationPage,
  MESSAGE_TYPE,
  type MessagePage,
  type MessageReceipts,
  type MessageThread,
  type ReadAnswer,
} from "#protocol/api/im.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { conversationRecords, seenBy } from "./conversationRecords.ts";
import { findConversation } from "./people.ts";
import { messageRecords } from "./messageRecords.ts";
import { keyOf, type MemberRow, type MessageRow, seqOf, SPAN, STATE } from "./schema.ts";
import { noteReceipt } from "./receipts.ts";
import type { Seat } from "./seats.ts";
import { requireReadable } from "./sending.ts";
import { settleMention, tellOwnReading } from "./unread.ts";

const PAGE = 50;
/** Most changes that are told one by one: whoever has missed more begins with the newest page. */
const MOST_CHANGES = 200;

interface ListRequest {
  organization_id: string;
  before?: string | undefined;
  limit: number;
}

/** The conversations of a person: pinned ones first, then by their last message. */
export function listConversations(
  backend: Backend,
  userId: string,
  { organization_id: organizationId, before, limit }: ListRequest,
): ConversationPage {
  const { db } = backend;
  const { total } = db.get<{ total: number }>`SELECT coalesce(sum(max(0, counted - read_counted)), 0) AS total
    FROM conversation_members AS mine JOIN conversations USING (no)
    WHERE mine.organization_id = ${organizationId} AND member_id = ${userId} AND is_muted = 0
      AND state <> ${STATE.AWAY}`!;
  const pinned = before || limit === 0 ? [] : find({ isPinned: 1, most: -1 });
  let others = limit === 0 ? [] : find({ isPinned: 0, most: limit + 1 });
  // the next page begins below a time, so those of one moment stay together
  const isCut = others[limit]?.last_message_at === others[limit - 1]?.last_message_at;
  if (others.length > limit && isCut) others = find({ isPinned: 0, most: -1 });
  const end = others[limit - 1]?.last_message_at ?? "";
  const page = others.filter(({ last_message_at }) => last_message_at >= end);
  const numbers = [...pinned, ...page].map(({ no }) => no);
  return {
    conversations: conversationRecords(backend, userId, seenBy(db, userId, numbers)),
    has_more: page.length < others.length,
    total_unread: total,
  };

  /** A direct one that nobody has written in is only there for whoever opened it. */
  function find({ isPinned, most }: { isPinned: number; most: number }) {
    return db.all<{ no: number; last_message_at: string }>`SELECT no, last_message_at
      FROM conversation_members AS mine JOIN conversations USING (no)
      WHERE mine.organization_id = ${organizationId} AND member_id = ${userId} AND is_pinned = ${isPinned}
        AND state <> ${STATE.AWAY}
        AND (type = 2 OR last_seq > 0 OR created_by = ${userId})
        AND (${before ?? null} IS NULL OR last_message_at < ${before ?? null})
      ORDER BY last_message_at DESC, no DESC LIMIT ${most}`;
  }
}

interface PageRequest {
  before?: number | undefined;
  around?: number | undefined;
  since?: number | undefined;
  filter?: "files" | "documents" | undefined;
}

export function readMessages(backend: Backend, seat: Seat, request: PageRequest): MessagePage {
  const { db } = backend;
  const { revision, no } = seat.conversation;
  const { before, around, since, filter } = request;
  if (since !== undefined) return readChanges(backend, seat, since);
  const [start, end] = [keyOf(no, seat.floor), keyOf(no, Math.min(before ?? SPAN - 1, SPAN - 1))];
  const answer = (rows: MessageRow[], more: { has_more: boolean; has_newer?: boolean }) => ({
    messages: messageRecords(backend, seat.conversation, rows, seat),
    revision,
    is_complete: true,
    ...more,
  });

  if (around !== undefined) {
    const middle = keyOf(no, Math.min(around, SPAN - 1));
    const older = db.all<MessageRow>`SELECT * FROM im_messages WHERE key > ${start} AND key <= ${middle}
      ORDER BY key DESC LIMIT ${PAGE / 2 + 2}`;
    const newer = db.all<MessageRow>`SELECT * FROM im_messages WHERE key > ${middle} AND key < ${end}
      ORDER BY key LIMIT ${PAGE / 2}`;
    const [shown, hasMore] = [older.slice(0, PAGE / 2 + 1), older.length > PAGE / 2 + 1];
    return answer([...shown.toReversed(), ...newer.slice(0, PAGE / 2 - 1)], {
      has_more: hasMore,
      has_newer: newer.length === PAGE / 2,
    });
  }

  const rows =
    filter === "files"
      ? db.all<MessageRow>`SELECT * FROM im_messages WHERE key > ${start} AND key < ${end} AND type IN (2, 3)
          AND recalled_at IS NULL ORDER BY key DESC LIMIT ${PAGE + 1}`
      : filter === "documents"
        ? db.all<MessageRow>`SELECT * FROM im_messages WHERE key > ${start} AND key < ${end} AND type = 4
            AND metadata ->> '$.card.type' IN ('document', 'table') ORDER BY key DESC LIMIT ${PAGE + 1}`
        : db.all<MessageRow>`SELECT * FROM im_messages WHERE key > ${start} AND key < ${end}
            ORDER BY key DESC LIMIT ${PAGE + 1}`;
  return answer(rows.slice(0, PAGE).toReversed(), { has_more: rows.length > PAGE });
}

function readChanges(backend: Backend, seat: Seat, since: number): MessagePage {
  const { conversation, floor } = seat;
  const { no, revision } = conversation;
  const rows = backend.db.all<MessageRow>`SELECT * FROM im_messages
    WHERE key / 16777216 = ${no} AND revision > ${since} ORDER BY revision LIMIT ${MOST_CHANGES + 1}`;
  const isComplete = rows.length <= MOST_CHANGES && since <= revision;
  const readable = rows.slice(0, MOST_CHANGES).filter(({ key }) => seqOf(key) > floor);
  return {
    messages: isComplete ? messageRecords(backend, conversation, readable, seat) : [],
    revision,
    has_more: false,
    is_complete: isComplete,
  };
}

export function readThread(backend: Backend, seat: Seat, seq: number): MessageThread {
  const { conversation, floor } = seat;
  const { no } = conversation;
  const row = requireReadable(backend, seat, seq);
  // who came later sees the thread from there on
  const root = row.root !== null && row.root > floor ? requireReadable(backend, seat, row.root) : row;
  const replies = backend.db.all<MessageRow>`SELECT * FROM im_messages
    WHERE key / 16777216 = ${no} AND root = ${row.root ?? seq} AND key > ${Math.max(root.key, keyOf(no, floor))}
    ORDER BY key LIMIT 1000`;
  const [first, ...rest] = messageRecords(backend, conversation, [root, ...replies], seat);
  return { root: first!, replies: rest };
}

export function readPins(backend: Backend, seat: Seat) {
  const { conversation, floor } = seat;
  const rows = backend.db.all<MessageRow>`SELECT * FROM im_messages
    WHERE key > ${keyOf(conversation.no, floor)} AND key < ${keyOf(conversation.no, SPAN - 1)}
      AND pinned_at IS NOT NULL ORDER BY pinned_at DESC, key DESC`;
  return messageRecords(backend, conversation, rows, seat);
}

/** What an agent may know of its group: the last words of people and agents since it came, the oldest first. */
export function lastMessagesFor(
  backend: Backend,
  { no, from_seq }: Pick<MemberRow, "no" | "from_seq">,
  most: number,
) {
  const { db } = backend;
  const rows = db.all<MessageRow>`SELECT * FROM im_messages
    WHERE key > ${keyOf(no, from_seq)} AND key < ${keyOf(no, SPAN - 1)} AND recalled_at IS NULL
      AND type <> ${MESSAGE_TYPE.SYSTEM}
    ORDER BY key DESC LIMIT ${most}`;
  return messageRecords(backend, findConversation(db, no)!, rows.toReversed());
}

/** Who has read one's own message. */
export function readReceipts({ db }: Backend, seat: Seat, seq: number): MessageReceipts {
  const row = requireReadable({ db }, seat, seq);
  if (row.sender_id !== seat.userId) throw failure("PERMISSION_DENIED");
  const others = db.all<MemberRow>`SELECT * FROM conversation_members
    WHERE no = ${seat.conversation.no} AND is_agent = 0 AND member_id <> ${seat.userId} AND from_seq < ${seq}`;
  const people = [...Map.groupBy(others, ({ organization_id }) => organization_id)].flatMap(
    ([organizationId, members]) =>
      profilesIn(
        db,
        organizationId,
        members.map(({ member_id }) => member_id),
      ),
  );
  const profiles = new Map(people.map((profile) => [profile.id, profile]));
  const personOf = ({ member_id }: MemberRow) => {
    const { nickname = "", avatar = "" } = profiles.get(member_id) ?? {};
    return { user_id: member_id, nickname, avatar };
  };
  const { true: readers = [], false: unreaders = [] } = Object.groupBy(others, ({ read_seq }) =>
    read_seq >= seq ? "true" : "false",
  );
  return { readers: readers.map(personOf), unreaders: unreaders.map(personOf) };
}

/** Notes up to where somebody has read. Positions only grow. */
export function markRead(backend: Backend, seat: Seat, upTo: number): ReadAnswer {
  const { db } = backend;
  const { conversation, member, userId } = seat;
  const { no, last_seq: last, counted } = conversation;
  const seq = Math.min(upTo, last);
  if (seq <= member.read_seq && member.read_counted >= counted)
    return { read_seq: member.read_seq, unread_count: 0 };
  const { read } = db.get<{ read: number }>`SELECT max(counted) AS read FROM (SELECT counted FROM im_messages
    WHERE key > ${keyOf(no, 0)} AND key <= ${keyOf(no, seq)} ORDER BY key DESC LIMIT 1)`!;
  const readSeq = Math.max(seq, member.read_seq);
  // of the messages that they haven't read yet, recalled ones no longer wait for them
  const { recalled } = db.get<{ recalled: number }>`SELECT count(*) AS recalled FROM im_messages
    WHERE key > ${keyOf(no, seq)} AND key <= ${keyOf(no, last)} AND recalled_at IS NOT NULL`!;
  const readCounted = Math.max((read ?? 0) + recalled, member.read_counted);
  if (readSeq > member.read_seq || readCounted > member.read_counted) {
    db.run`UPDATE conversation_members SET read_seq = ${readSeq}, read_counted = ${readCounted}
      WHERE no = ${no} AND member_id = ${userId}`;
    tellOwnReading(backend, userId, member.organization_id, conversation, readCounted);
    noteReceipt(backend, conversation, [userId, member.read_seq, readSeq]);
    settleMention(backend, conversation, member, readSeq);
  }
  return { read_seq: readSeq, unread_count: Math.max(0, counted - readCounted) };
}

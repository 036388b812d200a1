import {
  CONVERSATION_TYPE,
  IM_LIMITS,
  type MentionNote,
  type MessageMetadata,
  type UnreadUpdate,
} from "#protocol/api/im.ts";
import type { Backend } from "../core/backend.ts";
import { inSlices } from "../core/slices.ts";
import { notify, reword, withdraw } from "../notifications/notify.ts";
import { cardTypeOf, previewOf } from "./preview.ts";
import { type ConversationRow, type MemberRow, type MessageRow, seqOf } from "./schema.ts";

type Teller = Pick<Backend, "db" | "events" | "now">;

/** How long people's windows wait at most for the newest state of a lively group, in milliseconds. */
const PAUSE = 500;

interface Waiting {
  /** What is still to be told; nothing when all is. */
  row: MessageRow | undefined;
  mentioned: Set<string>;
}

/** The conversations that have just told something, by backend. */
const pauses = new WeakMap<Teller["events"], Map<string, Waiting>>();

/** Tells all windows of a conversation's people, wherever they are, that there is something new. */
export function tellUnread(
  backend: Teller,
  conversationId: string,
  row: MessageRow,
  mentioned: readonly string[],
) {
  const { events } = backend;
  const waiting = pauses.get(events) ?? new Map<string, Waiting>();
  pauses.set(events, waiting);
  tellMentions(backend, conversationId, row, mentioned);

  const known = waiting.get(conversationId);
  if (known) {
    known.row = row;
    for (const id of mentioned) known.mentioned.add(id);
    return;
  }
  tellNow(backend, conversationId, row, new Set(mentioned));
  waiting.set(conversationId, { row: undefined, mentioned: new Set() });
  rest();

  function rest() {
    setTimeout(() => {
      const next = waiting.get(conversationId);
      if (!next?.row) return void waiting.delete(conversationId);
      waiting.set(conversationId, { row: undefined, mentioned: new Set() });
      tellNow(backend, conversationId, next.row, next.mentioned);
      rest();
    }, PAUSE).unref();
  }
}

/** The backend ends. */
export const forgetUnread = ({ events }: Pick<Teller, "events">) => pauses.get(events)?.clear();

interface Person {
  member_id: string;
  organization_id: string;
  is_muted: number;
}

function tellNow(
  { db, events }: Teller,
  conversationId: string,
  row: MessageRow,
  mentioned: ReadonlySet<string>,
) {
  const conversation = findConversation(db, conversationId);
  if (!conversation) return;
  const { session_id: sessionId, team_space_agent_update: isUpdate } = JSON.parse(
    row.metadata,
  ) as Partial<MessageMetadata>;
  const news = {
    conversation_id: conversationId,
    counted: conversation.counted,
    preview: previewOf(row, IM_LIMITS.preview),
    message_type: row.type,
    message_card: cardTypeOf(row),
    sender_id: row.sender_id,
    sender_name: row.sender_name,
    message_ref: row.ref,
    message_id: seqOf(row.key),
    last_message_at: row.created_at,
    ...(isUpdate && sessionId && { session_id: sessionId }),
  };
  const people = peopleIn(db, conversation.no);
  // those of one organisation hear the same, but for whoever was called or has written
  const kindOf = ({ member_id: id, organization_id: organizationId }: Person) =>
    `${organizationId} ${mentioned.has(id)} ${id === row.sender_id}`;
  for (const alike of Map.groupBy(people, kindOf).values()) {
    const [{ member_id, organization_id }] = alike as [Person];
    const payload: UnreadUpdate = {
      ...news,
      organization_id,
      ...(mentioned.has(member_id) && { mention: true }),
      ...(member_id === row.sender_id && { read_counted: conversation.counted }),
    };
    const userIds = alike.map((person) => person.member_id);
    events.publish({ type: "im.unread.update", payload: { ...payload }, audience: { userIds } });
  }
}

function tellMentions(
  backend: Teller,
  conversationId: string,
  row: MessageRow,
  mentioned: readonly string[],
) {
  const { db, events } = backend;
  const conversation = mentioned.length > 0 ? findConversation(db, conversationId) : undefined;
  if (conversation?.type !== CONVERSATION_TYPE.GROUP) return;
  const called = new Set(mentioned);
  const note = {
    conversation_id: conversationId,
    message_id: seqOf(row.key),
    message_ref: row.ref,
    sender_id: row.sender_id,
    sender_name: row.sender_name,
    content_preview: previewOf(row, IM_LIMITS.preview),
  };
  const people = peopleIn(db, conversation.no).filter(({ member_id }) => called.has(member_id));
  for (const { member_id: userId, organization_id, is_muted } of people) {
    const payload: MentionNote = { ...note, organization_id, is_muted: Boolean(is_muted) };
    events.publish({ type: "im.mention", payload: { ...payload }, audience: { userId } });
  }
  // hundreds may be called at once
  inSlices(putIntoBells(backend, people, note, conversation.name)).catch((error: unknown) =>
    console.error("[backend] people could not be told that they were mentioned:", error),
  );
}

function* putIntoBells(
  backend: Teller,
  people: readonly Person[],
  note: Omit<MentionNote, "organization_id" | "is_muted">,
  name: string,
) {
  const { conversation_id, message_id, sender_name: by_name, content_preview: body } = note;
  for (const { member_id: userId, organization_id: organizationId } of people)
    yield notify(backend, userId, {
      type: "im_mention",
      title: { zh: `${by_name} 在「${name}」中提到了你`, en: `${by_name} mentioned you in “${name}”` },
      body,
      metadata: { conversation_id, message_id, by_name, conversation_name: name },
      organizationId,
      key: mentionKey(conversation_id),
    });
}

const mentionKey = (conversationId: string) => `im-mention:${conversationId}`;

/** Settles the notice that called somebody to a message, once they have read it. */
export function settleMention(
  backend: Teller,
  { id }: Pick<ConversationRow, "id">,
  { member_id, mention_seq, read_seq }: Pick<MemberRow, "member_id" | "mention_seq" | "read_seq">,
  readSeq: number,
) {
  if (mention_seq > read_seq && mention_seq <= readSeq) withdraw(backend, member_id, mentionKey(id));
}

/** Forgets that a message calls somebody: whoever is no longer in a conversation reads nothing of it. */
export const forgetMention = (backend: Teller, { id }: Pick<ConversationRow, "id">, userId: string): void =>
  withdraw(backend, userId, mentionKey(id));

/**
 * Counts and calls of whoever hasn't read a message yet, once it was edited or recalled: what isn't there any more is no
 * news, and their bell says what it says now, or who called them before.
 */
export function reviseUnread(backend: Teller, { no, id, counted }: ConversationRow, row: MessageRow) {
  const { db, events } = backend;
  const seq = seqOf(row.key);
  const isGone = row.recalled_at !== null;
  if (isGone)
    db.run`UPDATE conversation_members SET read_counted = read_counted + 1
      WHERE no = ${no} AND is_agent = 0 AND read_seq < ${seq}`;
  const waiting = db.all<MemberRow>`SELECT * FROM conversation_members
    WHERE no = ${no} AND is_agent = 0 AND read_seq < ${seq}`;
  const called = waiting.filter(({ mention_seq }) => mention_seq === seq);
  const calls =
    called.length > 0 ? callsUpTo(db, row, Math.min(...called.map(({ read_seq }) => read_seq))) : [];
  for (const member of called) {
    const call = calls.find(
      (one) =>
        seqOf(one.key) > member.read_seq && one.sender_id !== member.member_id && isCalled(one, member),
    );
    member.mention_seq = call ? seqOf(call.key) : 0;
    if (call) reword(backend, member.member_id, mentionKey(id), previewOf(call, IM_LIMITS.preview));
    else withdraw(backend, member.member_id, mentionKey(id));
    db.run`UPDATE conversation_members SET mention_seq = ${member.mention_seq}
      WHERE no = ${no} AND member_id = ${member.member_id}`;
  }
  const changed = isGone ? waiting : called.filter(({ mention_seq }) => mention_seq !== seq);
  const kindOf = (member: MemberRow) =>
    `${member.organization_id} ${member.read_counted} ${member.mention_seq}`;
  for (const alike of Map.groupBy(changed, kindOf).values()) {
    const [{ organization_id, read_counted, mention_seq }] = alike as [MemberRow];
    const payload: UnreadUpdate = {
      conversation_id: id,
      organization_id,
      counted,
      read_counted,
      mention_seq,
    };
    const audience = { userIds: alike.map(({ member_id }) => member_id) };
    db.afterCommit(() => events.publish({ type: "im.unread.update", payload: { ...payload }, audience }));
  }
}

/** The messages that call somebody, from this one back to where somebody has read, the latest first. */
const callsUpTo = (db: Teller["db"], { key }: MessageRow, readSeq: number) =>
  db.all<MessageRow>`SELECT * FROM im_messages
    WHERE key > ${key - seqOf(key) + readSeq} AND key <= ${key} AND recalled_at IS NULL
      AND (metadata LIKE '%"mentioned_user_ids"%' OR metadata LIKE '%"mention_all"%')
    ORDER BY key DESC`;

function isCalled({ metadata }: MessageRow, { member_id }: MemberRow): boolean {
  const { mention_all: isForAll, mentioned_user_ids: people = [] } = JSON.parse(
    metadata,
  ) as Partial<MessageMetadata>;
  return isForAll || people.includes(member_id);
}

/** Tells a person's other windows that they have read. */
export function tellOwnReading(
  { events }: Teller,
  userId: string,
  organizationId: string,
  { id, counted }: ConversationRow,
  readCounted: number,
) {
  const payload: UnreadUpdate = {
    conversation_id: id,
    organization_id: organizationId,
    counted,
    read_counted: readCounted,
  };
  events.publish({ type: "im.unread.update", payload: { ...payload }, audience: { userId } });
}

const findConversation = (db: Teller["db"], id: string) =>
  db.get<ConversationRow>`SELECT * FROM conversations WHERE id = ${id}`;

/** The people in a conversation, without those who have left the organisation under which they had it. */
const peopleIn = (db: Teller["db"], no: number) =>
  db.all<Person>`SELECT member_id, organization_id, is_muted FROM conversation_members AS person
    WHERE no = ${no} AND is_agent = 0 AND EXISTS (SELECT 1 FROM members
      WHERE members.organization_id = person.organization_id AND user_id = member_id)`;

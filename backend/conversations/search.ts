import type { MessageSearchPage } from "#protocol/api/im.ts";
import { MOST_COUNTED, type UnifiedSearchResult } from "#protocol/api/search.ts";
import { buildHighlightedSnippet, hasAll, termsOf } from "#protocol/search/terms.ts";
import type { Backend } from "../core/backend.ts";
import { SECOND } from "../core/time.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { conversationRecords, seenBy } from "./conversationRecords.ts";
import { messageRecords } from "./messageRecords.ts";
import { nameOf } from "./preview.ts";
import { type MemberRow, type MessageRow, seqOf, STATE } from "./schema.ts";
import type { Seat } from "./seats.ts";
import type { PlaceHits, Places, Progress, WithinQuery, WordsQuery } from "./words.ts";

const CONVERSATIONS = 8;
const HITS = 3;
/** Of a search within one conversation. */
const PAGE = 20;
/** The index knows only which words a message has, not their order: so many are looked at for each that is shown. */
const PROPOSED = 4;
const DELAY = 2 * SECOND;
const START_DELAY = 10 * SECOND;

interface Who {
  userId: string;
  organizationId: string;
}

/** Finds what people wrote to each other, each in the conversations that they are in. */
export function createMessageSearch(backend: Backend) {
  const { db, reader } = backend;
  const words = reader("messages");
  words.serve(import.meta.resolve("./words.ts"));
  let timer: NodeJS.Timeout | undefined;
  let isClosed = false;
  db.onTrigger("im_words_changed", () => followSoon(DELAY));
  db.query({
    text: `CREATE TEMP TRIGGER im_words_follow AFTER INSERT ON im_changes BEGIN SELECT im_words_changed(); END`,
  });
  if (db.get`SELECT 1 FROM im_changes`) followSoon(START_DELAY);

  return {
    search,
    find,
    close() {
      isClosed = true;
      clearTimeout(timer);
    },
  };

  /** The conversations that were active last come first; within one, its newest messages. */
  async function search(
    who: Who,
    q: string,
    { cursor = "", within }: { cursor?: string | undefined; within?: Seat | undefined },
  ): Promise<MessageSearchPage> {
    const terms = termsOf(q);
    if (terms.length === 0) return { conversations: [], cursor: "" };
    await follow();
    if (within) return searchOne(terms, within, Number(cursor) || undefined);

    const hits = await countHits(who, terms);
    const start = Number(cursor) || 0;
    const page = hits.slice(start, start + CONVERSATIONS);
    const seen = new Map(
      seenBy(
        db,
        who.userId,
        page.map(({ no }) => no),
      ).map((one) => [one.conversation.no, one]),
    );
    const conversations = [];
    for (const { no, count } of page) {
      const one = seen.get(no);
      if (!one) continue;
      const rows = await newest({ terms, no, floor: floorOf(one.member), most: HITS });
      if (rows.length === 0) continue;
      const [conversation] = conversationRecords(backend, who.userId, [one]);
      const messages = messageRecords(backend, one.conversation, rows, seatFor(who.userId, one));
      conversations.push({
        conversation: conversation!,
        messages,
        match_count: Math.max(count, rows.length),
      });
    }
    const next = start + CONVERSATIONS;
    return { conversations, cursor: next < hits.length ? String(next) : "" };
  }

  async function searchOne(terms: string[], seat: Seat, before?: number): Promise<MessageSearchPage> {
    const { conversation, floor, userId } = seat;
    const { no } = conversation;
    const [counted] = await ask<PlaceHits[]>("find", { terms, places: [[no, floor]] } satisfies WordsQuery);
    const rows = await newest({ terms, no, floor, before, most: PAGE });
    if (!counted || rows.length === 0) return { conversations: [], cursor: "" };
    const [record] = conversationRecords(backend, userId, [seat]);
    const messages = messageRecords(backend, conversation, rows, seat);
    return {
      conversations: [{ conversation: record!, messages, match_count: Math.max(counted.count, rows.length) }],
      cursor: rows.length === PAGE ? String(seqOf(rows.at(-1)!.key)) : "",
    };
  }

  /** For the one search of everything. */
  async function find(who: Who, { q, limit, offset }: { q: string; limit: number; offset: number }) {
    const terms = termsOf(q);
    if (terms.length === 0) return { results: [], total: 0 };
    await follow();
    const hits = await countHits(who, terms);
    const results: UnifiedSearchResult[] = [];
    for (const { no } of hits.slice(0, offset + limit)) {
      const [one] = seenBy(db, who.userId, [no]);
      if (!one || results.length >= offset + limit) continue;
      const rows = await newest({ terms, no, floor: floorOf(one.member), most: HITS });
      const [conversation] = conversationRecords(backend, who.userId, [one]);
      const peerId = conversation!.dm_peer_user_id;
      const peer = peerId ? profilesIn(db, conversation!.dm_peer_organization_id!, [peerId])[0] : undefined;
      const title = conversation!.name || (peer?.nickname ?? "");
      for (const row of rows) results.push(resultOf(row, conversation!.id, title, q));
    }
    const total = hits.reduce((sum, { count }) => sum + count, 0);
    return { results: results.slice(offset, offset + limit), total: Math.min(total, MOST_COUNTED) };
  }

  async function countHits({ userId, organizationId }: Who, terms: string[]): Promise<PlaceHits[]> {
    const members = db.all<MemberRow & { last_message_at: string }>`SELECT mine.*, last_message_at
      FROM conversation_members AS mine JOIN conversations USING (no)
      WHERE mine.organization_id = ${organizationId} AND member_id = ${userId} AND state <> ${STATE.AWAY}`;
    const places: Places = members.map((member) => [member.no, floorOf(member)] as const);
    const hits = await ask<PlaceHits[]>("find", { terms, places } satisfies WordsQuery);
    const activity = new Map(members.map(({ no, last_message_at }) => [no, last_message_at]));
    return hits.toSorted((one, other) => (activity.get(other.no)! > activity.get(one.no)! ? 1 : -1));
  }

  /** Read again: the words may have changed, and must stand there as they were typed. */
  async function newest({
    before = Number.MAX_SAFE_INTEGER,
    most,
    ...place
  }: Omit<WithinQuery, "before"> & { before?: number | undefined }): Promise<MessageRow[]> {
    const query = { ...place, before: Math.min(before, 2 ** 24 - 1), most: most * PROPOSED };
    const keys = await ask<number[]>("within", query satisfies WithinQuery);
    const rows = db.all<MessageRow>`SELECT * FROM im_messages
      WHERE key IN (SELECT value FROM json_each(${JSON.stringify(keys)})) AND recalled_at IS NULL
      ORDER BY key DESC`;
    return rows
      .filter(({ content, type, metadata }) => hasAll(`${content} ${nameOf(type, metadata)}`, place.terms))
      .slice(0, most);
  }

  async function ask<Answer>(job: string, input: object): Promise<Answer> {
    return JSON.parse(new TextDecoder().decode(await words.ask(job, input))) as Answer;
  }

  function followSoon(delay: number) {
    if (isClosed || timer) return;
    timer = setTimeout(() => {
      timer = undefined;
      follow().catch((error: unknown) => {
        if (!isClosed) console.error("[backend] the index of messages is behind:", error);
      });
    }, delay);
    timer.unref();
  }

  /** Takes in what was written until now. A new index is made in steps, and found is what it has so far. */
  async function follow(): Promise<void> {
    const { done, isBehind } = await ask<Progress>("follow", {});
    if (isClosed) return;
    db.run`DELETE FROM im_changes WHERE number <= ${done}`;
    if (isBehind) followSoon(0);
  }
}

export type MessageSearch = ReturnType<typeof createMessageSearch>;

const floorOf = ({ from_seq, cleared_seq }: MemberRow) => Math.max(from_seq, cleared_seq);

const seatFor = (userId: string, { conversation, member }: ReturnType<typeof seenBy>[number]): Seat => ({
  userId,
  conversation,
  member,
  role: 1,
  floor: floorOf(member),
});

function resultOf(row: MessageRow, conversationId: string, title: string, q: string): UnifiedSearchResult {
  const text = row.content || nameOf(row.type, row.metadata);
  const marked = buildHighlightedSnippet(text, q);
  return {
    id: `${conversationId}/${seqOf(row.key)}`,
    type: "im",
    title,
    snippet: marked.replaceAll(/<\/?em>/g, ""),
    highlight: { content: [marked] },
    creator_type: row.sender_type === "agent" ? "agent" : "user",
    creator_id: row.sender_id,
    creator_name: row.sender_name,
    creator_avatar: null,
    space_id: null,
    space_name: null,
    session_id: conversationId,
    session_title: title,
    resource_id: null,
    created_at: row.created_at,
    role: null,
    metadata: { message_id: seqOf(row.key) },
  };
}

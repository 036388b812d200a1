import type { MessageSearchPage } from "#protocol/api/im.ts";
import { MOST_COUNTED, type UnifiedSearchResult } from "#protocol/api/search.ts";
import { plainWords } from "#protocol/plainWords.ts";
import { buildHighlightedSnippet, hasAll, termsOf } from "#protocol/search/terms.ts";
import type { Backend } from "../core/backend.ts";
import { SECOND } from "../core/time.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { conversationRecords, seenBy } from "./conversationRecords.ts";
import { messageRecords } from "./messageRecords.ts";
import { nameOf } from "./preview.ts";
import { type MemberRow, type MessageRow, seqOf, SPAN } from "./schema.ts";
import type { Seat } from "./seats.ts";
import type { Progress, WordsAnswer, WordsQuery } from "./words.ts";

const CONVERSATIONS = 8;
const HITS = 3;
/** How many messages a search within one conversation gives at once. */
const PAGE = 20;
/** The index knows only which words a message has, not their order: so many are looked at for each that is shown. */
const PROPOSED = 4;
const DELAY = 2 * SECOND;
const START_DELAY = 10 * SECOND;

type Seen = ReturnType<typeof seenBy>[number];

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

    const start = Number(cursor) || 0;
    const found = await ask("find", {
      ...who,
      terms,
      offset: start,
      most: CONVERSATIONS,
      hits: HITS * PROPOSED,
    });
    const conversations = found.places.flatMap(({ no, count, keys }) => {
      const [one] = seenBy(db, who.userId, [no]);
      const rows = one ? read(keys, terms).slice(0, HITS) : [];
      return one && rows.length > 0 ? [resultIn(who.userId, one, rows, count)] : [];
    });
    const next = start + CONVERSATIONS;
    return { conversations, cursor: next < found.conversations ? String(next) : "" };
  }

  async function searchOne(terms: string[], seat: Seat, before = SPAN - 1): Promise<MessageSearchPage> {
    const { conversation, member, userId } = seat;
    const found = await ask("find", {
      userId,
      organizationId: member.organization_id,
      terms,
      within: { no: conversation.no, before },
      offset: 0,
      most: 1,
      hits: PAGE,
    });
    const [place] = found.places;
    const rows = place ? read(place.keys, terms) : [];
    return {
      conversations: rows.length > 0 ? [resultIn(userId, seat, rows, place!.count)] : [],
      cursor: place && place.count > PAGE ? String(seqOf(place.keys.at(-1)!)) : "",
    };
  }

  function resultIn(userId: string, one: Seen, rows: readonly MessageRow[], count: number) {
    const seat = { ...one, userId, role: 1, floor: floorOf(one.member) };
    return {
      conversation: conversationRecords(backend, userId, [one])[0]!,
      messages: messageRecords(backend, one.conversation, rows, seat),
      match_count: count,
    };
  }

  /** Finds messages for the one search of everything. */
  async function find(who: Who, { q, limit, offset }: { q: string; limit: number; offset: number }) {
    const terms = termsOf(q);
    if (terms.length === 0) return { results: [], total: 0 };
    await follow();
    const most = offset + limit;
    const found = await ask("find", { ...who, terms, offset: 0, most, hits: HITS * PROPOSED });
    const results: UnifiedSearchResult[] = [];
    for (const { no, keys } of found.places) {
      const [one] = results.length < most ? seenBy(db, who.userId, [no]) : [];
      if (!one) continue;
      const rows = read(keys, terms).slice(0, HITS);
      const [conversation] = conversationRecords(backend, who.userId, [one]);
      const peerId = conversation!.dm_peer_user_id;
      const peer = peerId ? profilesIn(db, conversation!.dm_peer_organization_id!, [peerId])[0] : undefined;
      const title = conversation!.name || (peer?.nickname ?? "");
      for (const row of rows) results.push(resultOf(row, conversation!.id, title, q));
    }
    return { results: results.slice(offset, most), total: Math.min(found.messages, MOST_COUNTED) };
  }

  /** Read again: the words may have changed, and must stand there as they were typed. */
  function read(keys: readonly number[], terms: readonly string[]): MessageRow[] {
    return db.all<MessageRow>`SELECT * FROM im_messages
      WHERE key IN (SELECT value FROM json_each(${JSON.stringify(keys)})) AND recalled_at IS NULL
      ORDER BY key DESC`.filter(({ content, type, metadata }) =>
      hasAll(`${content} ${nameOf(type, metadata)}`, terms),
    );
  }

  function ask(job: "find", query: WordsQuery): Promise<WordsAnswer>;
  function ask(job: "follow"): Promise<Progress>;
  async function ask(job: string, query?: WordsQuery): Promise<unknown> {
    return JSON.parse(new TextDecoder().decode(await words.ask(job, query)));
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
    const { done, isBehind } = await ask("follow");
    if (isClosed) return;
    db.run`DELETE FROM im_changes WHERE number <= ${done}`;
    if (isBehind) followSoon(0);
  }
}

const floorOf = ({ from_seq, cleared_seq }: MemberRow) => Math.max(from_seq, cleared_seq);

function resultOf(row: MessageRow, conversationId: string, title: string, q: string): UnifiedSearchResult {
  const name = nameOf(row.type, row.metadata);
  const words = plainWords(row.content) || row.content;
  // the name of a file that came with other words
  const text = words && (!name || hasAll(words, termsOf(q))) ? words : name;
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

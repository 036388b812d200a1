/*
 * Plays a random exchange between a model of the server and two windows, then checks that each
 * window's log ends up matching the server. Conversation numbers every change and pushes it into
 * arrays that it shares with the windows; Page moves events, late answers and pages from there
 * through take and takePage into its log. Whenever these report something missing, the page asks
 * again from the revision it has reached. The shorter tests at the end pin single cases of
 * receipts, clearing and trimming.
 */
import { expect, test } from "vitest";
import type { MessageQuery } from "#protocol/api/im.ts";
import { type Change, clearLog, EMPTY_LOG, type Log, take, takePage, type Taken, trimLog } from "./log.ts";
import type { IMMessage } from "./messages.ts";
import { messageOf } from "./testing.ts";

const PAGE = 5;
/**
 * With more changes than this an answer to `since` counts as incomplete, and Page asks for the
 * newest page instead.
 */
const MOST_CHANGES = 8;

/** What the server keeps of a conversation, and tells each window that hears it. */
class Conversation {
  messages: IMMessage[] = [];
  revision = 0;
  private lastId = 0;
  /**
   * These are the pages' own `events` arrays, so a page must empty its array in place; a new one
   * would hear nothing.
   */
  readonly windows: Change[][] = [];

  write(): Change {
    const id = ++this.lastId;
    return this.tell(id, messageOf(id));
  }
  edit(index: number): Change {
    const held = this.messages[index]!;
    // The text takes the revision before tell raises it: at revision 7 it says "edited 7" and the
    // message gets revision 8.
    return this.tell(held.id, { ...held, content: `edited ${this.revision}` });
  }
  /** An agent's second try takes the message to the end. */
  move(index: number): Change {
    // The old number has to go first, as tell only replaces a message with the same id and would
    // leave both copies standing.
    const [held] = this.messages.splice(index, 1);
    const id = ++this.lastId;
    return this.tell(id, { ...held!, id });
  }
  react(index: number): Change {
    const { id } = this.messages[index]!;
    const change = (held: IMMessage): IMMessage => ({ ...held, reply_count: held.reply_count + 1 });
    const { revision } = this.tell(id, change(this.messages[index]!));
    // tell has just pushed the whole message to each window; that last event gives way to one with
    // a function, under the same revision.
    for (const events of this.windows) events.splice(-1, 1, { revision, messageId: id, message: change });
    return { revision, messageId: id, message: change };
  }

  read({ before = Infinity, around, since }: MessageQuery) {
    const { messages, revision } = this;
    const facts = { revision, has_more: false, has_newer: false, is_complete: true };
    if (since !== undefined) {
      const changed = messages.filter((held) => held.revision > since);
      return { ...facts, messages: changed, is_complete: changed.length <= MOST_CHANGES };
    }
    // The end is exclusive. With ids 1 to 10, `around: 4` finds index 3 and ends at 6, which gives
    // ids 2 to 6 with more on both sides; `before: 8` ends at 7 and gives 3 to 7.
    const end =
      around === undefined
        ? messages.filter(({ id }) => id < before).length
        : Math.min(messages.length, messages.findIndex(({ id }) => id >= around) + 3);
    const start = Math.max(0, end - PAGE);
    const has_newer = around !== undefined && end < messages.length;
    return { ...facts, messages: messages.slice(start, end), has_more: start > 0, has_newer };
  }

  private tell(id: number, changed: IMMessage): Change {
    const whole = { ...changed, revision: ++this.revision };
    this.messages = [...this.messages.filter((held) => held.id !== id), whole].sort((a, b) => a.id - b.id);
    const change = { revision: this.revision, messageId: id, message: whole };
    for (const events of this.windows) events.push(change);
    return change;
  }
}

/** A window: events and answers come late, or never. */
class Page {
  log: Log = EMPTY_LOG;
  readonly events: Change[] = [];
  /** The answers to one's own changes, which their events may overtake. */
  readonly answers: Change[] = [];
  /**
   * One question at a time. Its answer is read when it is asked, so it can be out of date by the
   * time getAnswer takes it.
   */
  private question: { query: MessageQuery; answer: ReturnType<Conversation["read"]> } | undefined;
  private mustAsk = true;

  private readonly server: Conversation;

  constructor(server: Conversation) {
    this.server = server;
    server.windows.push(this.events);
  }

  hear(count: number): void {
    if (this.log.revision !== null || count > 0)
      this.put(take(this.log, this.events.splice(0, Math.max(0, count))));
  }
  ask(query: MessageQuery): void {
    // While a question is open a further one is dropped, and the server isn't read for it.
    this.question ??= { query, answer: this.server.read(query) };
  }
  catchUp(): void {
    const { revision } = this.log;
    this.ask(revision === null ? {} : { since: revision });
  }
  hearAnswer(): void {
    this.put(take(this.log, this.answers.splice(0, 1)));
  }
  getAnswer(): void {
    const { query, answer } = this.question ?? {};
    // Emptied before the answer is taken in, as put may ask at once and `??=` would otherwise keep
    // the old question.
    this.question = undefined;
    if (!query || !answer) return;
    // Reset before put, which may set it again if the page shows that something is still missing.
    this.mustAsk = false;
    if (answer.is_complete) return this.put(takePage(this.log, answer, query));
    this.ask({});
  }
  /** Cuts the connection: what was on its way is lost. The next one leads to a question. */
  cut(): void {
    this.events.length = 0;
    this.question = undefined;
    this.mustAsk = true;
  }
  settle(): void {
    this.hear(Infinity);
    this.getAnswer();
    // Goes on until nothing is missing and no question is open, since an incomplete answer leaves
    // a new question behind. The limit turns an endless exchange into a failure.
    for (let times = 0; this.mustAsk || this.question; times++) {
      if (times > 20) throw new Error("never satisfied");
      this.catchUp();
      this.getAnswer();
    }
  }
  private put({ log, mustAsk }: Taken): void {
    // The log comes first, because catchUp reads its revision to know where to ask from.
    this.log = log;
    this.mustAsk ||= mustAsk;
    if (this.mustAsk) this.catchUp();
  }
}

test.each(Array.from({ length: 40 }, (_, seed) => seed))(
  "whatever is lost or comes late, two windows end with what the server has (%i)",
  (seed) => {
    const random = randomOf(seed);
    const server = new Conversation();
    const pages = [new Page(server), new Page(server)];
    const any = () => Math.floor(random() * server.messages.length);
    for (let step = 0; step < 400; step++) {
      const page = pages[Math.floor(random() * 2)]!;
      const { messages } = page.log;
      // Entries that stand twice are drawn twice as often. A change of one's own reaches the page
      // both as an event and as an answer, in either order.
      const steps = [
        () => server.write(),
        () => server.write(),
        () => server.messages.length > 0 && server.edit(any()),
        () => server.messages.length > 0 && server.react(any()),
        () => server.messages.length > 0 && random() < 0.3 && server.move(any()),
        () => page.hear(1 + Math.floor(random() * 4)),
        () => page.hear(Infinity),
        () => server.messages.length > 0 && page.answers.push(server.edit(any())),
        () => page.hearAnswer(),
        () => random() < 0.2 && (page.log = trimLog(page.log, 3)),
        () => page.getAnswer(),
        () => page.getAnswer(),
        () => messages[0] && page.ask({ before: messages[0].id }),
        () =>
          server.messages.length > 0 && random() < 0.2 && page.ask({ around: server.messages[any()]!.id }),
        () => random() < 0.2 && page.ask({}),
        () => random() < 0.2 && page.cut(),
      ];
      steps[Math.floor(random() * steps.length)]!();
    }
    for (const page of pages) {
      page.settle();
      const { messages, hasMore, hasNewer, revision } = page.log;
      const [first, last] = [messages[0]!.id, messages.at(-1)!.id];
      // A window may begin later than the server's list, but must have no holes. If it holds 3 to
      // 6 of 9 messages, 3 to 6 are expected while hasNewer is true, and 3 to 9 otherwise.
      const isShown = ({ id }: IMMessage) => id >= first && (id <= last || !hasNewer);
      expect(messages).toEqual(server.messages.filter(isShown));
      expect(revision).toBe(server.revision);
      expect(hasMore).toBe(server.messages[0]!.id < first);
    }
  },
);

test("the answer to one's own message says who has read it, also behind its event", () => {
  const sent = messageOf(1);
  const receipt = { read_count: 0, recipient_count: 3 };
  // The empty page sets revision 0, so that revision 1 follows directly; with a null revision take
  // would only keep the change waiting.
  const opened = takePage(EMPTY_LOG, { revision: 0, messages: [], has_more: false }).log;
  const heard = take(opened, [{ revision: 1, messageId: 1, message: sent }]).log;
  // The revision is known already, so take adds nothing but the receipt to the held copy.
  const answer = { revision: 1, messageId: 1, message: { ...sent, read_receipt: receipt } };
  expect(take(heard, [answer]).log.messages).toEqual([{ ...sent, read_receipt: receipt }]);
});

test("what was cleared or dropped doesn't come back when somebody changes it", () => {
  const messages = [1, 2, 3].map((id) => messageOf(id));
  const { log } = takePage(EMPTY_LOG, { revision: 3, messages, has_more: false });
  // Revision 4 follows 3 and is applied, yet message 1 lies before the start of either log and is
  // left out.
  const edited = { revision: 4, messageId: 1, message: messageOf(1, { revision: 4 }) };
  for (const [held, left] of [
    [clearLog(log, 3), []],
    [trimLog(log, 2), [2, 3]],
  ] as const)
    expect(take(held, [edited]).log.messages.map(({ id }) => id)).toEqual(left);

  const quote = { sender_id: "ann", sender_name: "Ann", content: "old", message_type: 1, is_deleted: false };
  // Message 4 comes after the cleared ones and is shown, but it quotes message 2, so its preview
  // is removed.
  const answer = messageOf(4, { reply_to_id: 2, reply_to_preview: quote });
  const [shown] = take(clearLog(log, 3), [{ revision: 4, messageId: 4, message: answer }]).log.messages;
  expect(shown!.reply_to_preview).toBeNull();
});

/** The same numbers for the same seed. */
function randomOf(seed: number): () => number {
  // Seed 0 must not start at state 0, which would stay 0 for good.
  let state = seed + 1;
  return () => {
    // The product stays far below 2^53 and is therefore exact; the results lie between 0 and 1,
    // never reaching 1.
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}

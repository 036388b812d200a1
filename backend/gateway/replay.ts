/*
 * Catches a connection up with the events it missed, one page per request. Cursors become
 * positions first, then the log is asked for gaps, and only when there are none does a page read
 * in batches and send until its event or byte budget is spent. Where the page stopped short, the
 * answer carries cursors from which the next request goes on.
 */
import { GATEWAY_ERROR, type ReplayGapDetails, type ResumeOkPayload } from "#protocol/gateway.ts";
import { toEventId, toPosition, type EventLog, type StoredEvent } from "./eventLog.ts";
import { EVENTS_READ_AT_ONCE, PAGE_BYTES, PAGE_EVENTS } from "./limits.ts";
import { Refusal } from "./refusal.ts";

/** One topic as a connection hears it. */
export interface HeardTopic {
  stream: string;
  /** The newest event when live delivery began: replays end here. */
  liveFrom: number;
}

type Send = (text: string) => void;

/** Sends what each topic missed since its cursor, as much as one page holds. */
export function replayTopics(
  log: EventLog,
  send: Send,
  heard: ReadonlyMap<string, HeardTopic>,
  cursors: Record<string, string>,
): ResumeOkPayload {
  // A topic that the connection doesn't hear is skipped before its cursor is read, so even a
  // malformed cursor there refuses nothing.
  const asked = Object.entries(cursors).flatMap(([topic, cursor]) => {
    const subscription = heard.get(topic);
    return subscription ? [{ topic, after: readCursor(cursor), ...subscription }] : [];
  });
  refuseGaps(log, asked);

  const page = createPage(send);
  const next: Record<string, string> = {};
  for (const { topic, stream, liveFrom, after } of asked) {
    // The topics share one page, in the order of the cursors. Once it is full, the rest keep the
    // position they came with.
    const reached = page.isFull()
      ? after
      : page.fill(after, liveFrom, (from, count) => log.read(stream, from, liveFrom, count));
    if (reached < liveFrom) next[topic] = toEventId(reached);
  }
  return { replayed: page.count(), next_cursors: next, has_more: Object.keys(next).length > 0 };
}

/** Sends what the connection missed on all its topics since one cursor. */
export function replayAll(
  log: EventLog,
  send: Send,
  heard: ReadonlyMap<string, HeardTopic>,
  cursor: string,
): ResumeOkPayload {
  const after = readCursor(cursor);
  const until = log.newest();
  const asked = [...heard].map(([topic, { stream }]) => ({ topic, stream, after }));
  refuseGaps(log, asked);

  const page = createPage(send);
  const streams = asked.map(({ stream }) => stream);
  const reached = page.fill(after, until, (from, count) => log.readAll(streams, from, until, count));
  return { replayed: page.count(), ...(reached < until && { next_cursor: toEventId(reached) }) };
}

function readCursor(cursor: string): number {
  const position = toPosition(cursor);
  if (position === undefined) throw new Refusal(GATEWAY_ERROR.CURSOR_INVALID, "the cursor is no event id");
  return position;
}

function refuseGaps(log: EventLog, asked: { topic: string; stream: string; after: number }[]) {
  const topics = asked.filter(({ stream, after }) => log.hasLost(stream, after)).map(({ topic }) => topic);
  if (topics.length === 0) return;
  const details: ReplayGapDetails = { topics };
  throw new Refusal(GATEWAY_ERROR.REPLAY_GAP, "events after the cursor are no longer kept", { ...details });
}

function createPage(send: Send) {
  let events = 0;
  let bytes = 0;

  return {
    count: () => events,
    // Asked before an event is sent, so the last one may overshoot the bytes: with 1 left, an
    // event of 500 still goes out whole.
    isFull: () => events >= PAGE_EVENTS || bytes >= PAGE_BYTES,

    /** Sends what `read` finds after a position, as far as there is room. Answers up to where that reaches. */
    fill(after: number, until: number, read: (after: number, count: number) => StoredEvent[]): number {
      for (let reached = after; ;) {
        const found = read(reached, EVENTS_READ_AT_ONCE);
        for (const event of found) {
          if (this.isFull()) return reached;
          replay(event);
          reached = event.position;
        }
        // A short batch means that nothing more lies before the end, so the end itself is the
        // answer: with the last event at 17 and `until` at 20, 20 comes back and no cursor is left
        // over.
        if (found.length < EVENTS_READ_AT_ONCE) return until;
      }
    },
  };

  function replay({ text }: StoredEvent) {
    events++;
    bytes += text.length;
    // The stored text must end in its closing brace, which gives way to the marker: {"a":1}
    // becomes {"a":1,"_delivery":"replay"}.
    send(`${text.slice(0, -1)},"_delivery":"replay"}`);
  }
}

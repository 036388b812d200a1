/*
 * Holds back the live events of a topic while what it missed is replayed, then releases them
 * behind the replay. `prepareSubscriptionRecovery` opens a record before the subscription is sent,
 * `routeSubscriptionRecoveryEvent` consults it for arriving events, and `recover` asks for pages
 * from the ledger's position and flushes. The map of records is the shared state: a topic without
 * one is not in recovery and its events go their usual way. Since each wait can outlast a
 * connection or a topic, the code checks the epoch or the record again afterwards.
 */
import { GATEWAY_MESSAGE, type GatewayMessage, type GatewayPayload } from "#protocol/gateway.ts";
import { isRecord } from "#src/bridge/values.ts";
import { delay } from "#src/services/flow.ts";
import { logTelemetry } from "../telemetry.ts";
import type { ConnectionLink } from "./connectionLink.ts";
import { CATCHUP_DEDUP_WINDOW, RELEASE_SLICE_MS, RESUME_PAGE_LIMIT } from "./constants.ts";
import { compareEventIds } from "./eventIds.ts";
import type { EventLedger } from "./eventLedger.ts";
import { isLostPlace, isTeardown, refusedTopics } from "./refusals.ts";
import type { GatewayError, GatewayResult } from "./types.ts";

/**
 * A record moves only forward, from "subscribing" to "catching_up" to "flushing", and is deleted
 * at the end.
 */
interface SubscriptionRecoveryState {
  phase: "subscribing" | "catching_up" | "flushing";
  /** The newest event when live delivery began. */
  boundary: string | undefined;
  /** Live events that arrived meanwhile, in order. */
  bufferedRealtime: GatewayMessage[];
  /**
   * Ids of the events replayed so far. They serve twice: to drop a repeated replay, and to skip a
   * held live event that was replayed as well.
   */
  seenDuringCatchup: Set<string>;
  startedAt: number;
  pageCount: number;
  replayedCount: number;
  /**
   * Resolves true when the topic is up to date, false when it is forgotten or the connection goes.
   */
  settled: PromiseWithResolvers<boolean>;
}

/**
 * Brings topics up to date when they are subscribed: first what they missed, page by page, then the live events
 * that arrived in the meantime, each once and in order. Its records live as long as one connection.
 */
export class TopicRecovery {
  private readonly link: ConnectionLink;
  private readonly ledger: EventLedger;
  private readonly records = new Map<string, SubscriptionRecoveryState>();

  constructor(link: ConnectionLink, ledger: EventLedger) {
    this.link = link;
    this.ledger = ledger;
  }

  /** Live events of these topics are held back from now on. Called before they are subscribed. */
  prepareSubscriptionRecovery(topics: readonly string[]): void {
    for (const topic of topics) {
      // An existing record stays as it is, since it may already hold events. `recover` relies on
      // this when it prepares the same topics again.
      if (this.records.has(topic)) continue;
      this.records.set(topic, {
        phase: "subscribing",
        boundary: undefined,
        bufferedRealtime: [],
        seenDuringCatchup: new Set(),
        startedAt: Date.now(),
        pageCount: 0,
        replayedCount: 0,
        settled: Promise.withResolvers(),
      });
    }
  }

  /** Takes an event; true when it is held back or dropped here. Otherwise it goes its usual way. */
  routeSubscriptionRecoveryEvent(message: GatewayMessage): boolean {
    const topic = message._topic;
    const record = topic === undefined ? undefined : this.records.get(topic);
    if (topic === undefined || !record) return false;
    return message._delivery === "replay"
      ? this.isNeedlessReplay(topic, record, message)
      : this.holdBack(topic, record, message);
  }

  /** Live delivery of these topics has begun. Resolves true once they are up to date. */
  async recover(topics: readonly string[], boundaries: ReadonlyMap<string, string>): Promise<boolean> {
    // Ties this run to the present connection: an answer that comes after a reconnection must not
    // touch the new records.
    const epoch = this.link.epoch();
    const cursors = new Map<string, string>();
    const current: string[] = [];
    this.prepareSubscriptionRecovery(topics);
    for (const topic of topics) {
      const record = this.records.get(topic);
      // A topic in a later phase is already being handled by another call, which will finish it.
      if (record?.phase !== "subscribing") continue;
      record.phase = "catching_up";
      record.boundary = boundaries.get(topic);
      const cursor = this.ledger.cursorOf(topic);
      // With a boundary of 3-0, a position of 1-0 needs a replay and 3-0 doesn't. A topic without
      // any position has no place to replay from and starts with its held events.
      if (cursor !== undefined && isBehind(cursor, record.boundary)) cursors.set(topic, cursor);
      else current.push(topic);
    }
    // Topics that need no replay are released first, so that they don't wait for the pages of the
    // others.
    await this.flushTopicRecovery(current);
    return cursors.size === 0 ? this.link.isOpen(epoch) : this.runSubscriptionCatchup(epoch, cursors);
  }

  /** Resolves true when none of these topics waits for anything, false when the connection goes before that. */
  async whenSettled(topics: readonly string[]): Promise<boolean> {
    // A topic without a record has nothing to wait for and counts as settled.
    const outcomes = topics.map((topic) => this.records.get(topic)?.settled.promise ?? true);
    return (await Promise.all(outcomes)).every(Boolean);
  }

  forget(topic: string): void {
    // Resolved before the record goes, or whoever waits in `whenSettled` would wait for ever.
    // Deleting it also stops a flush of this topic that is under way.
    this.records.get(topic)?.settled.resolve(false);
    this.records.delete(topic);
  }

  /** The connection is gone. What was held back is replayed on the next one. */
  discardSubscriptionRecoveryGeneration(): void {
    for (const [topic, { bufferedRealtime, settled }] of this.records) {
      if (bufferedRealtime.length > 0)
        logTelemetry("gateway", "subscription_catchup_transport_reset", {
          topic,
          discardedBufferedRealtime: bufferedRealtime.length,
        });
      settled.resolve(false);
    }
    this.records.clear();
  }

  private isNeedlessReplay(
    topic: string,
    record: SubscriptionRecoveryState,
    message: GatewayMessage,
  ): boolean {
    const { event_id: id } = message;
    // An event without an id can't be compared with others, so it is let through.
    if (id === undefined) return false;
    if (record.seenDuringCatchup.has(id)) return true;
    // Only a new id gets this far, so repeats never count against the window. The event that finds
    // it full is dropped and the catch-up breaks off.
    if (record.seenDuringCatchup.size >= CATCHUP_DEDUP_WINDOW) {
      const message = `catch-up overlap window exceeded ${CATCHUP_DEDUP_WINDOW} events for ${topic}`;
      this.failSubscriptionCatchup([topic], "WS_CATCHUP_DEDUP_OVERFLOW", message);
      return true;
    }
    record.seenDuringCatchup.add(id);
    return false;
  }

  private holdBack(topic: string, record: SubscriptionRecoveryState, message: GatewayMessage): true {
    // A configured limit of 0 counts as 1. With a limit of 2, the third event breaks off the
    // catch-up instead of leaving a silent hole.
    const limit = Math.max(1, this.link.options().catchupBufferLimitPerTopic);
    // while it empties, the buffer only keeps the order
    if (record.phase === "flushing" || record.bufferedRealtime.length < limit)
      record.bufferedRealtime.push(message);
    else
      this.failSubscriptionCatchup(
        [topic],
        "WS_CATCHUP_BUFFER_OVERFLOW",
        `realtime catch-up buffer exceeded ${limit} events for ${topic}`,
      );
    return true;
  }

  /**
   * Asks for page after page, with fewer topics as they finish. Resolves true when none is left on
   * the same connection, false when it went or the catch-up failed.
   */
  private async runSubscriptionCatchup(
    epoch: number,
    firstCursors: ReadonlyMap<string, string>,
  ): Promise<boolean> {
    let cursors = firstCursors;
    // Refused pages count too, which also bounds repeated gaps. With a limit of 10, eleven
    // requests may go out before the overflow is declared.
    for (let page = 1; page <= RESUME_PAGE_LIMIT + 1; page++) {
      if (!this.link.isOpen(epoch)) return false;
      logTelemetry("gateway", "subscription_replay_page", { page, topics: cursors.size });
      const reply = await this.link.send(GATEWAY_MESSAGE.RESUME, { cursors: Object.fromEntries(cursors) });
      if (!this.link.isOpen(epoch)) return false;

      const topics = [...cursors.keys()];
      if (!reply.ok) {
        const rest = await this.handleRefusedPage(reply, topics);
        if (rest === "failed") return false;
        // The topics that weren't lost keep their cursors, so the next request asks for them from
        // the same place.
        cursors = new Map([...cursors].filter(([topic]) => rest.includes(topic)));
      } else {
        this.countPage(topics, page, reply.payload);
        const next = readCursors(reply.payload["next_cursors"]);
        // Without this check the topics would look finished, and the remaining events would be
        // missed unnoticed.
        if (reply.payload["has_more"] === true && next.size === 0) {
          const message = "resume response declared more pages without next topic cursors";
          return this.failSubscriptionCatchup(topics, "WS_RESUME_PROTOCOL_ERROR", message);
        }
        // A topic without a next cursor is complete: if only "a" of "a" and "b" has one, "b" is
        // released now.
        await this.flushTopicRecovery(topics.filter((topic) => !next.has(topic)));
        // Drops topics that were forgotten while the page was on its way.
        cursors = new Map([...next].filter(([topic]) => this.records.has(topic)));
      }
      if (cursors.size === 0) return this.link.isOpen(epoch);
    }
    const message = `resume pagination exceeded ${RESUME_PAGE_LIMIT + 1} pages`;
    return this.failSubscriptionCatchup([...cursors.keys()], "WS_RESUME_OVERFLOW", message);
  }

  /** The topics to go on with, or "failed". */
  private async handleRefusedPage(
    reply: Extract<GatewayResult, { ok: false }>,
    topics: string[],
  ): Promise<string[] | "failed"> {
    const { code, message, details } = reply.error;
    logTelemetry("gateway", "cursor_catchup_failure", { code, topics: topics.length });
    if (isLostPlace(reply)) {
      const named = refusedTopics(reply, topics);
      // A refusal that names none of the requested topics is taken to concern them all.
      const lost = named.length > 0 ? named : topics;
      await this.abandonSubscriptionCatchupForReplayGap(lost, {
        code,
        message: message || "WS replay gap requires authoritative history",
        details,
      });
      return topics.filter((topic) => !lost.includes(topic));
    }
    // At a teardown the connection is already going, so there is nothing left to abandon.
    if (!isTeardown(reply))
      this.failSubscriptionCatchup(
        topics,
        code || "WS_CATCHUP_FAILED",
        message || "subscription catch-up request failed",
      );
    return "failed";
  }

  /** What these topics missed can't be replayed: they go on from now, and their owner loads the history anew. */
  private async abandonSubscriptionCatchupForReplayGap(topics: string[], error: GatewayError): Promise<void> {
    logTelemetry("gateway", "subscription_replay_gap", { topics: topics.length });
    // The old positions go first; the flush then starts each topic at its boundary.
    for (const topic of topics) this.ledger.forget(topic);
    this.link.report(error);
    this.link.options().onReplayGap?.({ ...error, details: { topics } });
    await this.flushTopicRecovery(topics);
  }

  private countPage(topics: string[], page: number, payload: GatewayPayload): void {
    const replayed = readReplayedCount(payload);
    for (const topic of topics) {
      const record = this.records.get(topic);
      if (!record) continue;
      record.pageCount = page;
      // The count is for the whole page, not by topic: 5 events for two topics add 5 to each
      // record. It is used only in telemetry.
      record.replayedCount += replayed;
    }
  }

  /** Hands on what was held back. Events that arrive meanwhile queue up behind it. */
  private async flushTopicRecovery(topics: string[]): Promise<void> {
    // The time slice is shared by all topics in the call. A long release pauses whenever it is
    // used up, so that other work gets its turn.
    let sliceEnd = performance.now() + RELEASE_SLICE_MS;
    for (const topic of topics) {
      const record = this.records.get(topic);
      if (!record) continue;
      record.phase = "flushing";
      // A topic that stays silent needs a position too, or the next interruption would cost it its events.
      this.ledger.advance(topic, record.boundary);
      // The loop also reaches events that `holdBack` appends to this same array while it runs,
      // which is how late arrivals keep their order.
      for (const message of record.bufferedRealtime) {
        if (performance.now() > sliceEnd) {
          await delay(0);
          sliceEnd = performance.now() + RELEASE_SLICE_MS;
        }
        // During the pause or a delivery the topic may have been forgotten, or even given a new
        // record. Comparing the record itself catches both.
        if (this.records.get(topic) !== record) break;
        const wasReplayed = message.event_id && record.seenDuringCatchup.has(message.event_id);
        if (!wasReplayed) this.link.receive(message);
      }
      // No wait lies between the last event and this line, so no event can slip into the buffer
      // and be lost with the record.
      if (this.records.get(topic) === record) this.finish(topic, record);
    }
  }

  private finish(topic: string, record: SubscriptionRecoveryState): void {
    this.records.delete(topic);
    // A topic that had neither pages nor held events finishes without telemetry.
    if (record.pageCount > 0 || record.bufferedRealtime.length > 0)
      logTelemetry("gateway", "subscription_catchup_complete", {
        topic,
        pages: record.pageCount,
        replayed: record.replayedCount,
        bufferedRealtime: record.bufferedRealtime.length,
        latencyMs: Date.now() - record.startedAt,
      });
    record.settled.resolve(true);
  }

  /**
   * Always returns false, so that callers can pass it on as their outcome. The records stay until
   * they are discarded with the connection.
   */
  private failSubscriptionCatchup(topics: string[], code: string, message: string): false {
    logTelemetry("gateway", "subscription_catchup_failure", { code, topics: topics.length });
    this.link.abandon({ code, message, details: { topics } });
    return false;
  }
}

/**
 * Anything but a record gives an empty map, and entries that aren't non-empty strings are dropped:
 * `{ a: "2-0", b: null }` keeps only "a".
 */
export function readCursors(value: unknown): Map<string, string> {
  const entries = isRecord(value) ? Object.entries(value) : [];
  return new Map(
    entries.filter((entry): entry is [string, string] => typeof entry[1] === "string" && entry[1] !== ""),
  );
}

/**
 * `events_count` is used only where `replayed` is null or undefined. With neither, the conversion
 * gives NaN, which becomes 0.
 */
export function readReplayedCount({ replayed, events_count }: GatewayPayload): number {
  const count = Number(replayed ?? events_count);
  return Number.isFinite(count) ? count : 0;
}

/**
 * An unknown boundary counts as behind: a needless request costs less than missed events. Equal
 * ids are not behind.
 */
function isBehind(cursor: string, boundary: string | undefined): boolean {
  return boundary === undefined || compareEventIds(cursor, boundary) < 0;
}

import { FIRST_EVENT_ID, type GatewayMessage } from "#protocol/gateway.ts";
import { RECENT_EVENT_ID_LIMIT } from "./constants.ts";
import { compareEventIds, laterEventId, RecentIds } from "./eventIds.ts";

/** What has been taken in of a topic: everything after one event and up to another. */
interface Stretch {
  after: string | undefined;
  upTo: string | undefined;
}

/** Knows which events have been taken in, and so where to continue after an interruption. */
export class EventLedger {
  private readonly followed = new Map<string, Stretch>();
  /** By topic: events that the application has yet to acknowledge. */
  private readonly unacknowledged = new Map<string, Set<string>>();
  private readonly recent = new RecentIds(RECENT_EVENT_ID_LIMIT);
  newest: string | undefined;

  /** From where a connection without topics goes on. */
  get lastEventId(): string | undefined {
    return this.unacknowledged.size > 0 ? FIRST_EVENT_ID : this.newest;
  }

  /** From where to catch a topic up; none before it was first subscribed. */
  cursorOf(topic: string): string | undefined {
    return this.unacknowledged.has(topic) ? FIRST_EVENT_ID : this.followed.get(topic)?.upTo;
  }

  /** Notes an event that arrived. False for one that was taken in before. */
  takeIn({ event_id: id, _topic: topic, _delivery, _needs_ack }: GatewayMessage): boolean {
    if (id === undefined) return true;
    if (this.recent.has(id)) return false;
    if (_needs_ack && topic !== undefined) {
      this.unacknowledged.set(topic, (this.unacknowledged.get(topic) ?? new Set()).add(id));
      return true;
    }
    const stretch = topic === undefined ? undefined : this.followed.get(topic);
    if (_delivery === "replay" && stretch && holds(stretch, id)) return false;
    this.recent.add(id);
    this.newest = laterEventId(this.newest, id);
    if (stretch) stretch.upTo = laterEventId(stretch.upTo, id);
    return true;
  }

  /** True for an event from before the topic was first subscribed. */
  isHistory(topic: string, id: string): boolean {
    const after = this.followed.get(topic)?.after;
    return after !== undefined && compareEventIds(id, after) <= 0;
  }

  /** True when the event was waiting for it. */
  acknowledge(id: string, topic: string): boolean {
    const waiting = this.unacknowledged.get(topic);
    if (!waiting?.delete(id)) return false;
    if (waiting.size === 0) this.unacknowledged.delete(topic);
    this.recent.add(id);
    this.newest = laterEventId(this.newest, id);
    this.advance(topic, id);
    return true;
  }

  /** Follows the topic from now on; up to the given event nothing is missing from it. */
  advance(topic: string, id: string | undefined): void {
    const stretch = this.followed.get(topic);
    if (!stretch) this.followed.set(topic, { after: id, upTo: id });
    else if (id !== undefined) stretch.upTo = laterEventId(stretch.upTo, id);
  }

  forget(topic: string): void {
    this.followed.delete(topic);
    this.unacknowledged.delete(topic);
  }
}

/** Events come in order, so one from within the stretch is a repeat, however long ago it was. */
function holds({ after, upTo }: Stretch, id: string): boolean {
  if (upTo === undefined || compareEventIds(id, upTo) > 0) return false;
  return after === undefined || compareEventIds(id, after) > 0;
}

import { FIRST_EVENT_ID, type GatewayMessage } from "#protocol/gateway.ts";
import { RECENT_EVENT_ID_LIMIT } from "./constants.ts";
import { compareEventIds, laterEventId, RecentIds } from "./eventIds.ts";

/** Knows which events have been taken in, and so where to continue after an interruption. */
export class EventLedger {
  /** By subscribed topic: everything up to this event has been taken in. Without one, nothing came yet. */
  private readonly positions = new Map<string, string | undefined>();
  /** By topic: events that the application has yet to acknowledge. */
  private readonly unacknowledged = new Map<string, Set<string>>();
  private readonly recent = new RecentIds(RECENT_EVENT_ID_LIMIT);
  private newest: string | undefined;

  /** From where to resume everything that the connection hears. */
  get lastEventId(): string | undefined {
    return this.unacknowledged.size > 0 ? FIRST_EVENT_ID : this.newest;
  }

  set lastEventId(id: string | undefined) {
    this.newest = id;
  }

  /** From where to catch a topic up; none before it was first subscribed. */
  cursorOf(topic: string): string | undefined {
    return this.unacknowledged.has(topic) ? FIRST_EVENT_ID : this.positions.get(topic);
  }

  /** Notes an event that arrived. False for one that was taken in before. */
  takeIn({ event_id: id, _topic: topic, _delivery, _needs_ack }: GatewayMessage): boolean {
    if (id === undefined) return true;
    if (this.recent.has(id)) return false;
    if (_needs_ack && topic !== undefined) {
      this.unacknowledged.set(topic, (this.unacknowledged.get(topic) ?? new Set()).add(id));
      return true;
    }
    const isFollowed = topic !== undefined && this.positions.has(topic);
    const position = isFollowed ? this.positions.get(topic) : undefined;
    // Replays come in order: one from before the position is a repeat, however long ago it was.
    if (_delivery === "replay" && position !== undefined && compareEventIds(id, position) <= 0) return false;
    this.recent.add(id);
    this.newest = laterEventId(this.newest, id);
    if (isFollowed) this.positions.set(topic, laterEventId(position, id));
    return true;
  }

  /** True when the event was waiting for it. */
  acknowledge(id: string, topic: string): boolean {
    const waiting = this.unacknowledged.get(topic);
    if (!waiting?.delete(id)) return false;
    if (waiting.size === 0) this.unacknowledged.delete(topic);
    this.recent.add(id);
    this.advance(topic, id);
    return true;
  }

  /** Follows the topic from now on; up to the given event nothing is missing from it. */
  advance(topic: string, id: string | undefined): void {
    const position = this.positions.get(topic);
    this.positions.set(topic, id === undefined ? position : laterEventId(position, id));
    if (id !== undefined) this.newest = laterEventId(this.newest, id);
  }

  forget(topic: string): void {
    this.positions.delete(topic);
    this.unacknowledged.delete(topic);
  }
}

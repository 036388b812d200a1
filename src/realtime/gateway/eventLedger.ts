import type { GatewayMessage } from "#protocol/gateway.ts";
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
  private readonly recent = new RecentIds(RECENT_EVENT_ID_LIMIT);
  /** The newest event of all topics. From here a connection without topics goes on. */
  newest: string | undefined;
  /** The place where the window stopped when it was last open: there it picks up its topics again. */
  keptPlace: string | undefined;

  /** Whether no topic is followed yet. */
  get isEmpty(): boolean {
    return this.followed.size === 0;
  }

  /** The place from where to catch a topic up. None for one that is new to the window. */
  cursorOf(topic: string): string | undefined {
    const stretch = this.followed.get(topic);
    return stretch ? stretch.upTo : this.keptPlace;
  }

  /** Notes an event that arrived. False for one that was taken in before. */
  takeIn({ event_id: id, _topic: topic, _delivery }: GatewayMessage): boolean {
    if (id === undefined) return true;
    if (this.recent.has(id)) return false;
    const stretch = topic === undefined ? undefined : this.followed.get(topic);
    if (_delivery === "replay" && stretch && holds(stretch, id)) return false;
    this.recent.add(id);
    this.newest = laterEventId(this.newest, id);
    if (stretch) stretch.upTo = laterEventId(stretch.upTo, id);
    return true;
  }

  /** Follows the topic from now on; up to the given event nothing is missing from it. */
  advance(topic: string, id: string | undefined): void {
    const stretch = this.followed.get(topic);
    if (!stretch) this.followed.set(topic, { after: this.keptPlace ?? id, upTo: id });
    else if (id !== undefined) stretch.upTo = laterEventId(stretch.upTo, id);
  }

  forget(topic: string): void {
    this.followed.delete(topic);
  }
}

/** Events come in order, so one from within the stretch is a repeat, however long ago it was. */
function holds({ after, upTo }: Stretch, id: string): boolean {
  if (upTo === undefined || compareEventIds(id, upTo) > 0) return false;
  return after === undefined || compareEventIds(id, after) > 0;
}

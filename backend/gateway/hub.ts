import { GATEWAY_TOPIC, GATEWAY_VERSION } from "#protocol/gateway.ts";
import { type BackendEvent, peopleOf } from "../core/events.ts";
import { SECOND } from "../core/time.ts";
import { toEventId, type EventLog, type StoredEvent } from "./eventLog.ts";

export interface Hearer {
  send(text: string): void;
}

/** An event on its way to windows. Without a position it is not kept. */
type OutgoingEvent = Omit<StoredEvent, "position"> & { position: number | undefined };

const isKept = (event: OutgoingEvent): event is StoredEvent => event.position !== undefined;

/** Everybody subscribes the same topic for what concerns their account, and hears their own stream of it. */
export const accountStream = (userId: string) => `${GATEWAY_TOPIC.ACCOUNT}/${userId}`;

/** Brings every event to the connections that hear its stream. */
export function createHub(log: EventLog, membersOf: (organizationId: string) => string[], now: () => number) {
  const hearers = new Map<string, Set<Hearer>>();
  let waiting: OutgoingEvent[] = [];

  return {
    join(stream: string, hearer: Hearer) {
      const all = hearers.get(stream);
      if (all) all.add(hearer);
      else hearers.set(stream, new Set([hearer]));
    },

    leave(stream: string, hearer: Hearer) {
      const all = hearers.get(stream);
      all?.delete(hearer);
      if (all?.size === 0) hearers.delete(stream);
    },

    publish(event: BackendEvent) {
      if (waiting.length === 0) setImmediate(flush);
      for (const stream of streamsOf(event.audience)) {
        const position = event.isPassing ? undefined : log.nextPosition();
        waiting.push({ position, stream, text: write(event, position) });
      }
    },

    flush,
  };

  /** Events of one moment are stored together, and before anybody hears them: no crash can take one back. */
  function flush() {
    const events = waiting;
    waiting = [];
    if (events.length === 0) return;
    store(events.filter(isKept));
    for (const { stream, text } of events) for (const hearer of hearers.get(stream) ?? []) hearer.send(text);
  }

  /** An organisation's event goes to those who belong to it now: whoever joins later has no part in it. */
  function streamsOf(audience: BackendEvent["audience"]): string[] {
    if ("topic" in audience) return [audience.topic];
    return peopleOf(audience, membersOf).map(accountStream);
  }

  /** What can't be kept is still told: windows that hear it now need no catch-up. */
  function store(events: StoredEvent[]) {
    try {
      log.append(events);
    } catch (error) {
      console.error("[backend] gateway events could not be stored:", error);
    }
  }

  function write(event: BackendEvent, position: number | undefined): string {
    return JSON.stringify({
      v: GATEWAY_VERSION,
      type: event.type,
      ...(position !== undefined && { event_id: toEventId(position) }),
      _topic: "topic" in event.audience ? event.audience.topic : GATEWAY_TOPIC.ACCOUNT,
      ts: Math.floor(now() / SECOND),
      ...(event.organizationId && { organization_id: event.organizationId }),
      ...event.about,
      payload: event.payload,
    });
  }
}

export type Hub = ReturnType<typeof createHub>;

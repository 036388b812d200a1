/*
 * Connects the backend's events, sessions and sockets with the gateway. Each accepted socket gets
 * a Connection, and backend events go to the hub, which stores them in the log and sends them to
 * whoever hears their stream. Membership changes, revocations and topic reviews go straight to the
 * connections concerned. The returned function shuts all this down in a fixed order.
 */
import { GATEWAY_LIMIT, GATEWAY_MESSAGE, GATEWAY_PATH } from "#protocol/gateway.ts";
import { IM_EVENT_PREFIX } from "#protocol/im.ts";
import type { BackendPart } from "../core/backend.ts";
import type { EndOfSession, Identity } from "../core/session.ts";
import { every } from "../core/time.ts";
import { waitForFarewells } from "../core/upgrade.ts";
import { Connection } from "./connection.ts";
import { tellClosed } from "../notifications/notify.ts";
import { createEventLog, type EventLog } from "./eventLog.ts";
import { createHub } from "./hub.ts";
import { CLEANING_EVERY, CLEANING_PAUSE, FIRST_CLEANING_AFTER, SWEEP_EVERY } from "./limits.ts";
import { followPresence } from "./presence.ts";
import { judgeResourceTopics } from "./topics.ts";

/** Tells the windows what happens in the backend, at once or when they are back. */
export const gateway: BackendPart = (backend) => {
  const { db, events, sessions, upgrades, now } = backend;
  const log = createEventLog(db, now);
  const hub = createHub(log, sessions.membersOf, now);
  // Shared by reviews, revocations, the sweep and the shutdown. A connection stays in it until its
  // socket closes.
  const connections = new Set<Connection>();
  judgeResourceTopics(backend);
  followPresence(backend.gateway);
  // Called with "doc" and "a", it reviews "doc.a" on every connection.
  backend.gateway.reviewTopics = (prefix, id) => {
    const topic = `${prefix}.${id}`;
    connections.forEach((connection) => connection.reviewRights(topic));
    tellClosed(backend, topic);
  };

  const closePath = upgrades.serve(
    GATEWAY_PATH,
    (socket) => {
      const connection = new Connection(backend, log, hub, socket);
      connections.add(connection);
      socket.on("message", (data: Buffer) => void connection.receive(data));
      socket.on("close", () => {
        // The shutdown waits for this set to become empty.
        connections.delete(connection);
        connection.end();
      });
    },
    { maxMessageBytes: GATEWAY_LIMIT.LOGICAL_FRAME_BYTES },
  );
  const endings = [
    events.subscribe((event) => {
      if (event.type === GATEWAY_MESSAGE.MEMBERSHIP_CHANGED && "userId" in event.audience)
        reviewRights(event.audience.userId);
      // the messaging connection brings those
      if (!event.type.startsWith(IM_EVENT_PREFIX)) hub.publish(event);
    }),
    sessions.onRevoked(revoke),
    every(SWEEP_EVERY, () => connections.forEach((connection) => connection.check())),
    keepClean(log),
  ];

  return async () => {
    // Sources stop first, so that nothing new comes in. The flush then sends what was still
    // waiting for its turn, while the connections are there to hear it.
    for (const end of endings) end();
    hub.flush();
    for (const connection of connections) connection.restart();
    await waitForFarewells(() => connections.size > 0);
    closePath();
  };

  /** Ends topics of an organisation for somebody who leaves it, at that moment. */
  function reviewRights(userId: string) {
    for (const connection of connections) if (connection.who?.userId === userId) connection.reviewRights();
  }

  function revoke({ sessionId }: Identity, why: EndOfSession) {
    // Goes by session and not by user: the same person's other sign-ins stay connected.
    for (const connection of connections) if (connection.who?.sessionId === sessionId) connection.revoke(why);
  }
};

/** Drops old events in the pauses between other work. Answers the function that ends it. */
function keepClean(log: EventLog): () => void {
  let steps = log.dropOld();
  let timer = setTimeout(clean, FIRST_CLEANING_AFTER).unref();
  // Reads the variable when called, since each round puts a new timer there.
  return () => clearTimeout(timer);

  function clean() {
    // Stays true when a step throws, so a failure ends the round and the next one starts afresh
    // after the long interval, not after the short pause.
    let isDone: boolean | undefined = true;
    try {
      isDone = steps.next().done;
    } catch (error) {
      console.error("[backend] old gateway events could not be dropped:", error);
    }
    if (isDone) steps = log.dropOld();
    timer = setTimeout(clean, isDone ? CLEANING_EVERY : CLEANING_PAUSE).unref();
  }
}

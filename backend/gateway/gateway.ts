import { GATEWAY_LIMIT, GATEWAY_MESSAGE, GATEWAY_PATH } from "#protocol/gateway.ts";
import { IM_EVENT_PREFIX } from "#protocol/im.ts";
import type { BackendPart } from "../core/backend.ts";
import type { BackendEvent } from "../core/events.ts";
import type { Identity } from "../core/session.ts";
import { HOUR, every } from "../core/time.ts";
import { waitForFarewells } from "../core/upgrade.ts";
import { Connection } from "./connection.ts";
import { createEventLog } from "./eventLog.ts";
import { createHub } from "./hub.ts";
import { SWEEP_EVERY } from "./limits.ts";
import { followPresence } from "./presence.ts";
import { judgeResourceTopics } from "./topics.ts";

/** Tells the windows what happens in the backend, at once or when they are back. */
export const gateway: BackendPart = (backend) => {
  const { db, events, sessions, upgrades, now } = backend;
  const log = createEventLog(db, now);
  const hub = createHub(log, sessions.membersOf, now);
  const connections = new Set<Connection>();
  judgeResourceTopics(backend);
  followPresence(backend.gateway);

  const closePath = upgrades.serve(
    GATEWAY_PATH,
    (socket) => {
      const connection = new Connection(backend, log, hub, socket);
      connections.add(connection);
      socket.on("message", (data: Buffer) => void connection.receive(data));
      socket.on("close", () => {
        connections.delete(connection);
        connection.end();
      });
    },
    { maxMessageBytes: GATEWAY_LIMIT.LOGICAL_FRAME_BYTES },
  );
  const endings = [
    events.subscribe((event) => {
      // the messaging connection brings those
      if (!event.type.startsWith(IM_EVENT_PREFIX)) hub.publish(withEndedTopics(event));
    }),
    sessions.onRevoked(revoke),
    every(SWEEP_EVERY, () => connections.forEach((connection) => connection.check())),
    every(HOUR, log.dropOld),
  ];

  return async () => {
    for (const end of endings) end();
    hub.flush();
    for (const connection of connections) connection.restart();
    await waitForFarewells(() => connections.size > 0);
    closePath();
  };

  /** Whoever leaves an organisation stops hearing its topics at that moment, and is told which. */
  function withEndedTopics(event: BackendEvent): BackendEvent {
    if (event.type !== GATEWAY_MESSAGE.MEMBERSHIP_CHANGED || !("userId" in event.audience)) return event;
    const { userId } = event.audience;
    const theirs = [...connections].filter((connection) => connection.who?.userId === userId);
    const ended = new Set(theirs.flatMap((connection) => connection.reviewRights()));
    return { ...event, payload: { ...event.payload, pruned_topics: [...ended] } };
  }

  function revoke({ sessionId }: Identity) {
    for (const connection of connections) if (connection.who?.sessionId === sessionId) connection.revoke();
  }
};

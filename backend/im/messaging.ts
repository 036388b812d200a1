import { ORGANIZATION_EVENT } from "#protocol/api/organization.ts";
import { IM_CHANNEL, IM_EVENT_PREFIX, IM_PATH } from "#protocol/im.ts";
import type { Backend, BackendPart } from "../core/backend.ts";
import type { BackendEvent } from "../core/events.ts";
import type { Identity } from "../core/session.ts";
import { createChannels } from "./channels.ts";
import { Connection } from "./connection.ts";
import { MESSAGE_BYTES, PING_EVERY, SWEEP_EVERY } from "./limits.ts";

/** Somebody's rights may be others after these. */
const RIGHTS_EVENTS: readonly string[] = [ORGANIZATION_EVENT.MEMBERSHIP_CHANGED, "im.member.left"];

/** Tells the windows at once what happens in conversations, who is there, and what concerns their user. */
export const messaging: BackendPart = (backend) => {
  const { events, sessions, upgrades } = backend;
  const channels = createChannels(backend.now);
  const connections = new Set<Connection>();
  judgeSpaces(backend);

  const closePath = upgrades.serve(
    IM_PATH,
    (socket) => {
      const connection = new Connection(backend, channels, socket);
      connections.add(connection);
      socket.on("message", (data: Buffer) => connection.receive(data));
      socket.on("close", () => {
        connections.delete(connection);
        connection.end();
      });
    },
    { maxMessageBytes: MESSAGE_BYTES },
  );
  const endings = [
    events.subscribe(publish),
    sessions.onRevoked(revoke),
    every(PING_EVERY, () => connections.forEach((connection) => connection.ping())),
    every(SWEEP_EVERY, () => {
      connections.forEach((connection) => connection.check());
      channels.dropUnused();
    }),
  ];

  return () => {
    for (const end of endings) end();
    closePath();
  };

  function publish({ type, payload, audience }: BackendEvent) {
    if (type.startsWith(IM_EVENT_PREFIX))
      for (const channel of channelsOf(backend, audience)) channels.publish(channel, { type, data: payload });
    if (RIGHTS_EVENTS.includes(type)) for (const connection of connections) connection.reviewRights();
  }

  function revoke({ sessionId }: Identity) {
    for (const connection of connections) if (connection.who?.sessionId === sessionId) connection.revoke();
  }
};

function channelsOf({ db }: Backend, audience: BackendEvent["audience"]): string[] {
  if ("topic" in audience) return [audience.topic];
  if ("userId" in audience) return [IM_CHANNEL.user(audience.userId)];
  const members = db.all<{ user_id: string }>`SELECT user_id FROM members
    WHERE organization_id = ${audience.organizationId}`;
  return members.map(({ user_id }) => IM_CHANNEL.user(user_id));
}

/** An organisation's members see each other; a workspace is its owner's alone. */
function judgeSpaces({ messaging, sessions, db }: Backend) {
  messaging.judgeChannels("space", ({ userId }, id) => sessions.roleIn(id, userId) !== null);
  messaging.judgeChannels(
    "space",
    ({ userId }, id) =>
      db.get`SELECT 1 FROM workspaces JOIN members USING (organization_id, user_id)
        WHERE workspaces.id = ${id} AND user_id = ${userId}` !== undefined,
  );
}

function every(milliseconds: number, work: () => void): () => void {
  const timer = setInterval(work, milliseconds);
  timer.unref();
  return () => clearInterval(timer);
}

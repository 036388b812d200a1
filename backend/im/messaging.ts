/*
 * Carries backend events to the windows that are connected by socket. Each accepted socket becomes
 * a Connection in one shared set, and the channels decide who receives what is published to them.
 * An event is first delivered to its channels, and then, if it changed who belongs where, the
 * connections have their rights looked at again. Timers ping and sweep the same set until the
 * returned function ends everything.
 */
import { ORGANIZATION_EVENT } from "#protocol/api/organization.ts";
import { PROJECT_EVENT } from "#protocol/api/project.ts";
import { IM_CHANNEL, IM_EVENT_PREFIX, IM_PATH } from "#protocol/im.ts";
import type { Backend, BackendPart } from "../core/backend.ts";
import { type BackendEvent, peopleOf } from "../core/events.ts";
import type { Identity } from "../core/session.ts";
import { every } from "../core/time.ts";
import { ownsWorkspace } from "../workspaces/rights.ts";
import { createChannels } from "./channels.ts";
import { Connection } from "./connection.ts";
import { MESSAGE_BYTES, PING_EVERY, SWEEP_EVERY } from "./limits.ts";

/** Tells the windows at once what happens in conversations, who is there, and what concerns their user. */
export const messaging: BackendPart = (backend) => {
  const { events, sessions, upgrades } = backend;
  const channels = createChannels(backend.now);
  const connections = new Set<Connection>();
  let hasEnded = false;
  judgeSpaces(backend);
  /** Wherever they are in Norvane: nobody has to look at a space to be there for its people. */
  const people = {
    hasCome: (connection: Connection) => tellPresence(connection, "join"),
    // Computed afresh from the open sockets at each call. The result is keyed by client, so one
    // person with two windows counts as two entries.
    thereIn(channel: string) {
      const all = [...connections].filter((connection) => belongsTo(connection, channel));
      return Object.fromEntries(all.map(({ info }) => [info.client, info]));
    },
  };

  const closePath = upgrades.serve(
    IM_PATH,
    (socket) => {
      const connection = new Connection(backend, channels, socket, people);
      connections.add(connection);
      socket.on("message", (data: Buffer) => connection.receive(data));
      socket.on("close", () => {
        // Out of the set before the others are told, so that whoever asks who is there upon
        // hearing "leave" no longer finds this connection.
        connections.delete(connection);
        tellPresence(connection, "leave");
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
    // Set before anything is closed: sockets that close because of the shutdown then announce no
    // departures.
    hasEnded = true;
    for (const end of endings) end();
    closePath();
  };

  // A connection whose `who` is still undefined belongs to no channel and so appears in no
  // presence list.
  function belongsTo({ who }: Connection, channel: string): boolean {
    return who !== undefined && backend.messaging.mayHear(who, channel);
  }

  function tellPresence(connection: Connection, event: "join" | "leave") {
    if (hasEnded) return;
    channels.tellPresence(connection, event, (channel) => belongsTo(connection, channel));
  }

  function publish({ type, payload, audience }: BackendEvent) {
    // Delivery precedes the reviews below, so a connection that is about to lose a channel can
    // still receive the event that says so.
    if (type.startsWith(IM_EVENT_PREFIX))
      for (const channel of channelsOf(backend, audience)) channels.publish(channel, { type, data: payload });
    if (type === "im.member.joined" || type === "im.member.left")
      channels.forget(IM_CHANNEL.chat(String(payload["conversation_id"])));
    // whoever has lost the right to a channel stops hearing it at that moment
    if (type === ORGANIZATION_EVENT.MEMBERSHIP_CHANGED)
      for (const connection of connections) connection.reviewRights();
    else if (type === "im.member.left") review(IM_CHANNEL.chat(String(payload["conversation_id"])));
    else if (type === PROJECT_EVENT.MEMBERS_CHANGED) {
      const channel = IM_CHANNEL.space(String(payload["project_id"]));
      // Only connections that hear this space are reviewed, but all of them start over with it,
      // since somebody just added may not have been hearing it yet.
      review(channel);
      for (const connection of connections) connection.startOver(channel);
    }
  }

  function review(channel: string) {
    for (const connection of connections) if (connection.hears(channel)) connection.reviewRights([channel]);
  }

  // Goes by session, not by user: all windows of that session are cut off, while the same person's
  // other sessions stay connected.
  function revoke({ sessionId }: Identity) {
    for (const connection of connections) if (connection.who?.sessionId === sessionId) connection.revoke();
  }
};

/**
 * A topic is already a channel's name. Any other audience is resolved into people, with one user
 * channel for each of them.
 */
function channelsOf({ sessions }: Backend, audience: BackendEvent["audience"]): string[] {
  if ("topic" in audience) return [audience.topic];
  return peopleOf(audience, sessions.membersOf).map(IM_CHANNEL.user);
}

/** A space is an organisation, whose members see each other, or a workspace. */
function judgeSpaces(backend: Backend) {
  const { messaging, sessions } = backend;
  // Both judges get the same kind of channel, because a space's id does not tell whether it names
  // an organisation or a workspace.
  messaging.judgeChannels("space", ({ userId }, id) => sessions.roleIn(id, userId) !== null);
  messaging.judgeChannels("space", ({ userId }, id) => ownsWorkspace(backend, userId, id));
}

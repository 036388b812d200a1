import { randomUUID } from "node:crypto";
import type { IMPublication } from "#protocol/im.ts";
import { KEPT_PUBLICATIONS, KEPT_TIME } from "./limits.ts";

export interface Hearer {
  /** What others see of the connection. */
  readonly info: ClientInfo;
  /** A message as JSON. */
  push(message: string): void;
}

export interface ClientInfo {
  client: string;
  user: string;
}

export interface Position {
  offset: number;
  epoch: string;
}

interface Publication {
  offset: number;
  data: IMPublication;
}

interface Channel {
  /** The name of this count; positions of another one mean nothing here. */
  epoch: string;
  offset: number;
  kept: Publication[];
  /** Who hears the channel, and whether each hears of others coming and going. */
  hearers: Map<Hearer, boolean>;
  usedAt: number;
}

/** Brings publications to the connections that hear their channel, and keeps them for a while. */
export function createChannels(now: () => number) {
  const channels = new Map<string, Channel>();
  /** The channels of which somebody wants to know who is there. */
  const watched = new Set<string>();

  return {
    /** Joins a channel. With a position, what was published since then comes along if it is still kept. */
    join(
      name: string,
      hearer: Hearer,
      { since, joinLeave = false }: { since?: Position; joinLeave?: boolean },
    ) {
      const channel = open(name);
      channel.hearers.set(hearer, joinLeave);
      if (joinLeave) watched.add(name);
      const { epoch, offset } = channel;
      const missed = since && missedSince(channel, since);
      return {
        recoverable: true,
        epoch,
        // the client counts on from here as it takes the missed ones in
        offset: missed ? since.offset : offset,
        ...(since && { was_recovering: true }),
        ...(missed && { recovered: true, publications: missed }),
      };
    },

    leave(name: string, hearer: Hearer) {
      const channel = channels.get(name);
      if (!channel?.hearers.delete(hearer)) return;
      channel.usedAt = now();
      if (![...channel.hearers.values()].some(Boolean)) watched.delete(name);
    },

    /** Tells where somebody belongs that they have come or gone. */
    tellPresence({ info }: Hearer, event: "join" | "leave", isTheirs: (name: string) => boolean) {
      for (const name of watched) {
        if (!isTheirs(name)) continue;
        const message = JSON.stringify({ push: { channel: name, [event]: { info } } });
        for (const [hearer, isTold] of channels.get(name)!.hearers) if (isTold) hearer.push(message);
      }
    },

    publish(name: string, data: IMPublication) {
      const channel = channels.get(name);
      // nobody has heard it lately, so nobody can have missed anything
      if (!channel) return;
      const publication = { offset: ++channel.offset, data };
      channel.kept.push(publication);
      if (channel.kept.length > KEPT_PUBLICATIONS) channel.kept.shift();
      if (channel.hearers.size === 0) return;
      // once, and not for each of hundreds
      const message = JSON.stringify({ push: { channel: name, pub: publication } });
      for (const hearer of channel.hearers.keys()) hearer.push(message);
    },

    /** What was said until now is caught up by nobody: somebody who has just come could ask for it, too. */
    forget(name: string) {
      const channel = channels.get(name);
      if (channel) channel.kept = [];
    },

    dropUnused() {
      for (const [name, { hearers, usedAt }] of channels)
        if (hearers.size === 0 && usedAt < now() - KEPT_TIME) channels.delete(name);
    },
  };

  function open(name: string): Channel {
    const known = channels.get(name);
    if (known) return known;
    const channel = { epoch: randomUUID(), offset: 0, kept: [], hearers: new Map(), usedAt: now() };
    channels.set(name, channel);
    return channel;
  }
}

export type Channels = ReturnType<typeof createChannels>;

function missedSince({ epoch, offset, kept }: Channel, since: Position): Publication[] | undefined {
  const missed = kept.filter((publication) => publication.offset > since.offset);
  return since.epoch === epoch && missed.length === offset - since.offset ? missed : undefined;
}

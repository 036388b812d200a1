import type { Centrifuge, Subscription } from "centrifuge";
import { IM_CHANNEL } from "#protocol/im.ts";
import { log } from "./log.ts";
import { followRefusals } from "./refusals.ts";
import { useSpacePresenceStore } from "./spacePresence.ts";

/** The spaces whose people a connection watches, each for as long as somebody shows them. */
export class SpaceChannels {
  private readonly client: Centrifuge;
  private readonly entries = new Map<string, { subscription: Subscription; count: number }>();

  constructor(client: Centrifuge) {
    this.client = client;
  }

  acquire(spaceId: string): void {
    const entry = this.entries.get(spaceId) ?? { subscription: this.create(spaceId), count: 0 };
    this.entries.set(spaceId, entry);
    entry.count++;
    entry.subscription.subscribe();
  }

  release(spaceId: string): void {
    const entry = this.entries.get(spaceId);
    if (!entry || --entry.count > 0) return;
    this.entries.delete(spaceId);
    this.client.removeSubscription(entry.subscription);
    // nobody keeps it up to date any more, unless a member list only subscribes anew, as after an interruption
    setTimeout(() => {
      if (!this.entries.has(spaceId)) useSpacePresenceStore.getState().setSpacePresenceBulk(spaceId, {});
    });
  }

  private create(spaceId: string): Subscription {
    const subscription = this.client.newSubscription(IM_CHANNEL.space(spaceId), { joinLeave: true });
    const { addSpaceConnection, removeSpaceConnection } = useSpacePresenceStore.getState();
    subscription.on("join", ({ info }) => void (info.user && addSpaceConnection(spaceId, info.user)));
    subscription.on("leave", ({ info }) => void (info.user && removeSpaceConnection(spaceId, info.user)));
    subscription.on("subscribed", () => void loadPresence(spaceId, subscription));
    followRefusals(subscription);
    return subscription;
  }
}

async function loadPresence(spaceId: string, subscription: Subscription): Promise<void> {
  const { channel } = subscription;
  log.debug("subscribed to", channel);
  try {
    const { clients } = await subscription.presence();
    // the member list may have gone while the answer was on its way
    const isHeard = subscription.state === "subscribed";
    if (clients && isHeard) useSpacePresenceStore.getState().setSpacePresenceBulk(spaceId, clients);
  } catch (error) {
    log.warn("failed to fetch presence for", channel, error);
  }
}

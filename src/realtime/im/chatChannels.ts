/*
 * Keeps one subscription per conversation on the given client and hands what arrives to the port.
 * The client itself holds the subscriptions, so nothing is remembered here and asking again for
 * the same conversation finds the earlier one.
 */
import type { Centrifuge, Subscription } from "centrifuge";
import { IM_CHANNEL, type IMPublication } from "#protocol/im.ts";
import { imPort } from "./port.ts";
import { followRefusals } from "./refusals.ts";

/** Follows a conversation's messages. Again, for one that was refused or ended. */
export function hearChat(client: Centrifuge, conversationId: string): void {
  // The client throws when a second subscription is made for a channel it already has.
  const known = client.getSubscription(IM_CHANNEL.chat(conversationId));
  (known ?? createSubscription(client, conversationId)).subscribe();
}

export function leaveChat(client: Centrifuge, conversationId: string): void {
  client.removeSubscription(client.getSubscription(IM_CHANNEL.chat(conversationId)));
}

function createSubscription(client: Centrifuge, conversationId: string): Subscription {
  const subscription = client.newSubscription(IM_CHANNEL.chat(conversationId));
  subscription.on("publication", ({ data }) =>
    imPort().onChatPublication(conversationId, data as IMPublication),
  );
  // Comes after each renewed subscription too, not just the first.
  subscription.on("subscribed", () => imPort().onChatSubscribed(conversationId));
  followRefusals(subscription);
  return subscription;
}

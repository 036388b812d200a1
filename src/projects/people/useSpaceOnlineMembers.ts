/*
 * Subscribes to a space's presence while the connection is up and tells which users have at least
 * one open connection. The effect manages the subscription, and the counts are read from the
 * presence store.
 */
import { useEffect } from "react";
import { subscribeSpace, unsubscribeSpace, useSpacePresenceStore } from "#src/realtime/imClient.ts";
import { useIMStatusStore } from "#src/realtime/imStatus.ts";

/**
 * Shared so that the selector returns the same object for a space without entries; a new one per
 * call would look like a change each time.
 */
const NOBODY: Readonly<Record<string, number>> = {};

/** Who of a space's people has Norvane open right now. */
export function useSpaceOnlineMembers(spaceId: string | null, enabled = true) {
  const isConnected = useIMStatusStore(({ status }) => status === "connected");
  // Depends on isConnected, so a lost connection cleans up and a new one subscribes again. No
  // cleanup is registered when subscribeSpace reports failure.
  useEffect(() => {
    if (!spaceId || !enabled || !isConnected || !subscribeSpace(spaceId)) return undefined;
    return () => unsubscribeSpace(spaceId);
  }, [spaceId, enabled, isConnected]);
  const connections = useSpacePresenceStore((state) => state.connectionsBySpace[spaceId ?? ""] ?? NOBODY);
  // Counts connections, not people: a user with two stays online when one closes, and a count of 0
  // is offline even though the key remains.
  const isUserOnline = (userId: string) => (connections[userId] ?? 0) > 0;
  return { onlineUserIds: Object.keys(connections).filter(isUserOnline), isUserOnline };
}

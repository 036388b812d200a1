import { useSyncExternalStore } from "react";
import { colorFromSeed } from "#src/ui/avatar.tsx";
import type { CollabPeer } from "./collab/presence.ts";
import type { CollabProvider } from "./collab/provider.ts";

/**
 * What editors of collaborative documents use. It brings the document library with it: only screens that load
 * late may import this.
 */

export { type CopyContent, holdsUnsentEdits } from "./collab/cache.ts";
export { followDisconnectLimit } from "./collab/disconnectLimit.ts";
export { type CollabLease, acquireSharedCollabProvider } from "./collab/registry.ts";

/** Who else is there, up to the last movement. `useCollabPeers()` tells only who comes and goes. */
export function useAwarenessPeers(provider: CollabProvider | null): readonly CollabPeer[] {
  return useSyncExternalStore(provider?.subscribeAwareness ?? neverChanges, provider?.getPeers ?? nobody);
}

/** The colour in which others see this person's marks: that of their avatar. */
export const collabUserColor = (userId: string): string => colorFromSeed(userId);

const NOBODY: readonly CollabPeer[] = [];
const nobody = () => NOBODY;

const neverChanges = () => () => undefined;

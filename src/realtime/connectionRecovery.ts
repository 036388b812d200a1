/*
 * Starts a fixed list of followers when the component using the hook mounts, ends them when it
 * unmounts, and passes on recovery helpers from neighbouring modules.
 */
import { useEffect } from "react";
import { followGatewayRecovery } from "./recovery/afterGateway.ts";
import { followMembership } from "./recovery/membership.ts";
import { followMessagesRecovery } from "./recovery/messages.ts";
import { followNetwork } from "./recovery/network.ts";
import { followGatewayOutages } from "./recovery/suspension.ts";
import { followVisibility } from "./recovery/visibility.ts";

export { ensureGatewayMembership } from "./recovery/membership.ts";
export { recoverStaleCurrentSession } from "./recovery/staleSession.ts";
export { recoverStoresAfterGatewayReconnect } from "./recovery/stores.ts";

/**
 * Each entry must start its work when called without arguments and return the function that ends
 * it; the cleanup below calls exactly these.
 */
const REACTIONS = [
  followGatewayRecovery,
  followMessagesRecovery,
  followNetwork,
  followVisibility,
  followGatewayOutages,
  followMembership,
];

/** Brings the connections back, and what depends on them, after every interruption. Once a window. */
export function useConnectionRecovery(): void {
  useEffect(() => {
    const endings = REACTIONS.map((follow) => follow());
    return () => endings.forEach((end) => end());
  }, []);
}

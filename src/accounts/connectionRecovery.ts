import { useEffect } from "react";
import { followGatewayRecovery } from "./connectionRecovery/afterGateway.ts";
import { followMembership } from "./connectionRecovery/membership.ts";
import { followMessagesRecovery } from "./connectionRecovery/messages.ts";
import { followNetwork } from "./connectionRecovery/network.ts";
import { followGatewayOutages } from "./connectionRecovery/suspension.ts";
import { followVisibility } from "./connectionRecovery/visibility.ts";

export { ensureGatewayMembership } from "./connectionRecovery/membership.ts";
export { recoverStaleCurrentSession } from "./connectionRecovery/staleSession.ts";
export { recoverStoresAfterGatewayReconnect } from "./connectionRecovery/stores.ts";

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

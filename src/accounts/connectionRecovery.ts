/*
 * Starts the reactions to interruptions when the component mounts and ends them when it unmounts.
 * They share no state here; each returns the function that undoes it.
 */
import { useEffect } from "react";
import { followGatewayRecovery } from "./connectionRecovery/afterGateway.ts";
import { followMembership } from "./connectionRecovery/membership.ts";
import { followMessagesRecovery } from "./connectionRecovery/messages.ts";
import { followNetwork } from "./connectionRecovery/network.ts";
import { followVisibility } from "./connectionRecovery/visibility.ts";

export { onAttention } from "./connectionRecovery/attention.ts";

/**
 * Whatever is added here must return its own ending, or unmounting fails.
 */
const REACTIONS = [
  followGatewayRecovery,
  followMessagesRecovery,
  followNetwork,
  followVisibility,
  followMembership,
];

/** Brings the connections back, and what depends on them, after every interruption. Called once a window. */
export function useConnectionRecovery(): void {
  useEffect(() => {
    const endings = REACTIONS.map((follow) => follow());
    return () => endings.forEach((end) => end());
  }, []);
}

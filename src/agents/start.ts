import { bootstrapMarketplaceDiscoveryPatterns } from "./marketplaceDiscoveryClient.ts";
import { startMemory } from "./memory/startMemory.ts";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  startMemory();
  void bootstrapMarketplaceDiscoveryPatterns();
}

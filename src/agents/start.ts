import { bootstrapMarketplaceDiscoveryPatterns } from "./marketplaceDiscoveryClient.ts";
import { startMemory } from "./memory/startMemory.ts";

/** Called once, when the window starts. */
export function start(): void {
  startMemory();
  void bootstrapMarketplaceDiscoveryPatterns();
}

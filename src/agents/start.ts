import { bootstrapMarketplaceDiscoveryPatterns } from "./marketplaceDiscoveryClient.ts";

/** Called once, when the window starts. */
export function start(): void {
  void bootstrapMarketplaceDiscoveryPatterns();
}

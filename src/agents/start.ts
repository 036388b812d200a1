import { followDevicePermissions } from "./devicePermissions.ts";
import { bootstrapMarketplaceDiscoveryPatterns } from "./marketplaceDiscoveryClient.ts";

/** Called once, when the window starts. */
export function start(): void {
  followDevicePermissions();
  void bootstrapMarketplaceDiscoveryPatterns();
}

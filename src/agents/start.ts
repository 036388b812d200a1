import { followDevicePermissions } from "./devicePermissions.ts";
import { bootstrapMarketplaceDiscoveryPatterns } from "./marketplaceDiscoveryClient.ts";

/** Once a window. */
export function start(): void {
  followDevicePermissions();
  void bootstrapMarketplaceDiscoveryPatterns();
}

import { bootLog, guardedInit, initLog, mainLog, timedLoad } from "./steps.ts";

/** Starts what runs behind every screen. The window opens without it when one of the modules does not load. */
export async function startBackgroundModules(): Promise<void> {
  try {
    mainLog.debug("开始后台加载运行时模块");
    const [, terminals, snapshots, marketplace, collaboration] = await Promise.all([
      timedLoad("draftsAggregatedExport", () => import("#src/services/draftsAggregatedExport.ts")),
      timedLoad("terminalPaneStatusStore", () => import("#src/code/terminalPaneStatusStore.ts")),
      timedLoad("snapshotManager", () => import("#src/code/snapshotManager.ts")),
      timedLoad("marketplaceDiscoveryClient", () => import("#src/agents/marketplaceDiscoveryClient.ts")),
      timedLoad("collabNetworkRecovery", () => import("#src/realtime/collabNetworkRecovery.ts")),
    ]);
    guardedInit(terminals.initPaneStatusListener, "PaneStatusListener");
    guardedInit(snapshots.initSnapshotManager, "SnapshotManager");
    guardedInit(collaboration.initCollabNetworkRecovery, "CollabNetworkRecovery");
    marketplace
      .bootstrapMarketplaceDiscoveryPatterns()
      .catch((error: unknown) => initLog.error("MarketplaceDiscoveryPatterns failed:", error));
  } catch (error) {
    bootLog.error("Runtime module init failed:", error);
  }
}

import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";
import { STUCK_CONNECTING_EVENT, type StuckConnectingDetail } from "./collab/stuckEvent.ts";

/**
 * When connections of collaborative documents keep getting stuck, the way out of this machine may be broken
 * rather than the server: then the host is asked to set its network up anew.
 */

const NETWORK_RECOVERY_STUCK_THRESHOLD = 3;
/** Every connection of the host pays for a recovery, so one has time to help before the next. */
const RECOVERY_INTERVAL_MS = 600_000;

const log = createLogger("CollabNetworkRecovery");

let stopListening: (() => void) | undefined;
let lastRequestAt = 0;

export function initCollabNetworkRecovery(): void {
  if (stopListening) return;
  const listener = (event: Event) => {
    const detail = (event as CustomEvent<Partial<StuckConnectingDetail> | null>).detail ?? {};
    if ((detail.watchdogTriggerCount ?? 0) >= NETWORK_RECOVERY_STUCK_THRESHOLD) void requestRecovery(detail);
  };
  window.addEventListener(STUCK_CONNECTING_EVENT, listener);
  stopListening = () => window.removeEventListener(STUCK_CONNECTING_EVENT, listener);
}

async function requestRecovery(detail: Partial<StuckConnectingDetail>): Promise<void> {
  if (Math.abs(Date.now() - lastRequestAt) < RECOVERY_INTERVAL_MS) return;
  lastRequestAt = Date.now();
  const network = norvane()?.network;
  if (!network?.recoverStack) return;

  const { documentName = "unknown", watchdogTriggerCount = 0 } = detail;
  try {
    const result = await network.recoverStack({
      reason: `collab_stuck_connecting:${documentName}:${watchdogTriggerCount}`,
    });
    log.warn("recover-stack requested", { documentName, watchdogTriggerCount, ...result });
  } catch (error) {
    log.error("recover-stack failed:", error);
  }
}

/** Parts of this module for its tests. */
export const __internal = {
  requestRecovery,
  resetThrottle(): void {
    lastRequestAt = 0;
  },
  dispose(): void {
    stopListening?.();
    stopListening = undefined;
  },
};

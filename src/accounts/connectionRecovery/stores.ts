import { useGatewayStatusStore } from "#src/realtime/gatewayStatus.ts";
import { delay } from "#src/services/flow.ts";
import { runResetActions } from "#src/services/resets.ts";
import { storeRecoveryRetryDelays } from "./constants.ts";
import { log } from "./log.ts";

/** Something may have changed without a word. True when all has been loaded anew, if need be after some more tries. */
export async function recoverStoresAfterGatewayReconnect(organizationId: string): Promise<boolean> {
  let failed = await runResetActions("reconnected", organizationId);
  for (const wait of storeRecoveryRetryDelays) {
    if (failed.length === 0) break;
    log.warn("not loaded anew:", failed);
    await delay(wait);
    if (useGatewayStatusStore.getState().status !== "ready") {
      log.warn("Agent Gateway disconnected during retry, aborting");
      return false;
    }
    failed = await runResetActions("reconnected", organizationId, failed);
  }
  if (failed.length === 0) log.info("all stores recovered successfully");
  else log.error("some stores failed to recover after all retries:", failed);
  return failed.length === 0;
}

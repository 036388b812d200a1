import { type ConnectionPhase, useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { useOrganizationStore } from "../organizationStore.ts";
import { RECOVERY_COOLDOWN_MS } from "./constants.ts";
import { log } from "./log.ts";
import { reconnectMessages } from "./messages.ts";
import { recoverStoresAfterGatewayReconnect } from "./stores.ts";

/** The first connection of a window follows these: there is nothing to recover yet. */
const BEFORE_FIRST_CONNECTION: readonly ConnectionPhase[] = ["idle", "connecting"];

/** Once the gateway is back, the stores come first, then the messages. */
export function followGatewayRecovery(): () => void {
  let isRunning = false;
  let recoveredAt = -Infinity;
  let postponed: ReturnType<typeof setTimeout> | undefined;

  async function recover(previous: ConnectionPhase): Promise<void> {
    const organizationId = accounts().organizationId();
    // a window that began in an interruption has given up its first list, and shows nothing until that is there
    if (!organizationId) return useOrganizationStore.getState().loadOrganizations();
    if (isRunning) return;
    // a clock that was set back tells nothing of how long ago it was
    const rest = RECOVERY_COOLDOWN_MS - Math.abs(Date.now() - recoveredAt);
    clearTimeout(postponed);
    if (rest > 0) {
      // what somebody opened during this interruption still waits for it
      postponed = setTimeout(() => isConnected() && void recover(previous), rest);
      return log.debug("postponing recovery (cooldown after successful recovery)");
    }

    log.info(`Agent Gateway recovered (${previous} → ready), starting recovery`);
    isRunning = true;
    try {
      if (await recoverStoresAfterGatewayReconnect(organizationId)) recoveredAt = Date.now();
    } finally {
      isRunning = false;
      reconnectMessages("triggering Centrifugo reconnect after Agent Gateway recovery");
    }
  }

  const end = useConnectionStateStore.subscribe(({ phase }, { phase: previous }) => {
    const isBack = phase === "connected" && previous !== phase;
    if (isBack && !BEFORE_FIRST_CONNECTION.includes(previous)) void recover(previous);
  });
  return () => {
    clearTimeout(postponed);
    end();
  };
}

const isConnected = () => useConnectionStateStore.getState().phase === "connected";

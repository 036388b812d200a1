/*
 * Checks the connections each time the page becomes visible: a gateway that is not ready is
 * reconnected, otherwise the messages get their turn and attention is announced. While a file
 * dialog is returning, the check is put off and then runs again from the start, visibility
 * included.
 */
import { reconnectGateway } from "#src/realtime/gateway.ts";
import { useGatewayStatusStore } from "#src/realtime/gatewayStatus.ts";
import { announceAttention } from "./attention.ts";
import { followFileDialogs } from "./fileDialogs.ts";
import { log } from "./log.ts";
import { reconnectMessages } from "./messages.ts";

/** Whoever looks at the window again should not have to wait for the next attempt. */
export function followVisibility(): () => void {
  const fileDialogs = followFileDialogs();
  let deferral: ReturnType<typeof setTimeout> | undefined;

  const check = () => {
    if (document.visibilityState !== "visible") return;
    const returnMs = fileDialogs.returnMs();
    if (returnMs > 0) {
      log.debug("page visible during native file picker return, defer connection freshness check");
      // At most one check waits: a further change to visible replaces it instead of adding
      // another.
      clearTimeout(deferral);
      deferral = setTimeout(check, returnMs);
    } else freshenConnections();
  };
  document.addEventListener("visibilitychange", check);
  return () => {
    document.removeEventListener("visibilitychange", check);
    clearTimeout(deferral);
    fileDialogs.end();
  };
}

function freshenConnections(): void {
  if (useGatewayStatusStore.getState().status !== "ready") {
    log.info("page visible + Agent Gateway not ready, attempting reconnect");
    return reconnectGateway();
  }
  reconnectMessages("page visible + Agent Gateway ready but Centrifugo disconnected, triggering reconnect");
  announceAttention();
}

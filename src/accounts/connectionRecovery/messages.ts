import { reconnectGateway } from "#src/realtime/gateway.ts";
import { useGatewayStatusStore } from "#src/realtime/gatewayStatus.ts";
import { reconnectCentrifugo } from "#src/realtime/imClient.ts";
import { useIMStatusStore } from "#src/realtime/imStatus.ts";
import { log } from "./log.ts";

/** Connects the messages between people anew, unless they are connected. */
export function reconnectMessages(reason: string): void {
  if (useIMStatusStore.getState().status === "connected") return;
  log.info(reason);
  reconnectCentrifugo().catch((error) => log.warn("Centrifugo reconnect failed:", error));
}

/** Once the messages are back, the way to the backend is open: the gateway need not wait for its next attempt. */
export function followMessagesRecovery(): () => void {
  return useIMStatusStore.subscribe(({ status }, before) => {
    const isBack = status === "connected" && before.status !== status;
    if (isBack && useGatewayStatusStore.getState().status !== "ready") reconnectGateway();
  });
}

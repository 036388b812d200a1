/*
 * Starts a new Centrifugo connection without making the caller wait, and logs a failure instead of
 * passing it on.
 */
import { reconnectCentrifugo } from "../imClient.ts";
import { useIMStatusStore } from "../imStatus.ts";
import { log } from "./log.ts";

/** Unless they are connected. */
export function reconnectMessages(reason: string): void {
  if (useIMStatusStore.getState().status === "connected") return;
  log.info(reason);
  reconnectCentrifugo().catch((error) => log.warn("Centrifugo reconnect failed:", error));
}

/*
 * Turns the browser's online and offline events into a flag in the connection store, and into one
 * delayed reconnect. The flag changes at once, while the reconnect waits until no further online
 * event has come for three seconds.
 */
import { useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { reconnectGateway } from "#src/realtime/gateway.ts";
import { useDeviceStore } from "../deviceStore.ts";
import { announceAttention } from "./attention.ts";
import { NETWORK_STABLE_MS } from "./constants.ts";
import { log } from "./log.ts";

/** Connects again once the network has stayed for a moment. */
export function followNetwork(): () => void {
  const { setNetworkOnline } = useConnectionStateStore.getState();
  let stability: ReturnType<typeof setTimeout> | undefined;

  const onOnline = () => {
    log.info("network online detected");
    setNetworkOnline(true);
    // Starts the wait again: events at 0 and 2 seconds lead to one reconnect, at 5 seconds.
    clearTimeout(stability);
    stability = setTimeout(reconnectIfOnline, NETWORK_STABLE_MS);
  };
  const onOffline = () => {
    log.info("network offline detected");
    setNetworkOnline(false);
  };
  window.addEventListener("online", onOnline);
  window.addEventListener("offline", onOffline);
  return () => {
    window.removeEventListener("online", onOnline);
    window.removeEventListener("offline", onOffline);
    clearTimeout(stability);
  };
}

function reconnectIfOnline(): void {
  // Going offline leaves the timer running, so this check is what stops the reconnect then.
  if (!navigator.onLine) return;
  log.info("network stable, attempting gateway reconnect");
  reconnectGateway();
  void useDeviceStore.getState().registerDevice();
  announceAttention();
}

import { DEVICE_EVENT } from "#protocol/api/device.ts";
import type { GatewayMessage } from "#protocol/gateway.ts";
import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { ACCOUNT_DEVICES_KEY } from "../accountDevices.ts";
import { sendBeat, sendPlainBeat } from "./beat.ts";
import { LISTENER_RETRY } from "./constants.ts";
import { log } from "./log.ts";
import type { DeviceStore } from "./state.ts";
import { applyStatusEvent, type DeviceStatusEvent } from "./statusEvent.ts";

let isStarted = false;
let failures = 0;

type PresenceListener = (event: DeviceStatusEvent) => void;
const presenceListeners = new Set<PresenceListener>();

/** Told when another of the user's devices has come, gone or begun to work. */
export function onDevicePresenceChange(listener: PresenceListener): Unsubscribe {
  presenceListeners.add(listener);
  return () => presenceListeners.delete(listener);
}

/** Keeps the devices as the gateway tells of them, for as long as the page lives. */
export function startDeviceListener(store: DeviceStore): void {
  if (isStarted) return;
  isStarted = true;
  try {
    const gateway = getGateway();
    gateway.on(DEVICE_EVENT.DEVICE_STATUS, (_payload, message) => receiveStatus(store, message));
    gateway.onReconnectedEvent(() => void reportBack(store));
    failures = 0;
    log.info("Global WS listener started");
  } catch (error) {
    isStarted = false;
    retryLater(store, error);
  }
}

function retryLater(store: DeviceStore, error: unknown): void {
  failures++;
  if (failures > LISTENER_RETRY.attempts)
    return log.error("WS listener init failed, max retries reached:", error);
  const delay = Math.min(failures * LISTENER_RETRY.stepMs, LISTENER_RETRY.limitMs);
  setTimeout(() => startDeviceListener(store), delay);
}

function receiveStatus({ getState, setState }: DeviceStore, message: GatewayMessage): void {
  // the account's own list shows more than this one, and asks the server for it
  void queryClient.invalidateQueries({ queryKey: ACCOUNT_DEVICES_KEY });
  const { userId, organizationId } = accounts();
  const outcome = applyStatusEvent(getState(), message, {
    userId: userId(),
    organizationId: organizationId(),
  });
  if (outcome.kind === "reload") void getState().loadDevices(outcome.organizationId);
  if (outcome.kind !== "change") return;
  const event = message.payload as unknown as DeviceStatusEvent;
  // whoever sits at a device hears of its own outage only when it is over
  if (outcome.hasNewStatus && event.device_id !== getState().currentDevice?.id)
    for (const listener of presenceListeners) listener(event);
  setState(outcome.known);
}

/** Reports this installation back: while the connection was gone, the server may have taken it for offline. */
async function reportBack({ getState }: DeviceStore): Promise<void> {
  const { registered, currentDevice, registerDevice } = getState();
  if (!registered || !currentDevice) return void (await registerDevice());
  const { fingerprint } = currentDevice;
  await sendBeat(fingerprint)
    .catch(() => sendPlainBeat(fingerprint))
    .catch((error) => log.error("Heartbeat after WS reconnect failed:", error));
}

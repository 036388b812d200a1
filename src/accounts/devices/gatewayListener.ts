import type { DeviceUnboundPayload } from "#protocol/api/device.ts";
import { GATEWAY_MESSAGE, type GatewayMessage } from "#protocol/gateway.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { loadTexts } from "#src/services/i18n.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { ACCOUNT_DEVICES_KEY } from "../accountDevices.ts";
import { sendBeat, sendPlainBeat } from "./beat.ts";
import { LISTENER_RETRY } from "./constants.ts";
import { log } from "./log.ts";
import type { DeviceStore } from "./state.ts";
import { applyStatusEvent, type DeviceStatusEvent } from "./statusEvent.ts";

let isStarted = false;
let failures = 0;

/** Keeps the devices as the gateway tells of them, for as long as the page lives. */
export function startDeviceListener(store: DeviceStore): void {
  if (isStarted) return;
  isStarted = true;
  try {
    const gateway = getGateway();
    gateway.addListener((message) => receive(store, message));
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

function receive(store: DeviceStore, message: GatewayMessage): void {
  if (message.type === GATEWAY_MESSAGE.DEVICE_UNBOUND) void releaseAgent(store, message);
  if (message.type === GATEWAY_MESSAGE.DEVICE_STATUS) receiveStatus(store, message);
}

/** Another device has taken over an agent that worked here. */
async function releaseAgent({ getState }: DeviceStore, { payload }: GatewayMessage): Promise<void> {
  const { device_id: deviceId, agent_id: agentId } = (payload ?? {}) as Partial<DeviceUnboundPayload>;
  if (!agentId || !deviceId || deviceId !== getState().currentDevice?.id) return;
  const { useSpaceStore } = await import("#src/spaces/useSpaceStore.ts");
  const { spaces, loadAgent, refreshSpace } = useSpaceStore.getState();
  const space = spaces.find(({ agent_id }) => agent_id === agentId);
  await Promise.all([loadAgent(agentId, { force: true }), space && refreshSpace(space.id)]);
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
  if (outcome.hasNewStatus && event.device_id !== getState().currentDevice?.id) void tellUser(event);
  setState(outcome.known);
}

async function tellUser(event: DeviceStatusEvent): Promise<void> {
  await loadTexts(["space"]);
  const { notifyDevicePresenceChange } = await import("#src/notifications/devicePresence.ts");
  notifyDevicePresenceChange(event);
}

/** While the connection was gone, the server may have taken this installation for offline. */
async function reportBack({ getState }: DeviceStore): Promise<void> {
  const { registered, currentDevice, registerDevice } = getState();
  if (!registered || !currentDevice) return void (await registerDevice());
  const { fingerprint } = currentDevice;
  await sendBeat(fingerprint)
    .catch(() => sendPlainBeat(fingerprint))
    .catch((error) => log.error("Heartbeat after WS reconnect failed:", error));
}

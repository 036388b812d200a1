import { DEVICE_HEARTBEAT_SECONDS } from "#protocol/api/device.ts";
import { ApiError } from "#src/services/api.ts";
import { getApiAccessToken } from "#src/services/apiAdapter.ts";
import { getDeviceFingerprint } from "#src/services/deviceIdentity.ts";
import { sendBeat } from "./devices/beat.ts";
import { log } from "./devices/log.ts";
import { greetOtherWindows, leaveOtherWindows } from "./devices/otherWindows.ts";
import { DeviceApi } from "./deviceApi.ts";
import { useDeviceStore } from "./deviceStore.ts";

export { isLastWindow } from "./devices/otherWindows.ts";

declare global {
  interface Window {
    /** Called by a host that closes the window without letting the page know. */
    __norvane_report_offline?: () => void;
  }
}

let timer: ReturnType<typeof setInterval> | undefined;
/** The token, at hand for the moment in which the page goes away and can't ask for it any more. */
let accessToken: string | null = null;

/** Shows the server that this installation is there, from now until the end of the window. */
export function startDeviceHeartbeat(): void {
  stopDeviceHeartbeat();
  const own = setInterval(() => void beat(own), DEVICE_HEARTBEAT_SECONDS * 1_000);
  timer = own;
  void rememberToken(own).then(() => beat(own));
  reportWhenWindowCloses();
}

export function stopDeviceHeartbeat(): void {
  clearInterval(timer);
  timer = undefined;
  accessToken = null;
}

/** Says that this device goes. Needs no answer, so that it can be a page's last word. */
export function reportThisDeviceOffline(token: string | null): void {
  const fingerprint = getDeviceFingerprint();
  if (fingerprint && token) DeviceApi.reportOfflineSync(fingerprint, token);
}

async function beat(own: typeof timer): Promise<void> {
  const fingerprint = getDeviceFingerprint();
  if (!fingerprint) return;
  try {
    await sendBeat(fingerprint);
  } catch (error) {
    log.warn("Heartbeat failed:", (error as Error).message);
    // somebody has removed this device from the account, though the account is still signed in here
    if (own === timer && error instanceof ApiError && error.status === 404)
      await useDeviceStore.getState().registerDevice();
  }
  await rememberToken(own);
}

async function rememberToken(own: typeof timer): Promise<void> {
  const token = await getApiAccessToken();
  // the heartbeat may have stopped meanwhile, with its user
  if (own === timer) accessToken = token;
}

function reportWhenWindowCloses(): void {
  if (window.__norvane_report_offline) return;
  const report = () => {
    if (leaveOtherWindows()) reportThisDeviceOffline(accessToken);
  };
  window.__norvane_report_offline = report;
  // browsers no longer promise an "unload"
  window.addEventListener("pagehide", report);
  greetOtherWindows();
}

import { DeviceApi } from "../deviceApi.ts";
import { DESKTOP_CAPABILITIES } from "./constants.ts";
import { readHostSnapshot } from "./thisInstallation.ts";

/** One sign of life of this installation, with what runs on it where the host says so. */
export async function sendBeat(fingerprint: string): Promise<void> {
  const snapshot = await readHostSnapshot().catch(() => undefined);
  const systemInfo = snapshot && { host_runtime_snapshot: snapshot };
  await DeviceApi.heartbeat(fingerprint, DESKTOP_CAPABILITIES, systemInfo);
}

/** Sends as short a sign of life as possible, for a server that refused the whole one. */
export const sendPlainBeat = (fingerprint: string) => DeviceApi.heartbeat(fingerprint, DESKTOP_CAPABILITIES);

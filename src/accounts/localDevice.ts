import type { Device } from "./deviceStore.ts";

type Named = Pick<Device, "id" | "fingerprint">;

/**
 * Whether a device is this installation. It may have been registered under another id before, which its
 * fingerprint then shows.
 */
export function isLocalControlDevice(
  deviceId: string | null | undefined,
  currentDevice: Named | null,
  devices: readonly Named[] = [],
): boolean {
  if (!deviceId || !currentDevice) return false;
  if (deviceId === currentDevice.id) return true;
  const device = devices.find(({ id }) => id === deviceId);
  return Boolean(device?.fingerprint) && device?.fingerprint === currentDevice.fingerprint;
}

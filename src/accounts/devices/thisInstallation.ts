import type { DeviceOsInfo, RegisterDeviceRequest } from "#protocol/api/device.ts";
import { norvane } from "#src/bridge/host.ts";
import { buildEnvironment } from "#src/services/buildEnvironment.ts";
import { DESKTOP_CAPABILITIES } from "./constants.ts";

/** This installation as its host describes it. */
export async function describeInstallation(): Promise<RegisterDeviceRequest> {
  const identity = await readIdentity();
  return {
    fingerprint: identity.fingerprint,
    name: identity.name,
    device_type: "desktop",
    os_info: { platform: identity.platform, arch: identity.arch, version: identity.osVersion },
    capabilities: DESKTOP_CAPABILITIES,
    app_version: buildEnvironment.BUILD_APP_VERSION,
  };
}

/** What runs here now, for whoever looks for the reason of a fault on this device. */
export async function readHostSnapshot(): Promise<DeviceOsInfo> {
  const { os_info, app_version } = await describeInstallation();
  return { ...os_info, app_version };
}

async function readIdentity() {
  const identity = await norvane()?.desktop?.getDeviceIdentity?.();
  if (!identity) throw new Error("The host does not say which installation this is");
  return identity;
}

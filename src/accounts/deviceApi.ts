import {
  type BindSpaceDeviceRequest,
  DEVICE,
  type DeviceList,
  type DeviceRecord,
  type InstallToken,
  type OfflineRequest,
  type RegisterDeviceRequest,
  type SpaceDeviceBinding,
  type UpdateDeviceRequest,
} from "#protocol/api/device.ts";
import { apiService } from "#src/services/api.ts";
import { API_CONFIG, joinApiUrl } from "#src/services/apiConfig.ts";

const INSTALL_TOKEN_MINUTES = 60;

/** The user's devices on the server. */
export const DeviceApi = {
  register: (installation: RegisterDeviceRequest): Promise<DeviceRecord> =>
    apiService.call(DEVICE.REGISTER, { body: installation }),

  async heartbeat(
    fingerprint: string,
    capabilities?: string[],
    system_info?: Record<string, unknown>,
  ): Promise<void> {
    await apiService.call(DEVICE.HEARTBEAT, { body: { fingerprint, capabilities, system_info } });
  },

  /** Reports a page that is going away: it can neither wait nor send headers, so the token travels in the body. */
  reportOfflineSync(fingerprint: string, accessToken: string): void {
    const body = JSON.stringify({ fingerprint, _token: accessToken } satisfies OfflineRequest);
    const url = joinApiUrl(API_CONFIG.baseURL, DEVICE.OFFLINE);
    if (!sendBeacon(url, body)) sendAndWait(url, body);
  },

  listDevices: (organizationId?: string): Promise<DeviceList> =>
    apiService.call(DEVICE.LIST, { query: { organization_id: organizationId } }),

  updateDevice: (deviceId: string, changes: UpdateDeviceRequest): Promise<DeviceRecord> =>
    apiService.call(DEVICE.UPDATE(deviceId), { method: "PATCH", body: changes }),

  async deleteDevice(deviceId: string): Promise<void> {
    await apiService.call(DEVICE.DELETE(deviceId), { method: "DELETE" });
  },

  createInstallToken: (
    organization_id: string,
    device_name: string,
    expires_minutes = INSTALL_TOKEN_MINUTES,
  ): Promise<InstallToken> =>
    apiService.call(DEVICE.INSTALL_TOKEN, { body: { organization_id, device_name, expires_minutes } }),

  /**
   * Moves a space to a device. It fails when the space has another version or device by now than expected;
   * `recoverOfflineBinding` takes it over from a device that is offline.
   */
  bindSpaceDevice: (
    spaceId: string,
    deviceId: string,
    expectedVersion?: number,
    recoverOfflineBinding = false,
    expectedDeviceId?: string,
    folder: Pick<BindSpaceDeviceRequest, "working_dir" | "working_dir_type"> = {},
  ): Promise<SpaceDeviceBinding> =>
    apiService.call(DEVICE.BIND_SPACE(spaceId), {
      method: "PATCH",
      body: {
        device_id: deviceId,
        ...(expectedVersion !== undefined && { expected_version: expectedVersion }),
        ...(recoverOfflineBinding && { recover_offline_binding: true }),
        ...(expectedDeviceId && { expected_device_id: expectedDeviceId }),
        ...folder,
      },
    }),
};

function sendBeacon(url: string, json: string): boolean {
  try {
    return navigator.sendBeacon(url, new Blob([json], { type: "application/json" }));
  } catch {
    return false;
  }
}

function sendAndWait(url: string, json: string): void {
  try {
    const post = new XMLHttpRequest();
    post.open("POST", url, false);
    post.setRequestHeader("Content-Type", "application/json");
    post.send(json);
  } catch {
    // the server notices by itself when the heartbeats stop
  }
}

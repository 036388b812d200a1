import {
  type BindSpaceDeviceRequest,
  DEVICE,
  type DeviceList,
  type DeviceRecord,
  type HeartbeatRequest,
  type InstallToken,
  type InstallTokenRequest,
  type OfflineRequest,
  type RegisterDeviceRequest,
  type SpaceDeviceBinding,
  type UpdateDeviceRequest,
} from "#protocol/api/device.ts";
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import { withQuery } from "#protocol/api/path.ts";
import { norvane } from "#src/bridge/host.ts";
import { apiAdapterRequest, requestTo } from "#src/services/apiAdapter.ts";
import { API_CONFIG, joinApiUrl } from "#src/services/apiConfig.ts";
import { getAuthHeaders } from "#src/services/authenticatedRequest.ts";
import i18n from "#src/services/i18n.ts";
import { requestJsonWithAuth } from "#src/services/jsonRequest.ts";

const INSTALL_TOKEN_MINUTES = 60;

/** The user's devices on the server. */
export const DeviceApi = {
  async register(installation: RegisterDeviceRequest): Promise<DeviceRecord> {
    const device = await request<DeviceRecord>("POST", DEVICE.REGISTER, installation);
    if (!device) throw new Error("[Device] The registration was answered without a device");
    return device;
  },

  async heartbeat(
    fingerprint: string,
    capabilities?: string[],
    systemInfo?: Record<string, unknown>,
  ): Promise<void> {
    const beat: HeartbeatRequest = {
      fingerprint,
      ...(capabilities && { capabilities }),
      ...(systemInfo && { system_info: systemInfo }),
    };
    await request("POST", DEVICE.HEARTBEAT, beat);
  },

  async reportOffline(fingerprint: string): Promise<void> {
    const send = norvane()?.apiRequest ?? apiAdapterRequest;
    const body: OfflineRequest = { fingerprint };
    const request = requestTo(DEVICE.OFFLINE, { method: "POST", body });
    await send({ ...request, headers: { ...request.headers, ...(await getAuthHeaders()) } });
  },

  /** For a page that is going away: it can neither wait nor send headers, so the token travels in the body. */
  reportOfflineSync(fingerprint: string, accessToken: string): void {
    const body = JSON.stringify({ fingerprint, _token: accessToken } satisfies OfflineRequest);
    const url = joinApiUrl(API_CONFIG.baseURL, DEVICE.OFFLINE);
    if (!sendBeacon(url, body)) sendAndWait(url, body);
  },

  async listDevices(organizationId?: string): Promise<DeviceList> {
    const path = withQuery(DEVICE.LIST, { organization_id: organizationId });
    return (await request<DeviceList>("GET", path)) ?? { devices: [], total: 0 };
  },

  async updateDevice(deviceId: string, changes: UpdateDeviceRequest): Promise<DeviceRecord> {
    const device = await request<DeviceRecord>("PATCH", DEVICE.UPDATE(deviceId), changes);
    if (device) return device;
    throw deviceError(
      i18n.t("common:errors.deviceUpdateInvalidResponse", "设备更新失败：服务器返回的数据无效"),
    );
  },

  async deleteDevice(deviceId: string): Promise<void> {
    await request("DELETE", DEVICE.DELETE(deviceId));
  },

  async createInstallToken(
    organizationId: string,
    deviceName: string,
    expiresMinutes = INSTALL_TOKEN_MINUTES,
  ): Promise<InstallToken> {
    const token = await request<InstallToken>("POST", DEVICE.INSTALL_TOKEN, {
      organization_id: organizationId,
      device_name: deviceName,
      expires_minutes: expiresMinutes,
    } satisfies InstallTokenRequest);
    if (token) return token;
    throw deviceError(i18n.t("common:errors.deviceInstallTokenFailed", "安装令牌创建失败"));
  },

  /**
   * Moves a space to a device. It fails when the space has another version or device by now than expected;
   * `recoverOfflineBinding` takes it over from a device that is offline.
   */
  bindSpaceDevice(
    spaceId: string,
    deviceId: string,
    expectedVersion?: number,
    recoverOfflineBinding = false,
    expectedDeviceId?: string,
  ): Promise<SpaceDeviceBinding | null> {
    return request<SpaceDeviceBinding>("PATCH", DEVICE.BIND_SPACE(spaceId), {
      device_id: deviceId,
      ...(expectedVersion !== undefined && { expected_version: expectedVersion }),
      ...(recoverOfflineBinding && { recover_offline_binding: true }),
      ...(expectedDeviceId && { expected_device_id: expectedDeviceId }),
    } satisfies BindSpaceDeviceRequest);
  },
};

async function request<Data>(method: string, path: string, body?: object): Promise<Data | null> {
  const answer = await requestJsonWithAuth(requestTo(path, { method, body }));
  return (answer.data as ApiEnvelope<Data> | null)?.data ?? null;
}

const deviceError = (reason: string) => new Error(`[Device] ${reason}`);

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

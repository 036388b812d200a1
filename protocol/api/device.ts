/** Devices: the installations on which an account works. */
const DEVICES = "/devices";
const one = (deviceId: string) => `${DEVICES}/${encodeURIComponent(deviceId)}`;

export const DEVICE = {
  LIST: DEVICES,
  REGISTER: `${DEVICES}/register`,
  HEARTBEAT: `${DEVICES}/heartbeat`,
  OFFLINE: `${DEVICES}/offline`,
  INSTALL_TOKEN: `${DEVICES}/install-token`,
  UPDATE: one,
  DELETE: one,
  BIND_SPACE: (spaceId: string) => `/spaces/${encodeURIComponent(spaceId)}/device`,
} as const;

/** All installations of the account, across organisations, as the device control service sees them. */
export const DEVICE_CONTROL_LIST = "/daemon-control/v1/devices";

export type DeviceStatus = "online" | "busy" | "offline";

export interface DeviceRecord {
  id: string;
  organization_id: string;
  user_id: string;
  name: string;
  device_type: "desktop" | "daemon" | "mobile" | "iot" | "sandbox";
  role: "control" | "data";
  fingerprint: string;
  os_info: Record<string, unknown>;
  capabilities: string[];
  status: DeviceStatus;
  created_at: string;
  updated_at: string;
}

export interface RegisterDeviceRequest {
  fingerprint: string;
  name: string;
  device_type: DeviceRecord["device_type"];
  organization_id?: string;
  os_info: Record<string, unknown>;
  capabilities: string[];
  app_version: string;
}

export interface AccountDeviceRecord {
  device_id: string;
  installation_id: string;
  name: string;
  kind: "desktop" | "daemon" | "mobile" | "sandbox";
  os: string;
  arch: string;
  app_version: string;
  roles: string[];
  control_state: string;
  presence: { state: "online" | "offline"; last_seen_at?: string; connected_at?: string };
}

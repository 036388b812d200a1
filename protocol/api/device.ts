import type { CallElsewhere } from "../agent/elsewhere.ts";
import type { Asker, ModelParamOverrides } from "../agent/operations.ts";
import type { LoginResult } from "./auth.ts";
import type { FolderOrder, FolderQueries, FolderQueryRequest } from "./folderQuery.ts";
import type { AgentReplyOrder } from "./im.ts";
import { get, patch, path, post, remove } from "./path.ts";
import type { ContinueOrder, SendFileOrder, TaskFiles, TaskFilesOrder } from "./taskFile.ts";
import type { AutomationOrder, AutomationStarted, AutomationStop } from "./tracker.ts";
import type { CreateWorkspaceRequest } from "./workspace.ts";

/** Devices: the installations on which an account works. */
export const DEVICE = {
  /** `organization_id` leaves out devices that belong to other organisations. */
  LIST: get<DeviceList, { organization_id?: string | undefined }>`/devices`,
  /** Registers an installation; doing it again updates it. */
  REGISTER: post<RegisteredDevice, RegisterDeviceRequest>`/devices/register`,
  HEARTBEAT: post<null, HeartbeatRequest>`/devices/heartbeat`,
  OFFLINE: post<null, OfflineRequest>`/devices/offline`,
  INSTALL_TOKEN: post<InstallToken, InstallTokenRequest>`/devices/install-token`,
  UPDATE: (deviceId: string) => patch<DeviceRecord, UpdateDeviceRequest>`/devices/${deviceId}`,
  DELETE: (deviceId: string) => remove`/devices/${deviceId}`,
  /** By the device's own host: a stream of events, each a `DeviceOrder`. */
  ORDERS: (deviceId: string) => path`/devices/${deviceId}/orders`,
  ANSWER_ORDER: (deviceId: string, orderId: string) =>
    post<null, OrderAnswer>`/devices/${deviceId}/orders/${orderId}`,
  /** Looks into the folder of a workspace, wherever that lies. */
  QUERY: post<FolderQueries[keyof FolderQueries]["answer"], FolderQueryRequest>`/context/devices/query`,
  BIND_SPACE: (spaceId: string) =>
    patch<SpaceDeviceBinding, BindSpaceDeviceRequest>`/spaces/${spaceId}/device`,
} as const;

/** What a device can be asked to do, by its kind. Its host judges each order by its own rules. */
export interface DeviceOrders {
  "agent.reply": { input: AgentReplyOrder; answer: null };
  /** Has the device stop an agent's answer, as nobody waits for it any more. */
  "agent.reply.stop": { input: { message_ref: string }; answer: null };
  "automation.run": { input: AutomationOrder; answer: AutomationStarted };
  "automation.stop": { input: AutomationStop; answer: null };
  /** Something was taken out of these conversations, which may lie on the device. */
  "chat.refresh": { input: { sessions: StandingSession[] }; answer: null };
  "chat.call": { input: ChatOrder; answer: unknown };
  /** What goes on by itself in these conversations, where no agent is at work. */
  "chat.left_work": { input: { session_ids: string[]; ends: boolean }; answer: { names: string[] } };
  /** The workspace of these conversations has gone to another device. */
  "chat.follow_workspace": { input: { session_ids: string[] }; answer: null };
  "task.files": { input: TaskFilesOrder; answer: TaskFiles };
  "task.send_file": { input: SendFileOrder; answer: { version: string; size_bytes: number } };
  "task.continue": { input: ContinueOrder; answer: { session_id: string } };
  "folder.query": { input: FolderOrder; answer: FolderQueries[keyof FolderQueries]["answer"] };
}

interface StandingSession {
  organization_id: string;
  session_id: string;
  revision: number;
}

/**
 * An order by which a device's own person, from another of their devices, or a colleague in a shared task wants
 * something of an agent there.
 */
export interface ChatOrder {
  organization_id: string;
  session_id: string;
  /** How the session's model shall think. */
  overrides: ModelParamOverrides | null;
  call: CallElsewhere;
  /** The colleague, who may only write, and answer the agent's questions. */
  asker?: Asker;
}

export type OrderKind = keyof DeviceOrders;

export interface DeviceOrder<Kind extends OrderKind = OrderKind> {
  id: string;
  kind: Kind;
  input: DeviceOrders[Kind]["input"];
}

/** `message` is for people. */
export type OrderAnswer = { answer: unknown } | { code: string; message: string };

/** Gateway messages about devices. */
export const DEVICE_EVENT = {
  DEVICE_STATUS: "device.status",
  DEVICE_UNBOUND: "device.unbound",
} as const;

/** All installations of the account, across organisations, as the device control service sees them. */
export const DEVICE_CONTROL_LIST = get<{ items: AccountDeviceRecord[] }>`/daemon-control/v1/devices`;

/** Seconds between heartbeats. A device that misses three of them counts as offline. */
export const DEVICE_HEARTBEAT_SECONDS = 30;

export type DeviceStatus = "online" | "busy" | "offline";

export interface DeviceRecord {
  id: string;
  organization_id: string;
  user_id: string;
  name: string;
  device_type: "desktop" | "daemon" | "mobile" | "iot" | "sandbox";
  role: "control" | "data";
  fingerprint: string;
  os_info: DeviceOsInfo;
  capabilities: string[];
  status: DeviceStatus;
  last_seen_at?: string;
  created_at: string;
  updated_at: string;
}

export interface DeviceOsInfo {
  /** The system as Node names it: "darwin", "win32", "linux". */
  platform?: string;
  arch?: string;
  version?: string;
  [field: string]: unknown;
}

export interface RegisterDeviceRequest {
  /** A token in place of a signed-in account, see `InstallToken`; the answer then carries `session`. */
  install_token?: string;
  fingerprint: string;
  name: string;
  device_type: DeviceRecord["device_type"];
  organization_id?: string;
  os_info: DeviceOsInfo;
  capabilities: string[];
  app_version: string;
}

/** `session` signs a machine in that registered with an install token. */
export type RegisteredDevice = DeviceRecord & { session?: LoginResult };

export interface DeviceList {
  devices: DeviceRecord[];
  total: number;
}

export interface HeartbeatRequest {
  fingerprint: string;
  capabilities?: string[] | undefined;
  system_info?: Record<string, unknown> | undefined;
}

export interface OfflineRequest {
  fingerprint: string;
  /** The access token, for a page that is going away and can send no headers. */
  _token?: string;
}

export type UpdateDeviceRequest = Partial<Pick<DeviceRecord, "name" | "role" | "capabilities">>;

export interface InstallTokenRequest {
  organization_id: string;
  device_name: string;
  expires_minutes: number;
}

/** Registers one further installation without a password: it is sent as `install_token`. */
export interface InstallToken {
  token: string;
  organization_id: string;
  device_name: string;
  expires_at: string;
}

export interface BindSpaceDeviceRequest {
  device_id: string;
  expected_version?: number;
  /** Whether to take the space over from a device that is offline. */
  recover_offline_binding?: boolean;
  expected_device_id?: string;
  /** The folder in which the space works there; one of the same path when missing. */
  working_dir?: string;
  working_dir_type?: CreateWorkspaceRequest["working_dir_type"];
}

export interface SpaceDeviceBinding {
  space_id: string;
  device_id: string;
  version: number;
}

export type DeviceErrorCode =
  | "DEVICE_NOT_FOUND"
  | "INSTALL_TOKEN_INVALID"
  | "DEVICE_ONLINE"
  | "DEVICE_OFFLINE"
  | "TASK_TIMEOUT"
  | "VERSION_CONFLICT";

export interface DeviceStatusPayload {
  device_id: string;
  user_id: string;
  name: string;
  status: DeviceStatus;
  capabilities: string[];
  role: DeviceRecord["role"];
  device_type: DeviceRecord["device_type"];
  fingerprint: string;
}

export interface DeviceUnboundPayload {
  device_id: string;
  agent_id: string;
}

export interface AccountDeviceRecord {
  device_id: string;
  installation_id: string;
  name: string;
  /** "electron" is the desktop application, whatever draws its windows. */
  kind: "electron" | "daemon" | "mobile" | "sandbox";
  os: string;
  arch: string;
  app_version: string;
  roles: string[];
  control_state: string;
  presence: { state: "online" | "offline"; last_seen_at?: string; connected_at?: string };
}

/*
 * Works out what a gateway event means for the known devices and leaves acting on it to the
 * caller, who stores the change or starts the reload. A device found in the list goes through
 * `changeDevice`, any other through `addDevice`. Records are copied, not altered, so the state
 * passed in stays as it was.
 */
import type { DeviceRecord, DeviceStatusPayload } from "#protocol/api/device.ts";
import type { GatewayMessage } from "#protocol/gateway.ts";
import { ACCOUNT_WIDE_DEVICE_TYPES } from "./constants.ts";

export interface KnownDevices {
  devices: readonly DeviceRecord[];
  /** The record of this installation; null until it is registered. */
  currentDevice: DeviceRecord | null;
}

/** Other servers and older devices leave out what they don't know. */
export type DeviceStatusEvent = Pick<DeviceStatusPayload, "device_id" | "status"> &
  Partial<DeviceStatusPayload>;

interface Listener {
  userId: string | null;
  organizationId: string | null;
}

/**
 * `hasNewStatus` is true only when a known device's status differs; a new name or role alone, or
 * an added device, leaves it false.
 */
type Outcome =
  | { kind: "nothing" }
  | { kind: "change"; known: KnownDevices; hasNewStatus: boolean }
  /** Somebody's device of which the event says too little. */
  | { kind: "reload"; organizationId: string };

const NOTHING: Outcome = { kind: "nothing" };

/** Whether a device can be reached, at work or not. */
export const isOnlineDeviceStatus = (status: string): boolean => status === "online" || status === "busy";

/** What a device's news changes in the list of the devices. */
export function applyStatusEvent(known: KnownDevices, message: GatewayMessage, listener: Listener): Outcome {
  const event = message.payload as unknown as DeviceStatusEvent | undefined;
  if (!event?.device_id) return NOTHING;
  const device = known.devices.find(({ id }) => id === event.device_id);
  return device
    ? changeDevice(known, device, event, message.organization_id)
    : addDevice(known, event, message.organization_id, listener);
}

function changeDevice(
  known: KnownDevices,
  device: DeviceRecord,
  event: DeviceStatusEvent,
  organizationId: string | undefined,
): Outcome {
  // Only two named organisations can differ: for a daemon of o1, a message from o2 is dropped,
  // while one without an organisation passes.
  const isOfOtherOrganization =
    !isAccountWide(device.device_type) &&
    Boolean(device.organization_id && organizationId) &&
    device.organization_id !== organizationId;
  if (isOfOtherOrganization) return NOTHING;

  const { status, name = device.name, role = device.role, capabilities = device.capabilities } = event;
  const hasNewStatus = status !== device.status;
  // Returning here spares the store an update when an event repeats what is known.
  if (!hasNewStatus && name === device.name && role === device.role) return NOTHING;

  // Serves the list and `currentDevice` alike; null and the records of other devices come back as
  // the same object.
  const update = <Known extends DeviceRecord | null>(other: Known): Known =>
    other?.id === device.id ? { ...other, status, name, role, capabilities } : other;
  return {
    kind: "change",
    known: { devices: known.devices.map(update), currentDevice: update(known.currentDevice) },
    hasNewStatus,
  };
}

function addDevice(
  known: KnownDevices,
  event: DeviceStatusEvent,
  organizationId: string | undefined,
  listener: Listener,
): Outcome {
  if (!isOnlineDeviceStatus(event.status)) return NOTHING;
  // Has to precede the owner check, which an event without a user would fail.
  if (!event.user_id) return organizationId ? { kind: "reload", organizationId } : NOTHING;
  if (event.user_id !== listener.userId) return NOTHING;

  // A message without an organisation never counts as here, so then only an account-wide type gets
  // in.
  const isHere = Boolean(organizationId) && organizationId === listener.organizationId;
  if (!isHere && !isAccountWide(event.device_type)) return NOTHING;
  const devices = [recordOf(event, organizationId), ...known.devices];
  return { kind: "change", known: { ...known, devices }, hasNewStatus: false };
}

/**
 * Completes the record from defaults until a load replaces the list. Both times are those of
 * arrival by the local clock. Without a role, a `mobile` becomes `data`; without a type as well,
 * the device is a `desktop` with `control`.
 */
function recordOf(event: DeviceStatusEvent, organizationId = ""): DeviceRecord {
  const { device_type = "desktop", user_id = "", name = "", fingerprint = "", capabilities = [] } = event;
  const now = new Date().toISOString();
  return {
    id: event.device_id,
    organization_id: organizationId,
    user_id,
    name,
    device_type,
    role: event.role ?? (device_type === "mobile" || device_type === "iot" ? "data" : "control"),
    fingerprint,
    os_info: {},
    capabilities,
    status: event.status,
    created_at: now,
    updated_at: now,
  };
}

/**
 * An absent type is not account-wide, even though `recordOf` would enter it as `desktop`.
 */
const isAccountWide = (type: DeviceRecord["device_type"] | undefined) =>
  type !== undefined && ACCOUNT_WIDE_DEVICE_TYPES.includes(type);

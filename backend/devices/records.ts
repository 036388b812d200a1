/*
 * Turns stored device rows into the two shapes the API shows, and finds a row for its owner. The
 * record keeps the row's fields and parses its JSON columns; the account's entry is built on that
 * and reduces type, role and status to its own terms.
 */
import type { AccountDeviceRecord, DeviceRecord } from "#protocol/api/device.ts";
import type { Database } from "../core/database.ts";

/**
 * `os_info` and `capabilities` hold JSON text, so writers must stringify them and readers parse
 * them.
 */
export interface DeviceRow {
  id: string;
  user_id: string;
  organization_id: string | null;
  name: string;
  device_type: DeviceRecord["device_type"];
  role: DeviceRecord["role"];
  fingerprint: string;
  os_info: string;
  capabilities: string;
  app_version: string;
  status: DeviceRecord["status"];
  connected_at: string;
  last_seen_at: string;
  created_at: string;
  updated_at: string;
}

/** Finds one of the user's own devices by whichever name is known. */
export function findDevice(
  db: Database,
  userId: string,
  { id = "", fingerprint = "" }: { id?: string | undefined; fingerprint?: string | undefined },
): DeviceRow | undefined {
  // The user is part of the condition, so another person's device is simply not found.
  return db.get<DeviceRow>`SELECT * FROM devices
    WHERE user_id = ${userId} AND (id = ${id} OR fingerprint = ${fingerprint})`;
}

export function deviceRecordOf(row: DeviceRow): DeviceRecord {
  return {
    id: row.id,
    organization_id: row.organization_id ?? "",
    user_id: row.user_id,
    name: row.name,
    device_type: row.device_type,
    role: row.role,
    fingerprint: row.fingerprint,
    os_info: JSON.parse(row.os_info),
    capabilities: JSON.parse(row.capabilities),
    status: row.status,
    last_seen_at: row.last_seen_at,
    created_at: row.created_at,
    updated_at: row.updated_at,
  };
}

/**
 * A platform not listed here is shown under its own name: "darwin" becomes "macOS", while
 * "freebsd" stays "freebsd".
 */
const OS_NAMES: Record<string, string> = { darwin: "macOS", win32: "Windows", linux: "Linux" };

/** The same device as the account's own list shows it, across organisations. */
export function accountDeviceOf(row: DeviceRow): AccountDeviceRecord {
  const { platform = "", arch = "" } = deviceRecordOf(row).os_info;
  return {
    device_id: row.id,
    installation_id: row.fingerprint,
    name: row.name,
    kind: row.device_type === "desktop" ? "electron" : (row.device_type as AccountDeviceRecord["kind"]),
    os: OS_NAMES[platform] ?? platform,
    arch,
    app_version: row.app_version,
    roles: row.role === "control" ? ["executor"] : [],
    control_state: "active",
    presence: {
      state: row.status === "offline" ? "offline" : "online",
      last_seen_at: row.last_seen_at,
      connected_at: row.connected_at,
    },
  };
}

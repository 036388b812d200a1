import {
  DEVICE_EVENT,
  DEVICE_HEARTBEAT_SECONDS,
  type DeviceStatus,
  type DeviceStatusPayload,
} from "#protocol/api/device.ts";
import type { Backend } from "../core/backend.ts";
import { watchOwnSleep } from "../core/ownSleep.ts";
import { SECOND, isoTime } from "../core/time.ts";
import type { DeviceRow } from "./records.ts";

const OFFLINE_AFTER = 3 * DEVICE_HEARTBEAT_SECONDS * SECOND;

/** Which devices are there, told to their people whenever it changes. */
export function createPresence({ db, events, hooks, now }: Backend) {
  const attention = watchOwnSleep(now);
  const find = (deviceId: string) => db.get<DeviceRow>`SELECT * FROM devices WHERE id = ${deviceId}`;

  const presence = {
    /** A sign of life. */
    seen(deviceId: string) {
      const back = find(deviceId)?.status === "offline";
      db.run`UPDATE devices SET last_seen_at = ${isoTime(now())} WHERE id = ${deviceId}`;
      if (back) presence.set(deviceId, "online");
    },

    set(deviceId: string, status: DeviceStatus) {
      const time = isoTime(now());
      const changed = db.run`UPDATE devices SET status = ${status}, updated_at = ${time},
        connected_at = iif(status = 'offline', ${time}, connected_at)
        WHERE id = ${deviceId} AND status <> ${status}`;
      if (changed) presence.publish(deviceId);
    },

    publish(deviceId: string) {
      const row = find(deviceId);
      if (!row) return;
      const payload: DeviceStatusPayload = {
        device_id: row.id,
        user_id: row.user_id,
        name: row.name,
        status: row.status,
        capabilities: JSON.parse(row.capabilities),
        role: row.role,
        device_type: row.device_type,
        fingerprint: row.fingerprint,
      };
      events.publish({
        type: DEVICE_EVENT.DEVICE_STATUS,
        payload: { ...payload },
        audience: { userId: row.user_id },
        ...(row.organization_id && { organizationId: row.organization_id }),
      });
    },

    /** Devices whose heartbeat stopped without a word, as after a power cut. */
    expire() {
      const limit = now() - OFFLINE_AFTER;
      if (attention.since() > limit) return;
      const lastHeardBefore = isoTime(limit);
      const silent = db.all<{ id: string }>`SELECT id FROM devices
        WHERE status <> 'offline' AND last_seen_at < ${lastHeardBefore}`;
      for (const { id } of silent) presence.set(id, "offline");
      hooks.run("devicesSilent", { lastHeardBefore });
    },

    close: attention.end,
  };
  return presence;
}

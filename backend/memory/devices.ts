import type { Backend } from "../core/backend.ts";
import { SECOND } from "../core/time.ts";
import { askDevice, isOnLine } from "../devices/line.ts";

const ANSWERS_WITHIN = 20 * SECOND;

/**
 * People's conversations lie on their devices, too, with what these have heard of notes. Where something was forgotten
 * they are read anew at once, and not only when somebody goes on with them. A device that is away hears it later.
 */
export function tellDevices(backend: Backend, only?: { deviceId: string }): void {
  const { db } = backend;
  const devices = db.all<{
    userId: string;
    deviceId: string;
  }>`SELECT id AS deviceId, user_id AS userId FROM devices
    WHERE id = coalesce(${only?.deviceId ?? null}, id)
      AND user_id IN (SELECT user_id FROM memory_recalls WHERE forgotten_at IS NOT NULL)`;
  for (const device of devices.filter((each) => isOnLine(backend, each))) {
    const sessions = db.all<{ organization_id: string; session_id: string; revision: number }>`
      SELECT DISTINCT organization_id, session_id, revision
      FROM memory_recalls CROSS JOIN chat_messages ON chat_messages.id = message_id
        CROSS JOIN chat_sessions ON chat_sessions.id = session_id
      WHERE memory_recalls.user_id = ${device.userId} AND chat_sessions.user_id = ${device.userId}
        AND forgotten_at IS NOT NULL`;
    if (sessions.length > 0)
      void askDevice(backend, device, "chat.refresh", { sessions }, { within: ANSWERS_WITHIN }).catch(
        () => undefined,
      );
  }
}

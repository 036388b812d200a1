import { randomUUID } from "node:crypto";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";

interface HomeWorkspace {
  organizationId: string;
  name: string;
  /** The device on which it lives, by whichever name is known. */
  deviceId?: string | undefined;
  fingerprint?: string | undefined;
  workingDir?: string | undefined;
}

/**
 * The workspace that somebody has in an organisation on one device without asking for it: creates it, or finds
 * the one that stands. Answers its id, or nothing while the device or its folder is not known.
 */
export function ensureHomeWorkspace(
  { db, now }: Backend,
  userId: string,
  { organizationId, name, deviceId = "", fingerprint = "", workingDir }: HomeWorkspace,
): string | undefined {
  return db.transaction(() => {
    const device = db.get<{ id: string }>`SELECT id FROM devices
      WHERE user_id = ${userId} AND (id = ${deviceId} OR fingerprint = ${fingerprint})`;
    if (!device || !workingDir) return undefined;
    const standing = db.get<{ id: string }>`SELECT id FROM workspaces WHERE is_home = 1
      AND organization_id = ${organizationId} AND user_id = ${userId} AND device_id = ${device.id}`;
    if (standing) return standing.id;

    const [id, time] = [randomUUID(), isoTime(now())];
    db.run`INSERT INTO workspaces (id, organization_id, user_id, name, is_home, device_id, working_dir,
        working_dir_type, last_activity_at, created_at, updated_at)
      VALUES (${id}, ${organizationId}, ${userId}, ${name}, 1, ${device.id}, ${workingDir},
        'mixed', ${time}, ${time}, ${time})`;
    return id;
  });
}

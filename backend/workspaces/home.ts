import type { Backend } from "../core/backend.ts";
import { findDevice } from "../devices/records.ts";
import { createWorkspace } from "./create.ts";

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
 * the one that stands. Answers nothing while the device or its folder is not known.
 */
export function ensureHomeWorkspace(
  backend: Backend,
  userId: string,
  { organizationId, name, deviceId, fingerprint, workingDir }: HomeWorkspace,
): { id: string; isNew: boolean } | undefined {
  const { db } = backend;
  return db.transaction(() => {
    const device = findDevice(db, userId, { id: deviceId, fingerprint });
    if (!device || !workingDir) return undefined;
    const standing = db.get<{ id: string }>`SELECT id FROM workspaces WHERE is_home = 1
      AND organization_id = ${organizationId} AND user_id = ${userId} AND device_id = ${device.id}`;
    if (standing) return { id: standing.id, isNew: false };
    const id = createWorkspace(backend, userId, {
      organizationId,
      name,
      deviceId: device.id,
      workingDir,
      workingDirType: "mixed",
      isHome: true,
    });
    return { id, isNew: true };
  });
}

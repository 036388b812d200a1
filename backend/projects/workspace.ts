import { z } from "zod";
import type { WorkspaceRecord } from "#protocol/api/workspace.ts";
import type { Backend } from "../core/backend.ts";
import { deviceFailure } from "../devices/failures.ts";
import { findDevice } from "../devices/records.ts";
import { announceSpace } from "../workspaces/announce.ts";
import { createWorkspace, requireFreeFolder } from "../workspaces/create.ts";
import { workspaceIn } from "./records.ts";
import type { ProjectRow } from "./schema.ts";

export const workspaceRequest = z.object({
  device_id: z.string().min(1),
  working_dir: z.string().trim().min(1).max(4096),
});

/** Where a member's agents work for the project. Everybody has one, so that nobody's folder belongs to all. */
export function ensureProjectWorkspace(
  backend: Backend,
  userId: string,
  { id: projectId, organization_id, name }: ProjectRow,
  { device_id, working_dir }: z.infer<typeof workspaceRequest>,
): WorkspaceRecord {
  const { db } = backend;
  return db.transaction(() => {
    const standing = workspaceIn(backend, userId, projectId);
    if (standing) return standing;
    const device = findDevice(db, userId, { id: device_id });
    if (!device) throw deviceFailure("DEVICE_NOT_FOUND");
    requireFreeFolder(backend, { organization_id, user_id: userId, device_id: device.id }, working_dir);
    const id = createWorkspace(backend, userId, {
      organizationId: organization_id,
      name,
      deviceId: device.id,
      workingDir: working_dir,
      workingDirType: "mixed",
      projectId,
    });
    db.afterCommit(() => announceSpace(backend, { id, organization_id, user_id: userId }, "created"));
    return workspaceIn(backend, userId, projectId)!;
  });
}

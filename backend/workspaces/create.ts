import { randomUUID } from "node:crypto";
import type { CreateWorkspaceRequest } from "#protocol/api/workspace.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";

interface NewWorkspace {
  organizationId: string;
  name: string;
  deviceId: string;
  workingDir: string;
  workingDirType: CreateWorkspaceRequest["working_dir_type"];
  isHome?: boolean;
}

/** A new workspace of the user's, in a folder of one of their devices; answers its id. */
export function createWorkspace(
  { db, now }: Pick<Backend, "db" | "now">,
  userId: string,
  { organizationId, name, deviceId, workingDir, workingDirType, isHome = false }: NewWorkspace,
): string {
  const [id, time] = [randomUUID(), isoTime(now())];
  db.run`INSERT INTO workspaces (id, organization_id, user_id, name, is_home, device_id, working_dir,
      working_dir_type, last_activity_at, created_at, updated_at)
    VALUES (${id}, ${organizationId}, ${userId}, ${name}, ${Number(isHome)}, ${deviceId}, ${workingDir},
      ${workingDirType}, ${time}, ${time}, ${time})`;
  return id;
}

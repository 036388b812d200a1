import { randomUUID } from "node:crypto";
import type { CreateWorkspaceRequest } from "#protocol/api/workspace.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";
import { workspaceFailure } from "./failures.ts";
import type { WorkspacePlace, WorkspaceRow } from "./records.ts";

interface NewWorkspace {
  organizationId: string;
  name: string;
  deviceId: string;
  workingDir: string;
  workingDirType: CreateWorkspaceRequest["working_dir_type"];
  isHome?: boolean;
  /** The project for whose tasks the workspace is there. */
  projectId?: string;
}

/** A new workspace of the user's, in a folder of one of their devices; answers its id. */
export function createWorkspace(
  { db, now }: Pick<Backend, "db" | "now">,
  userId: string,
  { organizationId, name, deviceId, workingDir, workingDirType, isHome = false, projectId }: NewWorkspace,
): string {
  const [id, time] = [randomUUID(), isoTime(now())];
  db.run`INSERT INTO workspaces (id, organization_id, user_id, name, is_home, device_id, working_dir,
      working_dir_type, project_id, last_activity_at, created_at, updated_at)
    VALUES (${id}, ${organizationId}, ${userId}, ${name}, ${Number(isHome)}, ${deviceId}, ${workingDir},
      ${workingDirType}, ${projectId ?? null}, ${time}, ${time}, ${time})`;
  return id;
}

/** A folder backs one workspace of a person on each device. */
export function requireFreeFolder(
  backend: Pick<Backend, "db">,
  place: WorkspacePlace & { id?: string },
  workingDir: string,
) {
  if (
    neighboursOf(backend, place).some(
      ({ working_dir }) => working_dir && folderKey(working_dir) === folderKey(workingDir),
    )
  )
    throw workspaceFailure("WORKING_DIR_CONFLICT");
}

/** The person's other workspaces of the organisation on the same device. */
export const neighboursOf = (
  { db }: Pick<Backend, "db">,
  { id = "", organization_id, user_id, device_id }: WorkspacePlace & { id?: string },
) =>
  db.all<WorkspaceRow>`SELECT * FROM workspaces WHERE organization_id = ${organization_id}
    AND user_id = ${user_id} AND device_id IS ${device_id} AND id != ${id}`;

/** Windows knows no difference between "C:\\Work" and "c:\\work\\". */
function folderKey(path: string): string {
  const folder = path.replace(/(?<=.)[/\\]+$/, "");
  return /^([a-z]:|\\\\)/i.test(folder) ? folder.toLowerCase() : folder;
}

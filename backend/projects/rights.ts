import type { ProjectRole } from "#protocol/api/project.ts";
import type { ResourceRole } from "#protocol/api/resource.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { projectFailure } from "./failures.ts";
import type { ProjectRow } from "./schema.ts";

const RANK: Record<ProjectRole, number> = { viewer: 0, editor: 1, admin: 2, owner: 3 };

export const isAtLeast = (role: ProjectRole | null, atLeast: ProjectRole): role is ProjectRole =>
  role !== null && RANK[role] >= RANK[atLeast];

/** Members of a project belong to its organisation, too; otherwise their role rests. */
export function projectRoleOf(
  { db }: Pick<Backend, "db">,
  userId: string,
  projectId: string,
): ProjectRole | null {
  return (
    db.get<{ role: ProjectRole }>`SELECT project_members.role FROM project_members
      JOIN projects ON projects.id = project_id
      JOIN members ON members.organization_id = projects.organization_id AND members.user_id = project_members.user_id
      WHERE project_id = ${projectId} AND project_members.user_id = ${userId}`?.role ?? null
  );
}

export const findProject = ({ db }: Pick<Backend, "db">, id: string) =>
  db.get<ProjectRow>`SELECT * FROM projects WHERE id = ${id}`;

/**
 * What members may do with everything that lies in a project; nobody changes archived ones. `evenClosed`: as if it were
 * neither archived nor in the trash.
 */
export function resourceRoleIn(
  backend: Pick<Backend, "db">,
  userId: string,
  projectId: string,
  { evenClosed = false } = {},
): ResourceRole | null {
  const role = projectRoleOf(backend, userId, projectId);
  const project = role && findProject(backend, projectId);
  if (!project || (project.trashed_at && !evenClosed)) return null;
  if ((project.status === "archived" && !evenClosed) || role === "viewer") return "viewer";
  return role === "editor" ? "editor" : "manager";
}

/**
 * The project, for a member with at least this role. To strangers it doesn't exist. Whoever wants more than to read
 * finds it closed while it is archived.
 */
export function requireProject(
  backend: Pick<Backend, "db">,
  userId: string,
  projectId: string,
  atLeast: ProjectRole = "viewer",
): { project: ProjectRow; role: ProjectRole } {
  const role = projectRoleOf(backend, userId, projectId);
  const project = role && findProject(backend, projectId);
  if (!project || project.trashed_at) throw failure("NOT_FOUND");
  if (!isAtLeast(role, atLeast)) throw failure("PERMISSION_DENIED");
  if (atLeast !== "viewer" && project.status === "archived") throw projectFailure("PROJECT_ARCHIVED");
  return { project, role: role! };
}

/**
 * Whether somebody runs the organisation: they know its projects by name and members, and put them away, but read
 * nothing there.
 */
export const runsOrganization = (
  { sessions }: Pick<Backend, "sessions">,
  userId: string,
  organizationId: string,
): boolean => ["owner", "admin"].includes(sessions.roleIn(organizationId, userId) ?? "");

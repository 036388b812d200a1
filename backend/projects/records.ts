/*
 * Reads projects, their members and a person's workspace from the database and shapes the rows
 * into the records that the API answers with. The project queries add what depends on the reader
 * or is counted on the fly, and both pass through recordOf, so a project looks the same in a list
 * and on its own. Nothing here checks rights; callers have to do that first.
 */
import type {
  ProjectDetail,
  ProjectMemberRecord,
  ProjectRecord,
  ProjectRole,
} from "#protocol/api/project.ts";
import type { WorkspaceRecord } from "#protocol/api/workspace.ts";
import type { Backend } from "../core/backend.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { recordOf as workspaceRecordOf, type WorkspaceRow } from "../workspaces/records.ts";
import type { ProjectMemberRow, ProjectRow } from "./schema.ts";

interface ListedProject extends ProjectRow {
  my_role: ProjectRole | null;
  member_count: number;
  /**
   * Null when no activity of the project is marked for the feed; recordOf then falls back to
   * updated_at.
   */
  last_activity_at: string | null;
}

/** The person's own, in the order in which they were made; `isWhole` brings all of the organisation. */
export function listProjects(
  { db }: Pick<Backend, "db">,
  userId: string,
  organizationId: string,
  { isWhole = false, isTrashed = false }: { isWhole?: boolean; isTrashed?: boolean } = {},
): ProjectRecord[] {
  // The left join keeps projects the person does not belong to, with a null role, and the last
  // condition drops them unless isWhole is set. The flags are bound as 0 or 1 to match what SQL
  // makes of a comparison.
  return db.all<ListedProject>`SELECT projects.*, own.role AS my_role,
      (SELECT count(*) FROM project_members WHERE project_id = projects.id) AS member_count,
      (SELECT max(created_at) FROM project_activities WHERE project_id = projects.id AND is_in_feed) AS last_activity_at
    FROM projects LEFT JOIN project_members AS own ON own.project_id = projects.id AND own.user_id = ${userId}
    WHERE organization_id = ${organizationId} AND (trashed_at IS NOT NULL) = ${Number(isTrashed)}
      AND (${Number(isWhole)} OR own.role IS NOT NULL)
    ORDER BY projects.created_at, projects.id`.map(recordOf);
}

export function readProject({ db }: Pick<Backend, "db">, userId: string, id: string): ProjectRecord {
  // The id must belong to an existing project, as the row is asserted and not checked. A reader
  // who is no member gets a null my_role and no refusal.
  return recordOf(
    db.get<ListedProject>`SELECT projects.*,
        (SELECT role FROM project_members WHERE project_id = projects.id AND user_id = ${userId}) AS my_role,
        (SELECT count(*) FROM project_members WHERE project_id = projects.id) AS member_count,
        (SELECT max(created_at) FROM project_activities WHERE project_id = projects.id AND is_in_feed)
          AS last_activity_at
      FROM projects WHERE id = ${id}`!,
  );
}

export const detailOf = (backend: Pick<Backend, "db">, userId: string, id: string): ProjectDetail => ({
  ...readProject(backend, userId, id),
  my_workspace: workspaceIn(backend, userId, id) ?? null,
});

/** The workspace in which this person's agents work for a project. */
export function workspaceIn(
  { db }: Pick<Backend, "db">,
  userId: string,
  projectId: string,
): WorkspaceRecord | undefined {
  const row = db.get<WorkspaceRow>`SELECT * FROM workspaces
    WHERE project_id = ${projectId} AND user_id = ${userId}`;
  return row && workspaceRecordOf(row);
}

/** The members of a project: owners first, then in the order in which they came. */
export function membersOf(
  { db }: Pick<Backend, "db">,
  { id, organization_id }: ProjectRow,
): ProjectMemberRecord[] {
  // The comparison gives 0 for an owner and 1 for anybody else, so owners sort first; id settles
  // equal joining times.
  const rows = db.all<ProjectMemberRow>`SELECT * FROM project_members WHERE project_id = ${id}
    ORDER BY role <> 'owner', joined_at, id`;
  const profiles = profilesIn(
    db,
    organization_id,
    rows.map(({ user_id }) => user_id),
  );
  // A member without a profile in the organization is left out, so this list can be shorter than
  // member_count, which counts rows.
  return rows.flatMap((row) => {
    const user = profiles.find((profile) => profile.id === row.user_id);
    const { user_id, role, joined_at } = row;
    return user ? [{ id: row.id, user_id, role, user, joined_at }] : [];
  });
}

export const memberIds = ({ db }: Pick<Backend, "db">, projectId: string): string[] =>
  db.all<{
    user_id: string;
  }>`SELECT user_id FROM project_members WHERE project_id = ${projectId}`.map(({ user_id }) => user_id);

/**
 * A trashed_at of null spreads nothing, so the key is there only for a trashed project.
 */
function recordOf(row: ListedProject): ProjectRecord {
  return {
    id: row.id,
    organization_id: row.organization_id,
    name: row.name,
    description: row.description,
    type: "team_space",
    is_default: false,
    is_home: false,
    is_archived: row.status === "archived",
    config_version: row.config_version,
    my_role: row.my_role,
    member_count: row.member_count,
    created_by: row.created_by,
    created_at: row.created_at,
    updated_at: row.updated_at,
    last_activity_at: row.last_activity_at ?? row.updated_at,
    ...(row.trashed_at && { trashed_at: row.trashed_at }),
  };
}

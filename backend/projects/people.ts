import type { ProjectRole } from "#protocol/api/project.ts";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";
import { withdraw } from "../notifications/notify.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { announceInvitation, announcePeople, announceProject } from "./announce.ts";
import { recordActivity } from "./activities.ts";
import { projectFailure } from "./failures.ts";
import { tellStanding, withdrawStanding } from "./notices.ts";
import { isAtLeast, projectRoleOf } from "./rights.ts";
import type { ProjectMemberRow, ProjectRow } from "./schema.ts";

/** The key of the notice about an invitation, by which it goes with that. */
export const invitationKey = (projectId: string) => `project_invitation:${projectId}`;

/** Run it in a transaction with whatever allows it. `by` let them in, also themselves. Answers the membership's id. */
export function takeIn(
  backend: Backend,
  project: ProjectRow,
  userId: string,
  role: ProjectRole,
  by: string,
): string {
  const { db, now } = backend;
  if (projectRoleOf(backend, userId, project.id)) throw projectFailure("ALREADY_PROJECT_MEMBER");
  const id = newId(now());
  db.run`INSERT INTO project_members (id, project_id, user_id, role, joined_at)
    VALUES (${id}, ${project.id}, ${userId}, ${role}, ${isoTime(now())})`;
  dropInvitation(backend, project, userId);
  recordActivity(backend, project.id, {
    type: "member_joined",
    by,
    target: personIn(backend, project, userId),
    metadata: { role },
  });
  withdrawStanding(backend, project, [userId]);
  announcePeople(backend, project, userId);
  // the others' lists say how many belong to it
  announceProject(backend, project, "updated");
  announceProject(backend, project, "created", [userId]);
  return id;
}

/**
 * Takes somebody out of a project. Their workspace stays theirs, with its conversations, and is one like any other from
 * then on.
 */
export function putOut(backend: Backend, project: ProjectRow, member: ProjectMemberRow, by: string) {
  const { db } = backend;
  db.transaction(() => {
    if (member.role === "owner") requireOtherOwner(backend, member);
    recordActivity(backend, project.id, {
      type: "member_left",
      by,
      target: personIn(backend, project, member.user_id),
    });
    endMembership(backend, project, member);
    tellStanding(backend, project, [member.user_id], "removed", by);
  });
}

export function setRole(
  backend: Backend,
  project: ProjectRow,
  member: ProjectMemberRow,
  role: ProjectRole,
  by: string,
) {
  if (member.role === role) return;
  const { db } = backend;
  db.transaction(() => {
    if (member.role === "owner") requireOtherOwner(backend, member);
    db.run`UPDATE project_members SET role = ${role} WHERE id = ${member.id}`;
    if (!isAtLeast(role, "admin")) endInvitationsBy(backend, project, member.user_id);
    recordActivity(backend, project.id, {
      type: "member_role_changed",
      by,
      target: personIn(backend, project, member.user_id),
      metadata: { old_role: member.role, new_role: role },
    });
    announcePeople(backend, project, member.user_id);
    announceProject(backend, project, "updated", [member.user_id]);
    tellStanding(backend, project, [member.user_id], "role_changed", by);
  });
}

/**
 * Takes somebody who left the organisation out of its projects. One of which they were the last owner goes to whoever
 * owns that.
 */
export function leaveProjects(backend: Backend, organizationId: string, userId: string) {
  const { db } = backend;
  const projects = db.all<ProjectRow>`SELECT * FROM projects WHERE organization_id = ${organizationId}`;
  const { owner_id: heir } = db.get<{ owner_id: string }>`SELECT owner_id FROM organizations
    WHERE id = ${organizationId}`!;
  for (const project of projects) {
    dropInvitation(backend, project, userId);
    const member = db.get<ProjectMemberRow>`SELECT * FROM project_members
      WHERE project_id = ${project.id} AND user_id = ${userId}`;
    if (!member) continue;
    if (member.role === "owner" && !hasOtherOwner(backend, member)) {
      const standing = db.get<ProjectMemberRow>`SELECT * FROM project_members
        WHERE project_id = ${project.id} AND user_id = ${heir}`;
      if (standing) setRole(backend, project, standing, "owner", heir);
      else takeIn(backend, project, heir, "owner", heir);
    }
    const target = personIn(backend, project, userId);
    recordActivity(backend, project.id, { type: "member_left", by: userId, target });
    endMembership(backend, project, member);
  }
}

export function dropInvitation(backend: Backend, project: ProjectRow, userId: string): boolean {
  const { db } = backend;
  const dropped = db.run`DELETE FROM project_invitations
    WHERE project_id = ${project.id} AND user_id = ${userId}`;
  if (!dropped) return false;
  withdraw(backend, userId, invitationKey(project.id));
  announceInvitation(backend, project, userId, false);
  return true;
}

export const personIn = (
  { db }: Pick<Backend, "db">,
  { organization_id }: Pick<ProjectRow, "organization_id">,
  userId: string,
) => ({ id: userId, name: profilesIn(db, organization_id, [userId])[0]?.nickname ?? "" });

function endMembership(backend: Backend, project: ProjectRow, { id, user_id }: ProjectMemberRow) {
  const { db } = backend;
  db.run`DELETE FROM project_members WHERE id = ${id}`;
  endInvitationsBy(backend, project, user_id);
  db.run`UPDATE workspaces SET project_id = NULL WHERE project_id = ${project.id} AND user_id = ${user_id}`;
  announcePeople(backend, project, user_id);
  announceProject(backend, project, "updated");
  announceProject(backend, project, "deleted", [user_id]);
}

/** Ends invitations by somebody who may no longer invite: what they sent before lets nobody in. */
function endInvitationsBy(backend: Backend, project: ProjectRow, userId: string) {
  const sent = backend.db.all<{ user_id: string }>`SELECT user_id FROM project_invitations
    WHERE project_id = ${project.id} AND invited_by = ${userId}`;
  for (const { user_id } of sent) dropInvitation(backend, project, user_id);
}

function requireOtherOwner(backend: Backend, member: ProjectMemberRow) {
  if (!hasOtherOwner(backend, member)) throw projectFailure("LAST_OWNER");
}

const hasOtherOwner = ({ db }: Backend, { id, project_id }: ProjectMemberRow): boolean =>
  db.get`SELECT 1 FROM project_members WHERE project_id = ${project_id} AND role = 'owner' AND id <> ${id}` !==
  undefined;

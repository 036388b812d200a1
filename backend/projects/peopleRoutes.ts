/*
 * Registers the HTTP handlers through which people see, join, change and leave a project's
 * membership, invite others and answer invitations. A handler resolves the signed-in user, checks
 * their standing in the project or its organization, and throws a failure when it falls short.
 * Changes to members go through the helpers of people.ts, and the answer is then read back from
 * the tables. The invitation row ties two routes together: inviting writes or updates it, and
 * responding turns it into a membership or drops it.
 */
import { z } from "zod";
import {
  PROJECT,
  PROJECT_ROLES,
  type ProjectInvitationRecord,
  type ProjectMemberRecord,
} from "#protocol/api/project.ts";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { isoTime } from "../core/time.ts";
import { notify } from "../notifications/notify.ts";
import { organizationFailure } from "../organizations/failures.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { announceInvitation, announcePeople } from "./announce.ts";
import { projectFailure } from "./failures.ts";
import { dropInvitation, invitationKey, personIn, putOut, setRole, takeIn } from "./people.ts";
import { membersOf, readProject, workspaceIn } from "./records.ts";
import { findProject, projectRoleOf, requireProject, runsOrganization } from "./rights.ts";
import type { ProjectInvitationRow, ProjectMemberRow, ProjectRow } from "./schema.ts";
import { ensureProjectWorkspace, workspaceRequest } from "./workspace.ts";

/**
 * An invitation cannot hand out ownership, since "owner" is left out of its roles; without a role
 * it asks for "editor". A role update accepts the full list, and its handler guards ownership
 * itself.
 */
const requests = {
  role: z.object({ role: z.enum(PROJECT_ROLES) }),
  invite: z.object({ user_id: z.string(), role: z.enum(["admin", "editor", "viewer"]).default("editor") }),
  pending: z.object({ organization_id: z.string().optional() }),
  respond: z.object({ accept: z.boolean(), workspace: workspaceRequest.optional() }),
};

/** Who belongs to a project, and who is asked to. */
export function servePeople(backend: Backend) {
  const { api, db, sessions, now } = backend;

  api.get(route(PROJECT.MEMBERSHIPS, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const project = findProject(backend, pathId(c, "id"));
    // Any project role is enough, and so is running the organization without a role here. A
    // missing project and a caller who may not look get the same NOT_FOUND, so the answer does not
    // reveal that the project exists.
    const mayLook =
      project &&
      (projectRoleOf(backend, userId, project.id) !== null ||
        runsOrganization(backend, userId, project.organization_id));
    if (!mayLook) throw failure("NOT_FOUND");
    return answer<typeof PROJECT.MEMBERSHIPS>(c, { memberships: membersOf(backend, project) });
  });

  api.post(route(PROJECT.JOIN, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const project = findProject(backend, pathId(c, "id"));
    // Running the organization is the only way in by this route; no invitation is needed. A
    // trashed project is refused as if it did not exist.
    if (!project || project.trashed_at || !runsOrganization(backend, userId, project.organization_id))
      throw failure("NOT_FOUND");
    // Whoever joins this way becomes an admin and is also passed as the last argument, where an
    // accepted invitation passes the inviter.
    const id = db.transaction(() => takeIn(backend, project, userId, "admin", userId));
    return answer<typeof PROJECT.JOIN>(c, memberRecord(project, id), 201);
  });

  api.patch(route(PROJECT.MEMBERSHIP_UPDATE, "id", "member"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    // The body is awaited before rights are checked, so nothing is awaited between the check and
    // the write, and no other request in this process can change a role in between.
    const request = await readBody(c, requests.role);
    const { project, role } = requireProject(backend, userId, pathId(c, "id"), "admin");
    const member = findMember(project, pathId(c, "member"));
    // Ownership is guarded from both sides. An admin may turn an editor into a viewer, but gets
    // PERMISSION_DENIED for making an editor an owner or an owner an editor.
    if (role !== "owner" && [member.role, request.role].includes("owner")) throw failure("PERMISSION_DENIED");
    setRole(backend, project, member, request.role, userId);
    return answer<typeof PROJECT.MEMBERSHIP_UPDATE>(c, memberRecord(project, member.id));
  });

  api.delete(route(PROJECT.MEMBERSHIP_REMOVE, "id", "member"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    // No minimum role is named here, because a viewer may also remove themselves; the admin check
    // follows only when the member is somebody else.
    const { project, role } = requireProject(backend, userId, pathId(c, "id"));
    const member = findMember(project, pathId(c, "member"));
    if (member.user_id !== userId) {
      requireProject(backend, userId, project.id, "admin");
      if (member.role === "owner" && role !== "owner") throw failure("PERMISSION_DENIED");
    }
    putOut(backend, project, member, userId);
    return answer<typeof PROJECT.MEMBERSHIP_REMOVE>(c);
  });

  api.post(route(PROJECT.INVITE, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = await readBody(c, requests.invite);
    const { project } = requireProject(backend, userId, pathId(c, "id"), "admin");
    // The invited person must already belong to the organization; a project invitation does not
    // bring anybody into it.
    if (!sessions.roleIn(project.organization_id, request.user_id))
      throw organizationFailure("MEMBER_NOT_FOUND");
    if (projectRoleOf(backend, request.user_id, project.id)) throw projectFailure("ALREADY_PROJECT_MEMBER");
    return answer<typeof PROJECT.INVITE>(c, invite(project, userId, request), 201);
  });

  api.get(route(PROJECT.INVITATIONS, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { project } = requireProject(backend, userId, pathId(c, "id"), "admin");
    const rows = db.all<ProjectInvitationRow>`SELECT * FROM project_invitations
      WHERE project_id = ${project.id} ORDER BY created_at`;
    return answer<typeof PROJECT.INVITATIONS>(c, { invitations: rows.flatMap(invitationRecord) });
  });

  api.delete(route(PROJECT.UNINVITE, "id", "invitation"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { project } = requireProject(backend, userId, pathId(c, "id"), "admin");
    // The lookup goes by id across all projects, so the project has to be compared as well, or an
    // admin of one project could withdraw another's invitation. An unknown id gives undefined,
    // which fails the same comparison.
    const invitation = findInvitation(pathId(c, "invitation"));
    if (invitation?.project_id !== project.id) throw failure("NOT_FOUND");
    db.transaction(() => dropInvitation(backend, project, invitation.user_id));
    return answer<typeof PROJECT.UNINVITE>(c);
  });

  api.get(PROJECT.PENDING_INVITATIONS, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id: organizationId = null } = readQuery(c, requests.pending);
    // The join on members hides invitations from organizations the person has left. Without an
    // organization_id the bound value is null, which switches that filter off.
    const rows = db.all<ProjectInvitationRow>`SELECT project_invitations.* FROM project_invitations
      JOIN projects ON projects.id = project_id
      JOIN members ON members.organization_id = projects.organization_id
        AND members.user_id = project_invitations.user_id
      WHERE project_invitations.user_id = ${userId} AND trashed_at IS NULL AND status = 'active'
        AND (${organizationId} IS NULL OR projects.organization_id = ${organizationId})
      ORDER BY project_invitations.created_at`;
    return answer<typeof PROJECT.PENDING_INVITATIONS>(c, { invitations: rows.flatMap(invitationRecord) });
  });

  api.post(route(PROJECT.RESPOND, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = await readBody(c, requests.respond);
    const invitation = findInvitation(pathId(c, "id"));
    const project = invitation && findProject(backend, invitation.project_id);
    // Organization membership is checked again here, because the person may have left since they
    // were invited.
    const isTheirs =
      project && invitation.user_id === userId && sessions.roleIn(project.organization_id, userId) !== null;
    if (!isTheirs || project.trashed_at) throw failure("NOT_FOUND");
    // Declining comes before the archive check, so an invitation to an archived project can still
    // be turned down.
    if (!request.accept) {
      db.transaction(() => dropInvitation(backend, project, userId));
      return answer<typeof PROJECT.RESPOND>(c, { project: null, workspace: null });
    }
    if (project.status === "archived") throw projectFailure("PROJECT_ARCHIVED");
    // Membership and workspace share one transaction: if the workspace cannot be made, the person
    // is not taken in either.
    db.transaction(() => {
      takeIn(backend, project, userId, invitation.role, invitation.invited_by);
      if (request.workspace) ensureProjectWorkspace(backend, userId, project, request.workspace);
    });
    return answer<typeof PROJECT.RESPOND>(c, {
      project: readProject(backend, userId, project.id),
      workspace: workspaceIn(backend, userId, project.id) ?? null,
    });
  });

  function invite(
    project: ProjectRow,
    by: string,
    { user_id, role }: z.infer<typeof requests.invite>,
  ): ProjectInvitationRecord {
    return db.transaction(() => {
      // Inviting somebody twice keeps the first row with its id and created_at, and changes only
      // role and inviter.
      db.run`INSERT INTO project_invitations (id, project_id, user_id, role, invited_by, created_at)
        VALUES (${newId(now())}, ${project.id}, ${user_id}, ${role}, ${by}, ${isoTime(now())})
        ON CONFLICT (project_id, user_id) DO UPDATE SET role = excluded.role, invited_by = excluded.invited_by`;
      // The row is read back because after a conflict the freshly made id was never stored.
      const row = db.get<ProjectInvitationRow>`SELECT * FROM project_invitations
        WHERE project_id = ${project.id} AND user_id = ${user_id}`!;
      const { name } = personIn(backend, project, by);
      notify(backend, user_id, {
        type: "project_invitation",
        title: {
          zh: `${name} 邀请你加入 Project「${project.name}」`,
          en: `${name} invited you to the project “${project.name}”`,
        },
        metadata: {
          project_id: project.id,
          project_name: project.name,
          invitation_id: row.id,
          organization_id: project.organization_id,
          by_name: name,
        },
        organizationId: project.organization_id,
        key: invitationKey(project.id),
      });
      announceInvitation(backend, project, user_id, true);
      announcePeople(backend, project, user_id);
      return invitationRecord(row)[0]!;
    });
  }

  // Matching the project too keeps a member id from another project from passing the rights check
  // made for this one.
  function findMember({ id }: ProjectRow, memberId: string): ProjectMemberRow {
    const member = db.get<ProjectMemberRow>`SELECT * FROM project_members
      WHERE id = ${memberId} AND project_id = ${id}`;
    if (!member) throw failure("NOT_FOUND");
    return member;
  }

  const memberRecord = (project: ProjectRow, id: string): ProjectMemberRecord =>
    membersOf(backend, project).find((member) => member.id === id)!;

  const findInvitation = (id: string) =>
    db.get<ProjectInvitationRow>`SELECT * FROM project_invitations WHERE id = ${id}`;

  // Gives a list of one or none, so that callers can drop an invitation by flatMap when the
  // invited person has no profile. A missing inviter only becomes null.
  function invitationRecord(row: ProjectInvitationRow): ProjectInvitationRecord[] {
    const project = findProject(backend, row.project_id)!;
    const people = profilesIn(db, project.organization_id, [row.user_id, row.invited_by]);
    const user = people.find(({ id }) => id === row.user_id);
    if (!user) return [];
    const { id, role, created_at } = row;
    const invited_by = people.find((person) => person.id === row.invited_by) ?? null;
    const { organization_id, name: project_name } = project;
    return [
      { id, organization_id, project_id: project.id, project_name, role, user, invited_by, created_at },
    ];
  }
}

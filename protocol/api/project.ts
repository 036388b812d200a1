import type { ProfileRecord } from "./organization.ts";
import { get, patch, post, remove } from "./path.ts";
import type { ContextItem, FileLink, FileLinkQuery, UploadFileRequest } from "./resource.ts";
import type { WorkspaceRecord } from "./workspace.ts";

/**
 * Projects: spaces in which several people work towards one goal. A project has no folder. Each member has a
 * workspace of their own for it, in which their agents work on its tasks (`PROJECT_TASK`).
 */
export const PROJECT = {
  LIST: get<ProjectList, ProjectQuery>`/context/projects`,
  /** Creates the project and its maker's workspace for it: both or neither. */
  CREATE: post<
    { project: ProjectRecord; workspace: WorkspaceRecord },
    CreateProjectRequest
  >`/context/projects`,
  DETAIL: (projectId: string) => get<ProjectDetail>`/context/projects/${projectId}`,
  UPDATE: (projectId: string) => patch<ProjectDetail, UpdateProjectRequest>`/context/projects/${projectId}`,
  /** The workspace of whoever asks: made, or the one that stands. */
  ENSURE_WORKSPACE: (projectId: string) =>
    post<WorkspaceRecord, ProjectWorkspaceRequest>`/context/projects/${projectId}/workspace`,

  ARCHIVE: (projectId: string) => post`/context/projects/${projectId}/archive`,
  RESTORE: (projectId: string) => post`/context/projects/${projectId}/restore`,
  TRASH: (projectId: string) => post`/context/projects/${projectId}/trash`,
  RESTORE_FROM_TRASH: (projectId: string) => post`/context/projects/${projectId}/restore-from-trash`,
  /** Removes a project from the trash for good. What lies in it goes to the Drive of whoever made it. */
  PERMANENT_FROM_TRASH: (projectId: string) => remove`/context/projects/${projectId}/permanent`,

  MEMBERSHIPS: (projectId: string) =>
    get<{ memberships: ProjectMemberRecord[] }>`/context/projects/${projectId}/memberships`,
  /**
   * Has the organisation's owner or an admin join, who otherwise only see the project's name and members. All members
   * are told.
   */
  JOIN: (projectId: string) => post<ProjectMemberRecord>`/context/projects/${projectId}/memberships`,
  /**
   * Changes a member's role. Only owners make others owners; whoever hands the project over then gives themselves
   * another role.
   */
  MEMBERSHIP_UPDATE: (projectId: string, membershipId: string) =>
    patch<
      ProjectMemberRecord,
      { role: ProjectRole }
    >`/context/projects/${projectId}/memberships/${membershipId}`,
  /** Ends a membership, also one's own, to leave. */
  MEMBERSHIP_REMOVE: (projectId: string, membershipId: string) =>
    remove`/context/projects/${projectId}/memberships/${membershipId}`,

  /** Invites somebody to a project; sent again, it changes the role that was offered. */
  INVITE: (projectId: string) =>
    post<
      ProjectInvitationRecord,
      { user_id: string; role?: InvitedRole }
    >`/context/projects/${projectId}/invitations`,
  /** The project's invitations that wait for an answer, for whoever may invite. */
  INVITATIONS: (projectId: string) =>
    get<{ invitations: ProjectInvitationRecord[] }>`/context/projects/${projectId}/invitations`,
  /** Takes an invitation back. */
  UNINVITE: (projectId: string, invitationId: string) =>
    remove`/context/projects/${projectId}/invitations/${invitationId}`,
  /** The invitations to whoever asks, of all their organisations or of one. */
  PENDING_INVITATIONS: get<
    { invitations: ProjectInvitationRecord[] },
    { organization_id?: string | undefined }
  >`/context/projects/invitations/pending`,
  RESPOND: (invitationId: string) =>
    post<InvitationAnswer, RespondInvitationRequest>`/context/projects/invitations/${invitationId}/respond`,

  FILE_UPLOAD: (projectId: string) =>
    post<ContextItem, UploadFileRequest>`/context/projects/${projectId}/files`,
  FILE_DOWNLOAD_URL: (projectId: string, itemId: string) =>
    get<FileLink, FileLinkQuery>`/context/projects/${projectId}/files/${itemId}/download-url`,
  /** What happened, newest first. */
  ACTIVITIES: (projectId: string) =>
    get<ActivityPage, { page?: number; limit?: number }>`/context/projects/${projectId}/activities`,
} as const;

/**
 * Viewers read; editors also make and take tasks, and change what lies in the project; admins also invite, rename and
 * put people out; the owner also trashes the project and hands it over.
 */
export const PROJECT_ROLES = ["owner", "admin", "editor", "viewer"] as const;
export type ProjectRole = (typeof PROJECT_ROLES)[number];
export type InvitedRole = Exclude<ProjectRole, "owner">;

export interface ProjectQuery {
  organization_id: string;
  /**
   * Which projects to list: "organization" means also those that its owner and admins don't belong to, with `my_role`
   * null.
   */
  scope?: "organization" | undefined;
}

export interface ProjectList {
  projects: ProjectRecord[];
  total: number;
}

/** Stands among the workspaces in lists of spaces. */
export interface ProjectRecord extends WorkspaceRecord {
  type: "team_space";
  description: string;
  /** The role of whoever asks; null for the organisation's owner and admins, as long as they haven't joined. */
  my_role: ProjectRole | null;
  member_count: number;
  created_by: string;
  /** When the project was trashed; only in the trash. */
  trashed_at?: string;
}

export interface ProjectDetail extends ProjectRecord {
  /**
   * The workspace in which the agents of whoever asks work for the project, on the device on which they last worked
   * there.
   */
  my_workspace: WorkspaceRecord | null;
}

/** A folder on a device of whoever asks, with the whole path. */
export interface ProjectWorkspaceRequest {
  device_id: string;
  working_dir: string;
}

export interface CreateProjectRequest {
  organization_id: string;
  name: string;
  description?: string;
  workspace: ProjectWorkspaceRequest;
}

export interface UpdateProjectRequest {
  name?: string;
  description?: string;
  /** The `config_version` that was read; another one is refused with VERSION_CONFLICT. */
  expected_version: number;
}

export interface ProjectMemberRecord {
  id: string;
  user_id: string;
  role: ProjectRole;
  user: ProfileRecord;
  joined_at: string;
}

export interface ProjectInvitationRecord {
  id: string;
  organization_id: string;
  project_id: string;
  project_name: string;
  role: InvitedRole;
  user: ProfileRecord;
  invited_by: ProfileRecord | null;
  created_at: string;
}

export interface RespondInvitationRequest {
  accept: boolean;
  /** The person's workspace in the project, made along with the membership; can also follow later. */
  workspace?: ProjectWorkspaceRequest;
}

/** The project that somebody has joined; empty after a no. */
export interface InvitationAnswer {
  project: ProjectRecord | null;
  workspace: WorkspaceRecord | null;
}

export interface ActivityPage {
  activities: ProjectActivity[];
  total: number;
}

export interface ProjectActivity {
  id: string;
  /** What happened, such as "task_created"; the pages have a sentence for each. */
  event_type: string;
  actor_id: string | null;
  actor_name: string;
  actor_avatar: string;
  target_name: string;
  /** The thing to which it happened, as far as it still stands. */
  target_id: string | null;
  metadata: Record<string, unknown>;
  created_at: string;
}

/** Hears what happens in a project and its tasks. */
/**
 * A notice in the bell of a project's people, as "project_standing". "inherited": the project was deleted for good, and
 * some of it is theirs.
 */
export interface ProjectNotice {
  event: "removed" | "role_changed" | "archived" | "trashed" | "inherited";
  project_id: string;
  project_name: string;
  by_name?: string;
}

export const PROJECT_TOPIC_PREFIX = "project";
export const projectTopic = (projectId: string) => `${PROJECT_TOPIC_PREFIX}.${projectId}`;

export const PROJECT_EVENT = {
  /** Told on the project's topic: members, their roles, or invitations are others now. */
  MEMBERS_CHANGED: "project.members_changed",
  /** Told to the windows of whoever is invited, or whose invitation has ended. */
  INVITATION: "project.invitation",
} as const;

export type ProjectMembersPayload = { project_id: string };
export type ProjectInvitationPayload = {
  organization_id: string;
  project_id: string;
  /** Whether the invitation is new; false when it was answered elsewhere or taken back. */
  is_new: boolean;
};

export type ProjectErrorCode =
  /** A project always has an owner. */
  | "LAST_OWNER"
  | "ALREADY_PROJECT_MEMBER"
  /** The project is archived: nothing changes in it until it is restored. */
  | "PROJECT_ARCHIVED";

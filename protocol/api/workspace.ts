import type { LoweredLimits } from "../agent/loweredLimits.ts";
import type { ApprovalMode } from "../agent/operations.ts";
import { get, patch, post, put, remove } from "./path.ts";
import type { PlaceSearchQuery, UnifiedSearchResponse } from "./search.ts";
import type {
  ContextItem,
  FileLink,
  FileLinkQuery,
  ItemPage,
  ItemQuery,
  TrashQuery,
  UploadFileRequest,
} from "./resource.ts";

/** Workspaces: where agents and people work. */
export const WORKSPACE = {
  LIST: get<{ workspaces: WorkspaceRecord[] }, { organization_id?: string | undefined }>`/context/workspaces`,
  /** Creates the organisation's home workspace on a device, or answers the one that stands. */
  ENSURE_HOME: post<WorkspaceRecord, EnsureHomeRequest>`/context/workspaces/ensure-home`,
  CREATE: post<WorkspaceRecord, CreateWorkspaceRequest>`/context/workspaces`,
  UPDATE: (workspaceId: string) =>
    patch<WorkspaceRecord, UpdateWorkspaceRequest>`/context/workspaces/${workspaceId}`,
  /** Deletes a workspace with its conversations. Its folder stays as it is. */
  DELETE: (workspaceId: string) => remove`/context/workspaces/${workspaceId}`,
  APPROVAL_GRANT: (workspaceId: string) =>
    patch<
      WorkspaceRecord,
      { approval_grant: ApprovalMode }
    >`/context/workspaces/${workspaceId}/approval-grant`,
  /** Agents to which those of this workspace hand out work. */
  SUBAGENTS: (workspaceId: string) =>
    get<{ subagents: SubagentRoleTemplate[] }>`/context/workspaces/${workspaceId}/subagents`,
  ADD_SUBAGENT: (workspaceId: string) =>
    post<SubagentRoleTemplate, SubagentTemplateRequest>`/context/workspaces/${workspaceId}/subagents`,
  UPDATE_SUBAGENT: (workspaceId: string, subagentId: string) =>
    patch<
      SubagentRoleTemplate,
      Partial<SubagentTemplateRequest>
    >`/context/workspaces/${workspaceId}/subagents/${subagentId}`,
  DELETE_SUBAGENT: (workspaceId: string, subagentId: string) =>
    remove`/context/workspaces/${workspaceId}/subagents/${subagentId}`,
  /** Which apps make things here. */
  APP_SETTINGS: (workspaceId: string) =>
    put<AppSettings, { disabled_apps: readonly string[] }>`/context/workspaces/${workspaceId}/app-settings`,
  READ_APP_SETTINGS: (workspaceId: string) =>
    get<AppSettings>`/context/workspaces/${workspaceId}/app-settings`,
  SEARCH: (workspaceId: string) =>
    get<UnifiedSearchResponse, PlaceSearchQuery>`/context/workspaces/${workspaceId}/search`,
  CONTEXT_ITEMS: (workspaceId: string) => get<ItemPage, ItemQuery>`/context/workspaces/${workspaceId}/items`,
  TRASH: (workspaceId: string) => get<ItemPage, TrashQuery>`/context/workspaces/${workspaceId}/trash`,
  /** Empties the trash of all that the person manages there. */
  TRASH_EMPTY: (workspaceId: string) =>
    post<{ deleted: number }>`/context/workspaces/${workspaceId}/trash/empty`,
  FILE_UPLOAD: (workspaceId: string) =>
    post<ContextItem, UploadFileRequest>`/context/workspaces/${workspaceId}/files`,
  FILE_DOWNLOAD_URL: (workspaceId: string, itemId: string) =>
    get<FileLink, FileLinkQuery>`/context/workspaces/${workspaceId}/files/${itemId}/download-url`,
} as const;

export interface WorkFolder {
  path: string;
  type: CreateWorkspaceRequest["working_dir_type"];
}

export interface WorkspaceRecord {
  id: string;
  organization_id: string;
  name: string;
  type: "workspace" | "team_space";
  is_default: boolean;
  is_archived: boolean;
  /** Whether it is the one workspace that every member gets on the device they work on first. */
  is_home: boolean;
  last_activity_at: string;
  /** The project for which the workspace's person works here. */
  project_id?: string;
  agent_id?: string;
  device_id?: string;
  /** Rises whenever another device takes the workspace over. */
  config_version: number;
  working_dir?: string;
  working_dir_type?: string;
  /** Where it worked on devices that it has left, by their ids: there it finds its files again. */
  left_folders?: Record<string, WorkFolder>;
  /** How freely agents may work here at most; missing means that they always ask. */
  approval_grant?: ApprovalMode;
  /** What conversations were given less freedom by, so that they know what is left of theirs. */
  approval_lowered?: LoweredLimits;
  description?: string;
  /** The rules that agents follow here, whoever they are. */
  custom_rules?: string;
  execution_limits?: ExecutionLimits;
  created_at: string;
  updated_at: string;
}

/** The apps that are switched on or off. Those that aren't named are on. */
export interface AppSettings {
  apps: { id: string; enabled: boolean }[];
  disabled_apps: string[];
}

export interface EnsureHomeRequest {
  organization_id: string;
  name: string;
  device_id: string;
  working_dir: string;
  working_dir_type: "mixed";
}

export interface CreateWorkspaceRequest {
  organization_id: string;
  name: string;
  /** The device on which it works, by its id or by its installation. */
  device_id?: string;
  device_installation_id?: string;
  /** The folder on that device, with the whole path. */
  working_dir: string;
  working_dir_type: "code" | "mixed" | "doc";
}

/** Changes of a workspace. What is missing stays as it is. */
export interface UpdateWorkspaceRequest {
  name?: string;
  /** The folder on the device on which the workspace works. */
  working_dir?: string;
  working_dir_type?: CreateWorkspaceRequest["working_dir_type"];
  description?: string;
  custom_rules?: string;
  execution_limits?: ExecutionLimits;
  /** The texts that the person had before them: another text there is refused with VERSION_CONFLICT. */
  before?: { name?: string; description?: string; custom_rules?: string };
}

/** How long one run may go on. */
export interface ExecutionLimits {
  enabled?: boolean;
  /** How many steps a run may take: answers of the model with the tools that it calls. */
  max_iterations_per_run?: number;
  max_credits_per_run?: number | string;
}

/** "explore" and "plan" change nothing. */
export const SUBAGENT_TYPES = ["explore", "plan", "execute"] as const;
export type SubagentType = (typeof SUBAGENT_TYPES)[number];

export interface SubagentTemplateRequest {
  name: string;
  /** An emoji. */
  icon?: string;
  description?: string;
  subagent_type: SubagentType;
  is_enabled?: boolean;
  mode?: "wait" | "background";
  model_id?: string | null;
  thinking_level?: string | null;
  app_id?: string | null;
  system_prompt?: string;
  /** The tools that the subagent may use; none: all that its type may. */
  allowed_tools?: string[];
  denied_tools?: string[];
}

export interface SubagentRoleTemplate extends Required<SubagentTemplateRequest> {
  id: string;
  version: number;
}

/** Told to the windows of whoever owns the space. */
export const SPACE_EVENT = { LIST_CHANGED: "space_list_changed" } as const;

export type SpaceListChangedPayload = {
  action: "created" | "updated" | "deleted";
  space_id: string;
  organization_id: string;
};

export type WorkspaceErrorCode =
  /** A folder backs one workspace of an organisation on a device. */
  | "WORKING_DIR_CONFLICT"
  /** The person's last workspace stays: each device on which somebody works keeps one. */
  | "LAST_WORKSPACE"
  /** A subagent has the name already, and agents call them by their names. */
  | "SUBAGENT_NAME_TAKEN";

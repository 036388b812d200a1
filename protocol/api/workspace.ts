import type { ApprovalMode } from "../agent/operations.ts";
import { get, path, post } from "./path.ts";

/** Workspaces: where agents and people work. */
export const WORKSPACE = {
  LIST: get<{ workspaces: WorkspaceRecord[] }, { organization_id?: string | undefined }>`/context/workspaces`,
  /** Creates the organisation's home workspace on a device, or answers the one that stands. */
  ENSURE_HOME: post<WorkspaceRecord, EnsureHomeRequest>`/context/workspaces/ensure-home`,
  CREATE: post<WorkspaceRecord, CreateWorkspaceRequest>`/context/workspaces`,
  APPROVAL_GRANT: (workspaceId: string) => path`/context/workspaces/${workspaceId}/approval-grant`,
  AVAILABLE_TOOLS: (workspaceId: string) => path`/context/workspaces/${workspaceId}/available-tools`,
  APP_SETTINGS: (workspaceId: string) => path`/context/workspaces/${workspaceId}/app-settings`,
  SEARCH: (workspaceId: string) => path`/context/workspaces/${workspaceId}/search`,
  CONTEXT_ITEMS: (workspaceId: string) => path`/context/workspaces/${workspaceId}/items`,
  TRASH: (workspaceId: string) => path`/context/workspaces/${workspaceId}/trash`,
  FILE_UPLOAD: (workspaceId: string) => path`/context/workspaces/${workspaceId}/files`,
  FILE_DOWNLOAD_URL: (workspaceId: string, itemId: string) =>
    path`/context/workspaces/${workspaceId}/files/${itemId}/download-url`,
} as const;

export interface WorkspaceRecord {
  id: string;
  organization_id: string;
  name: string;
  type: "workspace" | "team_space";
  is_default: boolean;
  is_archived: boolean;
  /** The one workspace that every member gets on the device they work on first. */
  is_home: boolean;
  last_activity_at: string;
  agent_id?: string;
  device_id?: string;
  /** Rises whenever another device takes the workspace over. */
  config_version: number;
  working_dir?: string;
  working_dir_type?: string;
  /** How freely agents may work here at most; missing means that they always ask. */
  approval_grant?: ApprovalMode;
  created_at: string;
  updated_at: string;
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
  /** On that device, with the whole path. */
  working_dir: string;
  working_dir_type: "code" | "mixed" | "doc";
}

/** A folder backs one workspace of an organisation on a device. */
export type WorkspaceErrorCode = "WORKING_DIR_CONFLICT";

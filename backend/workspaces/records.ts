/*
 * Describes a workspace as its database row holds it and turns that row into the record that the
 * API answers with. The row keeps flags as numbers and nested values as JSON text, and the
 * conversion undoes both.
 */
import type { ApprovalMode } from "#protocol/agent/operations.ts";
import type { WorkspaceRecord } from "#protocol/api/workspace.ts";

/** Where a workspace stands among others. */
export interface WorkspacePlace {
  organization_id: string;
  user_id: string;
  /**
   * Null when no device is bound; bind in routes.ts fills it.
   */
  device_id: string | null;
}

export interface WorkspaceRow extends WorkspacePlace {
  id: string;
  name: string;
  is_home: number;
  is_archived: number;
  /** The project for which the workspace's person works here. */
  project_id: string | null;
  agent_id: string | null;
  working_dir: string | null;
  working_dir_type: string | null;
  /**
   * JSON object from device id to the path and type of the folder used there before moving away.
   */
  left_folders: string;
  /**
   * Goes up by one with each move to another device, not with ordinary edits.
   */
  config_version: number;
  approval_grant: ApprovalMode | null;
  approval_lowered: string;
  description: string;
  custom_rules: string;
  execution_limits: string | null;
  last_activity_at: string;
  created_at: string;
  updated_at: string;
}

/**
 * Optional columns that are null or empty are left out of the record, and is_home fills both
 * is_default and is_home.
 */
export function recordOf(row: WorkspaceRow): WorkspaceRecord {
  return {
    id: row.id,
    organization_id: row.organization_id,
    name: row.name,
    type: "workspace",
    is_default: Boolean(row.is_home),
    is_home: Boolean(row.is_home),
    is_archived: Boolean(row.is_archived),
    config_version: row.config_version,
    last_activity_at: row.last_activity_at,
    created_at: row.created_at,
    updated_at: row.updated_at,
    ...(row.project_id && { project_id: row.project_id }),
    ...(row.agent_id && { agent_id: row.agent_id }),
    ...(row.device_id && { device_id: row.device_id }),
    ...(row.working_dir && { working_dir: row.working_dir }),
    ...(row.working_dir_type && { working_dir_type: row.working_dir_type }),
    left_folders: JSON.parse(row.left_folders),
    ...(row.approval_grant && { approval_grant: row.approval_grant }),
    approval_lowered: JSON.parse(row.approval_lowered),
    ...(row.description && { description: row.description }),
    ...(row.custom_rules && { custom_rules: row.custom_rules }),
    ...(row.execution_limits && { execution_limits: JSON.parse(row.execution_limits) }),
  };
}

/*
 * Wraps the server's workspace calls in typed functions, each of which sends one request and
 * passes its failure on to the caller. The exception is the combined listing, which joins
 * workspaces and projects into one array.
 */
import type { ApprovalMode } from "#protocol/agent/operations.ts";
import { PROJECT } from "#protocol/api/project.ts";
import {
  type CreateWorkspaceRequest,
  type EnsureHomeRequest,
  type UpdateWorkspaceRequest,
  WORKSPACE,
  type WorkspaceRecord,
} from "#protocol/api/workspace.ts";
import { apiService } from "#src/services/api.ts";

/**
 * The methods refer to the object by its name rather than by "this", so they also work when passed
 * around alone.
 */
export const WorkspaceApiService = {
  /** An organisation's workspaces, and the projects to which the person belongs. */
  async listSpaces(organizationId: string): Promise<WorkspaceRecord[]> {
    // Both requests run at the same time, and if either fails the whole listing fails; there is no
    // partial result.
    const [workspaces, { projects }] = await Promise.all([
      WorkspaceApiService.list(organizationId),
      apiService.call(PROJECT.LIST, { query: { organization_id: organizationId } }),
    ]);
    // Workspaces come first, then projects, each in the order the server gave.
    return [...workspaces, ...projects];
  },

  // Unwraps the answer, so callers get the bare array.
  list: async (organizationId?: string): Promise<WorkspaceRecord[]> =>
    (await apiService.call(WORKSPACE.LIST, { query: { organization_id: organizationId } })).workspaces,

  /** The organisation's home workspace on a device; made on the first call. */
  ensureHome: (home: EnsureHomeRequest): Promise<WorkspaceRecord> =>
    apiService.call(WORKSPACE.ENSURE_HOME, { body: home }),

  create: (workspace: CreateWorkspaceRequest): Promise<WorkspaceRecord> =>
    apiService.call(WORKSPACE.CREATE, { body: workspace }),

  // The id goes into the path, and the body holds only the patch.
  update: (workspaceId: string, patch: UpdateWorkspaceRequest): Promise<WorkspaceRecord> =>
    apiService.call(WORKSPACE.UPDATE(workspaceId), { method: "PATCH", body: patch }),

  /** How freely agents may work there at most. */
  updateApprovalGrant: (workspaceId: string, grant: ApprovalMode): Promise<WorkspaceRecord> =>
    apiService.call(WORKSPACE.APPROVAL_GRANT(workspaceId), {
      method: "PATCH",
      body: { approval_grant: grant },
    }),

  delete: (workspaceId: string) => apiService.call(WORKSPACE.DELETE(workspaceId), { method: "DELETE" }),
};

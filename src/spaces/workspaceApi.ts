import {
  type CreateWorkspaceRequest,
  type EnsureHomeRequest,
  WORKSPACE,
  type WorkspaceRecord,
} from "#protocol/api/workspace.ts";
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import { requestTo } from "#src/services/apiAdapter.ts";
import { authenticatedRequest } from "#src/services/authenticatedRequest.ts";

export const WorkspaceApiService = {
  async list(organizationId?: string): Promise<WorkspaceRecord[]> {
    const query = organizationId ? `?organization_id=${encodeURIComponent(organizationId)}` : "";
    const data = await request<{ workspaces?: WorkspaceRecord[] }>(
      "GET",
      WORKSPACE.LIST + query,
      "Failed to list workspaces",
    );
    return data?.workspaces ?? [];
  },

  /** The organisation's home workspace on a device; made on the first call. */
  ensureHome: (home: EnsureHomeRequest): Promise<WorkspaceRecord> =>
    request("POST", WORKSPACE.ENSURE_HOME, "Failed to ensure home workspace", home),

  create: (workspace: CreateWorkspaceRequest): Promise<WorkspaceRecord> =>
    request("POST", WORKSPACE.CREATE, "Failed to create workspace", workspace),
};

async function request<Data>(method: string, path: string, failure: string, body?: object): Promise<Data> {
  const response = await authenticatedRequest(requestTo(path, { method, body }));
  const envelope = response.data as ApiEnvelope<Data> | null;
  if (response.status !== 200 || !envelope?.success) throw new Error(envelope?.message || failure);
  return envelope.data as Data;
}

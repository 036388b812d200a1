import { path } from "./path.ts";

/** Agents, what they may do by themselves, and the agents of an organisation. */
export const AGENT = {
  CREATE: "/context/agents",
  DETAIL: (agentId: string) => path`/context/agents/${agentId}`,
  UPDATE: (agentId: string) => path`/context/agents/${agentId}`,
  /** Puts the agent out of service; it can come back. */
  DELETE: (agentId: string) => path`/context/agents/${agentId}`,
  PERMANENT_DELETE: (agentId: string) => path`/context/agents/${agentId}/permanent`,
  REACTIVATE: (agentId: string) => path`/context/agents/${agentId}/reactivate`,
  PREFERRED_MODEL: (agentId: string) => path`/context/agents/${agentId}/preferred-model`,
  SKILLS: (agentId: string) => path`/context/agents/${agentId}/skills`,
} as const;

export const ORGANIZATION_AGENT = {
  LIST: (organizationId: string) => path`/context/organizations/${organizationId}/agents`,
} as const;

/** Approvals that a workspace remembers, so that its agents need not ask again. */
export const APPROVAL_MEMO = {
  GET: (workspaceId: string) => path`/context/workspaces/${workspaceId}/approval-memo`,
  REVOKE_ALL: (workspaceId: string) => path`/context/workspaces/${workspaceId}/approval-memo/revoke-all`,
  DELETE: (workspaceId: string, entryId: string) =>
    path`/context/workspaces/${workspaceId}/approval-memo/${entryId}`,
} as const;

import type { CreateOrgMcpConnectionRequest, OrgMcpConnection } from "../connectors/records.ts";
import { get, post, remove } from "./path.ts";

/** Connectors that an organisation's members share: where they are, and nobody's keys. */
export const MCP_CONNECTION = {
  LIST_ORG: (organizationId: string) =>
    get<{ connections: OrgMcpConnection[]; total: number }>`/mcp/organizations/${organizationId}/connections`,
  CREATE_ORG: (organizationId: string) =>
    post<OrgMcpConnection, CreateOrgMcpConnectionRequest>`/mcp/organizations/${organizationId}/connections`,
  DELETE: (connectionId: string) => remove`/mcp/connections/${connectionId}`,
} as const;

/** Told to all members when one of them has shared a connector or taken it back. */
export const CONNECTOR_EVENT = { CHANGED: "mcp_connections_changed" } as const;

export interface ConnectorsChangedPayload {
  organization_id: string;
}

/** Signing in to services that want a secret of Norvane's own, which the backend keeps. */
export const INTEGRATION = {
  GITHUB: get<{ is_set_up: boolean }>`/integrations/github`,
  START_GITHUB: post<{ authorize_url: string }, StartGitHubRequest>`/integrations/github/oauth/start`,
  /** Gives out a token, for the host alone: no page gets one. */
  REDEEM_GITHUB: post<{ access_token: string }, RedeemGitHubRequest>`/integrations/github/oauth/redeem`,
} as const;

export interface StartGitHubRequest {
  organization_id: string;
  state: string;
  code_challenge: string;
  code_challenge_method: "S256";
  /** The address on the person's computer to which GitHub sends them back. */
  return_address: string;
}

export interface RedeemGitHubRequest {
  code: string;
  code_verifier: string;
  return_address: string;
}

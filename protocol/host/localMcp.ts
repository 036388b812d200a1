import type {
  McpConnection,
  McpConnectionDetail,
  McpDiscoverySnapshot,
  McpReach,
  McpTransport,
} from "../connectors/records.ts";
import type { Unsubscribe } from "./envelope.ts";

/**
 * The connectors of whoever is signed in on this computer. Failures that people can do something about have a code,
 * which stands in their words, too: "MCP_ERR:TIMEOUT".
 */
export interface LocalMcpOperations {
  /** What other programs have set up here. Starts nothing. */
  discover(): Promise<McpDiscoverySnapshot>;
  listConnections(): Promise<McpConnection[]>;
  getConnectionDetail(id: string): Promise<McpConnectionDetail>;
  saveManualConnection(connection: SaveMcpConnectionRequest): Promise<McpConnection>;
  importCandidate(id: string, options?: { attachToAgentId?: string }): Promise<McpConnection>;
  attachConnection(id: string, agentId: string, isAttached: boolean): Promise<McpConnection>;
  setConnectionEnabled(id: string, enabled: boolean): Promise<McpConnection>;
  deleteConnection(id: string): Promise<void>;
  /** Starts or reaches it and asks what it offers. `openOAuthWindow`: the person is there to authorise it. */
  probeConnection(id: string, options?: ProbeMcpOptions): Promise<McpProbeAnswer>;
  cancelProbe(id: string): Promise<void>;
  /** The organisation's address, for the person's own keys. */
  upsertOrganizationMirror(mirror: McpOrganizationMirror): Promise<McpConnection>;
  shareConnectionToOrganization(id: string, organizationId: string): Promise<{ name: string }>;
  /** Signs in to GitHub in the person's browser, and gives the connector the key that comes of it. */
  authorizeWithGitHub(
    id: string,
    options: { organizationId: string; timeoutMs: number },
  ): Promise<McpConnection>;

  /** Sets what the connector's program may reach beyond its own box. */
  setReach(id: string, reach: McpReach): Promise<McpConnection>;
  /** Some connector has changed, also by another window or by itself. */
  onChanged(listener: () => void): Unsubscribe;
}

/** What the bridge's script does with programs of connectors, which asks where no page can answer for the person. */
export interface ConnectorProgramOperations {
  /** Reads all that a connector's program would start with. */
  read(id: string): Promise<string>;
  /** Allows a connector's program to start, with exactly these settings. */
  allow(id: string, launch: string): Promise<void>;
}

export interface SaveMcpConnectionRequest {
  /** The connector to change; missing for a new one. */
  connectionId?: string;
  name: string;
  description?: string;
  /** The agent that gets a new connector. */
  attachToAgentId?: string;
  enabled: boolean;
  transport: McpTransport;
}

export interface ProbeMcpOptions {
  timeoutMs?: number;
  openOAuthWindow?: boolean;
}

export interface McpProbeAnswer {
  ok: boolean;
  error?: string;
}

interface McpOrganizationMirror {
  orgConnectionId: string;
  name: string;
  description?: string;
  url: string;
  headerKeys: string[];
  enabled: boolean;
}

/** Stands in front of a failure's code, for which the windows have a text. */
export const MCP_ERROR_PREFIX = "MCP_ERR:";

export type McpErrorCode =
  /** A configuration that leads elsewhere keeps none of the keys. */
  | "KEYS_NEEDED"
  | "AUTHORIZATION_REQUIRED"
  | "AUTHORIZATION_CANCELLED"
  | "AUTHORIZATION_TIMEOUT"
  /** No box holds the program, and its person hasn't read yet what it would start. */
  | "PROGRAM_NOT_ALLOWED"
  /** The command follows. */
  | "PROGRAM_NOT_FOUND"
  /** The folder follows. */
  | "FOLDER_NEEDED"
  /** The addresses follow. */
  | "CONNECTION_REFUSED"
  | "TIMEOUT"
  /** The address follows. */
  | "UNREACHABLE"
  | "CRASHED"
  | "DISABLED"
  | "ADDRESS_HOLDS_KEY"
  | "PRIVATE_ADDRESS"
  | "GITHUB_NOT_SET_UP";

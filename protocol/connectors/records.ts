/** How a program or service is reached that gives agents tools, by the Model Context Protocol. */
export type McpTransport = McpHttpTransport | McpStdioTransport;

export interface McpHttpTransport {
  kind: "http";
  url: string;
  headers?: Record<string, string>;
}

/** A program on this computer, which speaks by its input and output. */
export interface McpStdioTransport {
  kind: "stdio";
  command: string;
  args?: string[];
  cwd?: string;
  env?: Record<string, string>;
}

/** A connector of the person as lists show it: nothing secret is in it, but masks. */
export interface McpConnection {
  id: string;
  name: string;
  description?: string;
  enabled: boolean;
  /** Ids of the agents that carry the connector. */
  attachedAgentIds: string[];
  /** How the last try of the connector ended; missing until somebody has tried it. */
  lastProbe?: McpProbeResult;
  transportKind: McpTransport["kind"];
  url?: string;
  command?: string;
  args?: string[];
  cwd?: string;
  source: McpSource;
  /** What the connector's program may do beyond its own box. */
  reach?: McpReach;
}

export interface McpSource {
  /** "manual": set up by its person. "organization": the organisation's address with the person's own keys. */
  kind: "manual" | "organization" | "found";
  /** The source's name for people: where it was found, or the organisation's word for it. */
  label: string;
  orgConnectionId?: string;
}

/** Folders and local servers of the person that a connector's program reaches, since they have ticked them. */
export interface McpReach {
  folders: string[];
  /** The ports on this computer that the program may reach. */
  ports: number[];
}

export interface McpProbeResult {
  ok: boolean;
  /** Why it failed, in the program's or service's own words, or "MCP_ERR:" with a code. */
  error?: string;
  /** ISO 8601. */
  probedAt: string;
  tools: McpToolSummary[];
  resources: { name: string }[];
  prompts: { name: string }[];
}

export interface McpToolSummary {
  name: string;
  /** The name by which agents call the tool, and by which it is limited in an agent's settings. */
  callName: string;
  description: string;
  /** Whether the tool says of itself that it only reads. */
  readsOnly: boolean;
}

export interface McpConnectionDetail extends McpConnection {
  /** How the connector is reached. Secret values are masks; sent back unchanged, they stay as they are. */
  transport: McpTransport;
}

/** What is set up on this computer for other programs. */
export interface McpDiscoverySnapshot {
  /** The time of the search, in milliseconds since 1970. */
  timestamp: number;
  candidates: McpDiscoveryCandidate[];
}

export interface McpDiscoveryCandidate {
  id: string;
  name: string;
  source: { label: string; path?: string };
  transportKind: McpTransport["kind"];
  url?: string;
  command?: string;
  args?: string[];
  /** Names alone. */
  envKeys: string[];
  headerKeys: string[];
  importedConnectionId?: string;
  attachedAgentIds?: string[];
}

/** A connector that a member has shared with the organisation: where it is, and no keys. */
export interface OrgMcpConnection {
  id: string;
  name: string;
  description: string;
  endpoint: string;
  enabled: boolean;
  /** Whether the organisation holds a key for it: false, as keys stay with each member. */
  has_credential: boolean;
  /** The headers that the connector wants, by their names; their values are empty. */
  config: { headers: Record<string, string> };
  created_by: string;
}

export interface CreateOrgMcpConnectionRequest {
  name: string;
  description?: string;
  endpoint: string;
  header_keys: string[];
}

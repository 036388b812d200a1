import type { McpConnection, OrgMcpConnection } from "#protocol/connectors/records.ts";
import { endpointUrlOf, normalizeEndpointUrl } from "#protocol/connectors/transport.ts";

/** The person's own keys for a connector of the organisation. */
export const mirrorOf = (shared: OrgMcpConnection, connections: readonly McpConnection[]) =>
  connections.find(({ source }) => source.orgConnectionId === shared.id);

/** A connector that the person had by themselves, and that reaches the same service. */
export const personalFor = (shared: OrgMcpConnection, connections: readonly McpConnection[]) =>
  connections.find((each) => each.source.kind !== "organization" && isAt(each, shared.endpoint));

/** What became of a connector that its person has shared. */
export const sharedFrom = (connection: McpConnection, shared: readonly OrgMcpConnection[]) =>
  connection.source.kind === "organization"
    ? shared.find(({ id }) => id === connection.source.orgConnectionId)
    : shared.find(({ endpoint }) => isAt(connection, endpoint));

/** An address is shared once: of several connectors that reach it, the one by whose name it was. */
export function isSharedBy(
  userId: string | undefined,
  connection: McpConnection,
  connections: readonly McpConnection[],
  shared: readonly OrgMcpConnection[],
): boolean {
  const known = sharedFrom(connection, shared);
  if (!known || known.created_by !== userId) return false;
  const namesake = connections.find((each) => each.name === known.name && isAt(each, known.endpoint));
  return !namesake || namesake.id === connection.id;
}

function isAt(connection: McpConnection, endpoint: string): boolean {
  const own = endpointUrlOf(connection);
  return own !== undefined && normalizeEndpointUrl(own) === normalizeEndpointUrl(endpoint);
}

export interface PendingAgentAssignments {
  additions: string[];
  removals: string[];
}

/** What to change so that afterwards just the chosen agents carry the connector, of those that the person manages. */
export function changesBetween(
  attached: readonly string[],
  chosen: ReadonlySet<string>,
  manageable: readonly string[],
): PendingAgentAssignments {
  return {
    additions: manageable.filter((id) => chosen.has(id) && !attached.includes(id)),
    removals: manageable.filter((id) => !chosen.has(id) && attached.includes(id)),
  };
}

import { useQuery } from "@tanstack/react-query";
import { MCP_CONNECTION } from "#protocol/api/connector.ts";
import type { McpConnection, OrgMcpConnection } from "#protocol/connectors/records.ts";
import type { LocalMcpOperations } from "#protocol/host/localMcp.ts";
import { norvane } from "#src/bridge/host.ts";
import { useFurtherMentions } from "#src/chat/runtime/useFurtherMentions.ts";
import { apiService } from "#src/services/api.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { sourceText } from "./serviceName.ts";

const CONNECTIONS = ["connectors", "connections"];
const FOUND = ["connectors", "found"];
const OF_ORGANIZATION = ["connectors", "organization"];

/** The host's part of the connectors, which every window of Norvane has. */
export const localMcp = () => norvane()!.localMcp as LocalMcpOperations;

/** The person's connectors on this computer; all who show them share one reading. */
export const useConnections = () =>
  useQuery({
    queryKey: CONNECTIONS,
    queryFn: () => localMcp().listConnections(),
    placeholderData: (last) => last,
  });

/** What other programs on this computer are set up for. */
export const useDiscovery = () => useQuery({ queryKey: FOUND, queryFn: () => localMcp().discover() });

export const useOrganizationConnections = (organizationId: string | null) =>
  useQuery({
    queryKey: [...OF_ORGANIZATION, organizationId],
    queryFn: async () => (await apiService.call(MCP_CONNECTION.LIST_ORG(organizationId!))).connections,
    enabled: organizationId !== null,
  });

export interface ConnectorLists {
  connections: readonly McpConnection[];
  shared: readonly OrgMcpConnection[];
}

/** Lets people who write to an agent point it to a connector that it doesn't carry. */
export async function offerMentions(): Promise<void> {
  const usable = (await readConnections()).filter(({ enabled, lastProbe }) => enabled && lastProbe?.ok);
  const refs = usable.map(({ id, name, source }) => ({
    id: `mcp_server:${id}`,
    type: "mcp_server",
    resourceId: id,
    label: name,
    meta: { serverName: name, sourceLabel: sourceText(source) },
  }));
  useFurtherMentions.setState({ connectors: refs });
}

/** Something has changed here or in another window. Settles when what is in sight is fresh. */
export async function refreshConnectors(): Promise<void> {
  await Promise.all([CONNECTIONS, FOUND].map((queryKey) => queryClient.invalidateQueries({ queryKey })));
}

export const refreshOrganizationConnectors = () =>
  queryClient.invalidateQueries({ queryKey: OF_ORGANIZATION });

/** The latest ones, for what goes on after an answer of the host. */
export const readConnections = () =>
  queryClient.fetchQuery({
    queryKey: CONNECTIONS,
    queryFn: () => localMcp().listConnections(),
    staleTime: 0,
  });

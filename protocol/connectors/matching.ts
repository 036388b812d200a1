import { isOAuthReady, MCP_CATALOG, type McpCatalogEntry } from "./catalog.ts";
import type { McpConnection } from "./records.ts";
import { endpointUrlOf, normalizeEndpointUrl, stdioIdentity } from "./transport.ts";

type Reached = Pick<McpConnection, "url" | "command" | "args">;

/** The first of these connections that reaches the entry's service, by whatever way. */
export const matchCatalogConnection = <Connection extends Reached>(
  entry: McpCatalogEntry,
  connections: readonly Connection[],
): Connection | undefined => connections.find((connection) => reaches(connection, entry));

export const findCatalogEntryForConnection = (connection: Reached): McpCatalogEntry | undefined =>
  MCP_CATALOG.find((entry) => reaches(connection, entry));

function reaches(
  connection: Reached,
  { transport, legacyStdioPackages, legacyRemoteUrls = [] }: McpCatalogEntry,
) {
  const { command, args = [] } = connection;
  if (
    command !== undefined &&
    legacyStdioPackages?.some((name) => args.some((each) => isPackage(each, name)))
  )
    return true;
  const endpoint = endpointUrlOf(connection);
  if (endpoint) {
    const wanted = [endpointUrlOf(transport) ?? [], legacyRemoteUrls].flat();
    return wanted.some((url) => normalizeEndpointUrl(url) === normalizeEndpointUrl(endpoint));
  }
  return (
    transport.kind === "stdio" &&
    command !== undefined &&
    stdioIdentity(command, args) === stdioIdentity(transport.command, transport.args)
  );
}

/** Whether an argument names this package; another one may have the name within its own. */
const isPackage = (argument: string, name: string) => argument === name || argument.startsWith(`${name}@`);

/** The page on which a service gives out its keys. */
export function resolveCredentialUrl({
  connection,
  endpoint,
  name,
}: {
  connection?: Reached | undefined;
  endpoint?: string;
  name?: string;
}): string | undefined {
  const wanted = endpoint && normalizeEndpointUrl(endpoint);
  const entry =
    (connection && findCatalogEntryForConnection(connection)) ??
    (wanted
      ? MCP_CATALOG.find(({ transport }) => normalizeEndpointUrl(endpointUrlOf(transport) ?? "") === wanted)
      : undefined) ??
    (name?.trim() ? MCP_CATALOG.find((each) => each.name === name.trim()) : undefined);
  return entry?.credentialUrl;
}

/** What its person must still do before the connection works; nothing when it has. */
export function requiredAuthKind(
  connection: Pick<McpConnection, "lastProbe">,
  entry: McpCatalogEntry | undefined,
): McpCatalogEntry["authKind"] | undefined {
  if (!entry || connection.lastProbe?.ok) return undefined;
  return entry.authKind !== "oauth" || isOAuthReady(entry) ? entry.authKind : undefined;
}

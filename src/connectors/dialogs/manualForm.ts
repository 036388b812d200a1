/*
 * Turns the typed form into a save request, or into the text key of the first rule it breaks.
 * Callers tell the two apart by whether the result is a string.
 */
import { parseMcpServers } from "#protocol/connectors/transport.ts";
import type { SaveMcpConnectionRequest } from "#protocol/host/localMcp.ts";
import type { TextKey } from "#src/locales/textKey.ts";

export interface ManualConnectionForm {
  /** The connector's id; missing for a new one. */
  connectionId?: string;
  name: string;
  description: string;
  enabled: boolean;
  jsonConfig: string;
}

export const EMPTY_FORM: ManualConnectionForm = { name: "", description: "", enabled: true, jsonConfig: "" };

/** What the host is to save, or why it can't be. */
export function validateManualConnectionForm({
  connectionId,
  name,
  description,
  enabled,
  jsonConfig,
}: ManualConnectionForm): SaveMcpConnectionRequest | TextKey {
  if (!jsonConfig.trim()) return "space:mcpConnections.validation.jsonConfigRequired";
  let configuration: unknown;
  try {
    configuration = JSON.parse(jsonConfig);
  } catch {
    return "space:mcpConnections.validation.invalidJson";
  }
  // Splits off the first server, so none at all and more than one can be told apart below.
  const [server, ...others] = parseMcpServers(configuration);
  if (!server) return "space:mcpConnections.validation.missingCommandOrUrl";
  if (others.length > 0) return "space:mcpConnections.validation.multipleServers";
  // A typed name wins over the configuration's: " My shop " beats "shop" and is trimmed, while
  // blanks fall back to "shop".
  const ownName = name.trim() || server.name || "";
  if (!ownName) return "space:mcpConnections.validation.nameRequired";
  // A missing id and a blank description are left out instead of being sent empty.
  return {
    ...(connectionId && { connectionId }),
    name: ownName,
    ...(description.trim() && { description: description.trim() }),
    enabled,
    transport: server.transport,
  };
}

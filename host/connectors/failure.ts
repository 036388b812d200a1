import { MCP_ERROR_PREFIX, type McpErrorCode } from "#protocol/host/localMcp.ts";
import { HostFailure } from "../core/failure.ts";

/** A failure that people can do something about: its code stands in its words, as the windows expect it. */
export const connectorFailure = (code: McpErrorCode, detail = "") =>
  new HostFailure(code, `${MCP_ERROR_PREFIX}${code}${detail && ` ${detail}`}`, detail || undefined);

import { MCP_ERROR_PREFIX, type McpErrorCode } from "#protocol/host/localMcp.ts";
import { messageOf } from "#src/bridge/values.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";

/** A failure that the host has a code for. */
export function codeIn(message = ""): { code: McpErrorCode; detail: string } | undefined {
  if (!message.startsWith(MCP_ERROR_PREFIX)) return undefined;
  const [code = "", ...detail] = message.slice(MCP_ERROR_PREFIX.length).split(" ");
  return { code: code as McpErrorCode, detail: detail.join(" ") };
}

/**
 * The text of a connector's error, in the person's language where the host has a code for it, else in the words of
 * whoever failed.
 */
export function connectorErrorText(message = ""): string {
  const known = codeIn(message);
  return known
    ? i18n.t(`space:mcpConnections.errors.${known.code}`, { detail: known.detail, defaultValue: message })
    : message;
}

/** The same of a call that has failed, which may have a code of another kind. */
export function connectorFailureText(error: unknown): string {
  const message = messageOf(error);
  return codeIn(message) ? connectorErrorText(message) : failureText(error, message);
}

export function toastActionFailed(error: unknown): void {
  toast.error(i18n.t("space:mcpConnections.actionFailed", "Action failed"), {
    description: connectorFailureText(error),
  });
}

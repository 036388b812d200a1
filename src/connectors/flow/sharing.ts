/*
 * Shares a connector with the organization and takes it back again. Both exported functions send
 * one request, report a failure in a toast and throw it on, so a dialog that awaits them can tell
 * failure from success. The organization's list is refreshed only after the request has gone
 * through.
 */
import { MCP_CONNECTION } from "#protocol/api/connector.ts";
import type { McpConnection, OrgMcpConnection } from "#protocol/connectors/records.ts";
import { messageOf } from "#src/bridge/values.ts";
import { apiService } from "#src/services/api.ts";
import { errorCodeOf, failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import { localMcp, refreshOrganizationConnectors } from "../data/queries.ts";

/** Says what went wrong and fails, so that the question stays open. */
export async function shareConnection(
  { id, name }: McpConnection,
  organizationId: string,
  shared: readonly OrgMcpConnection[],
): Promise<void> {
  try {
    const answer = await localMcp().shareConnectionToOrganization(id, organizationId);
    toast.success(
      i18n.t("space:mcpConnections.shareToOrg.success", "「{{name}}」已共享给组织", {
        name: answer.name || name,
      }),
    );
  } catch (error) {
    // The clash ignores case, so the message uses the organization's own spelling: sharing
    // "github" beside a listed "GitHub" names "GitHub". With no such entry the connector's own
    // name serves.
    const known = shared.find((each) => each.name.toLowerCase() === name.toLowerCase());
    toast.error(i18n.t("space:mcpConnections.shareToOrg.failed", "共享给组织失败"), {
      description: whyNotShared(error, known?.name ?? name),
    });
    throw error;
  }
  // Stands outside the try, so a refresh that fails isn't reported as a failed share.
  await refreshOrganizationConnectors();
}

function whyNotShared(error: unknown, name: string): string {
  // The two conflicts get a text that tells the person what to change; any other error falls
  // through to the general failure text.
  if (errorCodeOf(error) === "MCP_CONNECTION_NAME_CONFLICT")
    return i18n.t(
      "space:mcpConnections.shareToOrg.nameConflict",
      "组织内已存在相同名称的连接器（{{name}}），请更换后再共享",
      { name },
    );
  if (errorCodeOf(error) === "MCP_CONNECTION_ENDPOINT_CONFLICT")
    return i18n.t(
      "space:mcpConnections.shareToOrg.endpointConflict",
      "组织内已存在相同 endpoint 的连接器，请更换后再共享",
    );
  return failureText(error, messageOf(error));
}

/** Stops sharing a connector. Fails likewise. Whoever uses it already keeps it. */
export async function unshareConnection({ id, name }: OrgMcpConnection): Promise<void> {
  try {
    await apiService.call(MCP_CONNECTION.DELETE(id), { method: "DELETE" });
  } catch (error) {
    toast.error(i18n.t("space:mcpConnections.removeFromOrg.failed", "从组织移除失败"), {
      description: failureText(error, messageOf(error)),
    });
    throw error;
  }
  await refreshOrganizationConnectors();
  toast.success(
    i18n.t("space:mcpConnections.removeFromOrg.success", "「{{name}}」已从组织精选中移除", { name }),
  );
}

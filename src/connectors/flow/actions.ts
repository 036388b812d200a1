import { create } from "zustand";
import type { McpConnection, OrgMcpConnection } from "#protocol/connectors/records.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import { connectorFailureText, toastActionFailed } from "../data/errors.ts";
import { localMcp, readConnections, refreshConnectors } from "../data/queries.ts";
import type { PendingAgentAssignments } from "../data/relations.ts";

const log = createLogger("Connectors");

/** What a person has begun and the host works on: buttons wait, and the one that was pressed says so. */
export const useBusyConnector = create<{ busyKey: string | null }>()(() => ({ busyKey: null }));

/** Runs one action at a time. A failure is told; the answer says whether it worked. */
export async function runManagedAction(busyKey: string, action: () => Promise<unknown>): Promise<boolean> {
  useBusyConnector.setState({ busyKey });
  try {
    await action();
    return true;
  } catch (error) {
    log.warn(`${busyKey} failed:`, error);
    toastActionFailed(error);
    return false;
  } finally {
    await refreshConnectors();
    useBusyConnector.setState({ busyKey: null });
  }
}

/** An agent gets the connector, or loses it. One that was off is on again by that. */
export const carry = (connection: McpConnection, agentId: string, isCarried: boolean) =>
  runManagedAction(`scope-mount:${connection.id}`, async () => {
    if (isCarried && !connection.enabled) await localMcp().setConnectionEnabled(connection.id, true);
    await localMcp().attachConnection(connection.id, agentId, isCarried);
    toast.success(
      isCarried
        ? i18n.t("space:mcpConnections.agentScope.mountSuccess", "已挂到当前 Agent")
        : i18n.t("space:mcpConnections.agentScope.unmountSuccess", "已从当前 Agent 卸下"),
    );
  });

export const attach = (connection: McpConnection, agentId: string, isAttached: boolean) =>
  runManagedAction(`attach:${connection.id}:${agentId}`, async () => {
    await localMcp().attachConnection(connection.id, agentId, isAttached);
    toast.success(
      isAttached
        ? i18n.t("space:mcpConnections.spaceAttach.attachSuccess", "已启用到该 Agent")
        : i18n.t("space:mcpConnections.spaceAttach.detachSuccess", "已从该 Agent 停用"),
    );
  });

export const setEnabled = (connection: McpConnection, enabled: boolean) =>
  runManagedAction(`enable:${connection.id}`, async () => {
    await localMcp().setConnectionEnabled(connection.id, enabled);
    toast.success(
      enabled
        ? i18n.t("space:mcpConnections.enableSuccess", "连接已启用")
        : i18n.t("space:mcpConnections.disableSuccess", "连接已停用"),
    );
  });

export const deleteConnection = ({ id }: McpConnection) =>
  runManagedAction(`delete-${id}`, async () => {
    await localMcp().deleteConnection(id);
    toast.success(i18n.t("space:mcpConnections.deleteSuccess", "Connection deleted"));
  });

/** Whatever fails, the others go on. Answers how many of the agents carry the connector afterwards. */
export async function applyAgentAssignments(
  id: string,
  { additions, removals }: PendingAgentAssignments,
): Promise<boolean> {
  const answers = await Promise.allSettled([
    ...additions.map((agentId) => localMcp().attachConnection(id, agentId, true)),
    ...removals.map((agentId) => localMcp().attachConnection(id, agentId, false)),
  ]);
  await refreshConnectors();
  const failures = answers.flatMap((each) => (each.status === "rejected" ? [each.reason] : []));
  if (failures.length === 0) return true;
  const succeeded = answers.length - failures.length;
  toast.error(
    succeeded > 0
      ? i18n.t(
          "space:mcpConnections.managedAgents.partialFailed",
          "部分保存成功（{{succeeded}} 成功，{{failed}} 失败），已刷新为当前实际配置",
          { succeeded, failed: failures.length },
        )
      : i18n.t("space:mcpConnections.actionFailed", "操作失败"),
    { description: connectorFailureText(failures[0]) },
  );
  return false;
}

/** The organisation's connector on this computer, for the person's own keys. */
export const openMirror = ({ id, name, description, endpoint, enabled, config }: OrgMcpConnection) =>
  localMcp().upsertOrganizationMirror({
    orgConnectionId: id,
    name,
    ...(description && { description }),
    url: endpoint,
    headerKeys: Object.keys(config.headers),
    enabled,
  });

/** Agents that had the organisation's connector get the person's own, and lose the other once they have it. */
export async function moveBindings(mirror: McpConnection, personal: McpConnection): Promise<void> {
  const moves = mirror.attachedAgentIds.map(async (agentId) => {
    if (!personal.attachedAgentIds.includes(agentId))
      await localMcp().attachConnection(personal.id, agentId, true);
    await localMcp().attachConnection(mirror.id, agentId, false);
  });
  const failed = (await Promise.allSettled(moves)).find((each) => each.status === "rejected");
  await refreshConnectors();
  if (failed)
    toast.error(
      i18n.t("space:mcpConnections.migrateAgentsPartialFailed", "部分 Agent 绑定未能从组织镜像迁回「我的」"),
      { description: connectorFailureText(failed.reason) },
    );
}

/**
 * Opens a folder beside those that the connector's program reaches by now: it may need several, one question after the
 * other.
 */
export async function openTo(id: string, folder: string): Promise<void> {
  const { folders = [], ports = [] } = (await readConnection(id))?.reach ?? {};
  await localMcp().setReach(id, { folders: [...new Set([...folders, folder])], ports });
}

export const readConnection = async (id: string) => (await readConnections()).find((each) => each.id === id);

/*
 * Derives from a connection's record how far it is set up, which action comes next and which label
 * to show. The checks run in order and the first that applies decides, so their order is the
 * ranking of the states.
 */
import type { McpConnection } from "#protocol/connectors/records.ts";
import type { TextKey } from "#src/locales/textKey.ts";

export interface McpLifecycleState {
  lifecycle: "available" | "off" | "incomplete" | "ready" | "needs_repair";
  action: "connect" | "continue" | "manage" | "repair";
  /**
   * A key and not the text, so the caller has to translate it.
   */
  statusLabel: TextKey;
  /** How many of the agents that the person manages carry the connector. */
  assignedAgentCount: number;
}

/** How far a connector is on its way to being of use. */
export function deriveMcpLifecycleState(
  candidate: object | undefined,
  connection: McpConnection | undefined,
  manageableAgentIds: ReadonlySet<string>,
): McpLifecycleState {
  // The candidate matters only here: once there is a connection, it is ignored.
  if (!connection)
    return {
      lifecycle: "available",
      action: "connect",
      statusLabel: candidate ? "space:mcpConnections.status.found" : "space:mcpConnections.status.available",
      assignedAgentCount: 0,
    };
  // Attached to a and b while managing b and c gives 1.
  const assignedAgentCount = connection.attachedAgentIds.filter((id) => manageableAgentIds.has(id)).length;
  const unfinished = (statusLabel: TextKey): McpLifecycleState => ({
    lifecycle: "incomplete",
    action: "continue",
    statusLabel,
    assignedAgentCount,
  });
  const { enabled, lastProbe } = connection;
  // Keeps the "continue" action and the count; just the lifecycle differs.
  if (!enabled) return { ...unfinished("space:mcpConnections.status.off"), lifecycle: "off" };
  if (!lastProbe) return unfinished("space:mcpConnections.status.untested");
  if (!lastProbe.ok)
    return {
      lifecycle: "needs_repair",
      action: "repair",
      statusLabel: "space:mcpConnections.status.broken",
      assignedAgentCount,
    };
  // Comes after the probe checks, so a broken connector asks for repair even when no agent carries
  // it.
  if (assignedAgentCount === 0) return unfinished("space:mcpConnections.status.chooseAgent");
  return {
    lifecycle: "ready",
    action: "manage",
    statusLabel: "space:mcpConnections.status.ready",
    assignedAgentCount,
  };
}

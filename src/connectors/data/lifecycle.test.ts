/*
 * Checks which status label and agent count are derived for connections in different states.
 */
import { expect, it } from "vitest";
import type { McpConnection } from "#protocol/connectors/records.ts";
import { deriveMcpLifecycleState } from "./lifecycle.ts";

const probe = (ok: boolean) => ({ ok, probedAt: "", tools: [], resources: [], prompts: [] });
/**
 * The defaults make a ready connector, so each case overrides just what leads elsewhere.
 */
const connection = (more: Partial<McpConnection> = {}): McpConnection => ({
  id: "c",
  name: "Shop",
  enabled: true,
  attachedAgentIds: ["mine"],
  transportKind: "http",
  source: { kind: "manual", label: "JSON" },
  lastProbe: probe(true),
  ...more,
});

// The "off" case has a failed probe too, which pins down that being disabled is looked at before
// the probe. "chooseAgent" counts 0 because its one agent isn't in the managed set.
it.each<[string, number, McpConnection | undefined]>([
  ["available", 0, undefined],
  ["off", 1, connection({ enabled: false, lastProbe: probe(false) })],
  ["broken", 1, connection({ lastProbe: probe(false) })],
  ["chooseAgent", 0, connection({ attachedAgentIds: ["of another organization"] })],
  ["ready", 1, connection()],
])("a connector is %s", (status, count, known) => {
  const state = deriveMcpLifecycleState(undefined, known, new Set(["mine"]));
  expect([state.statusLabel, state.assignedAgentCount]).toEqual([
    `space:mcpConnections.status.${status}`,
    count,
  ]);
});

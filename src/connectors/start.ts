/*
 * Hooks connectors into the window: a marketplace tab, an agent card, chat cards for the connector
 * tools, and the subscriptions that keep the data fresh. All of it depends on the host's localMcp;
 * without that nothing is registered. A local change runs follow, which refreshes connectors and
 * mentions, while the gateway event and the reset action refresh those of the organization.
 */
import { CONNECTOR_EVENT } from "#protocol/api/connector.ts";
import { Plug } from "lucide-react";
import { registerToolCards } from "#src/chat/runtime/toolCards.tsx";
import { text } from "#src/bridge/values.ts";
import { norvane } from "#src/bridge/host.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { registerCapabilityTab } from "#src/skills/marketTabs.ts";
import { registerAgentCard } from "#src/spaces/agentCards.ts";
import { preloadable } from "#src/ui/preloadable.tsx";
import { offerMentions, refreshConnectors, refreshOrganizationConnectors } from "./data/queries.ts";

const log = createLogger("Connectors");

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  if (!norvane()?.localMcp) return;
  registerCapabilityTab({
    id: "connectors",
    label: "context:skills.marketplace.tabs.connectors",
    Panel: preloadable(() => import("./connectorsTab.tsx")),
  });
  registerAgentCard({
    id: "tools",
    column: "side",
    order: 20,
    Card: preloadable(() => import("./agent/agentToolsCarrySet.tsx")),
  });
  // The ?? passes over null and undefined alone: an input with both fields shows its tool, and one
  // without a tool shows its connector.
  const name = (input: Readonly<Record<string, unknown>>) => text(input.tool ?? input.connector);
  registerToolCards({
    connector_tools: {
      icon: Plug,
      labelKey: "space:mcpConnections.steps.search",
      compactSummary: ({ query }) => text(query),
    },
    use_connector_tool: { icon: Plug, labelKey: "space:mcpConnections.steps.use", compactSummary: name },
    connector_resource: { icon: Plug, labelKey: "space:mcpConnections.steps.read", compactSummary: name },
    connector_prompt: { icon: Plug, labelKey: "space:mcpConnections.steps.read", compactSummary: name },
  });
  // Both refreshes run side by side, and a rejection of either ends in one warning, so callers can
  // drop the promise.
  const follow = () =>
    Promise.all([refreshConnectors(), offerMentions()]).catch((error) =>
      log.warn("no newer connectors:", error),
    );
  // Subscribed before the first run below, so a change during that run starts another.
  norvane()?.localMcp?.onChanged?.(() => void follow());
  void follow();
  getGateway().on(CONNECTOR_EVENT.CHANGED, () => void refreshOrganizationConnectors());
  registerResetAction("connectors", "reconnected", () => refreshOrganizationConnectors());
}

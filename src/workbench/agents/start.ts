import { Bot } from "lucide-react";
import { useAgentsWorkbenchStore } from "#src/agents/useAgentsWorkbenchStore.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { registerDomain } from "#src/shell/domains.ts";
import { agentsOf } from "#src/spaces/useAgentStore.ts";
import { preloadable } from "#src/ui/preloadable.tsx";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  registerDomain({
    id: "agents",
    order: 20,
    icon: Bot,
    label: "sidebar:rail.domains.agents",
    Page: preloadable(() => import("./agentsPage.tsx")),
    place: {
      current() {
        const { organizationId, selectedAgentId, showDeactivated } = useAgentsWorkbenchStore.getState();
        return { organizationId, agentId: showDeactivated ? null : selectedAgentId, showDeactivated };
      },
      subscribe: (listener) =>
        useAgentsWorkbenchStore.subscribe((state, before) => {
          const isMoved =
            state.selectedAgentId !== before.selectedAgentId ||
            state.showDeactivated !== before.showDeactivated ||
            state.organizationId !== before.organizationId;
          if (isMoved) listener();
        }),
      isThere(place) {
        const { organizationId, agentId } = readPlace(place);
        if (organizationId !== accounts().organizationId()) return false;
        return !agentId || agentsOf(organizationId).some(({ id }) => id === agentId);
      },
      goTo(place) {
        const { agentId = null, showDeactivated } = readPlace(place);
        const { setSelectedAgentId, setShowDeactivated } = useAgentsWorkbenchStore.getState();
        if (showDeactivated) setShowDeactivated(true);
        else setSelectedAgentId(agentId);
      },
    },
  });
}

function readPlace(place: unknown) {
  const record = isRecord(place) ? place : {};
  return {
    organizationId: text(record["organizationId"]) ?? null,
    agentId: text(record["agentId"]),
    showDeactivated: record["showDeactivated"] === true,
  };
}

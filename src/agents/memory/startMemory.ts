import { MEMORY_EVENT } from "#protocol/api/memory.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { openAgentMemory } from "#src/spaces/agentMemoryFocus.ts";
import { registerMemoryCards } from "./memoryCards.tsx";
import { reloadMemory } from "./memoryQueries.ts";

/** Called once, when the window starts. */
export function startMemory(): void {
  registerMemoryCards();
  // by such a link agents lead to the switch of their notes
  contextRegistry.register({
    type: "agent",
    appId: "agent",
    renderPane: () => null,
    onSelect: ({ id }) => openAgentMemory({ agentId: id }),
  });
  getGateway().on(MEMORY_EVENT.CHANGED, ({ organization_id }) => void reloadMemory(organization_id));
  registerResetAction("agent-memory", "reconnected", reloadMemory);
}

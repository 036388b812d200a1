import { type AgentCard, type AgentCardProps, agentCards } from "#src/spaces/agentCards.ts";
import type { Agent } from "#src/spaces/useAgentStore.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { PanelErrorBoundary } from "#src/ui/panelErrorBoundary.tsx";
import { AgentMemoryGovernance } from "../memory/agentMemoryGovernance.tsx";
import { useMayChangeAgent } from "../rights.ts";
import { AgentRecentActivityList } from "./agentRecentActivityList.tsx";
import { AgentHeader } from "./agentHeader.tsx";
import { PermissionsCard } from "./permissionsCard.tsx";
import { RulesCard } from "./rulesCard.tsx";

/** Cards of this page and of other rooms, in one order. */
const OWN_CARDS = {
  main: [
    { id: "rules", order: 10, Card: RulesCard },
    { id: "memory", order: 20, Card: AgentMemoryGovernance },
  ],
  side: [
    { id: "permissions", order: 30, Card: PermissionsCard },
    { id: "activity", order: 40, Card: AgentRecentActivityList },
  ],
};

/** All about one agent: who it is, what it knows, has and may do, and what it did lately. */
export function AgentProfile({ agent }: { agent: Agent }) {
  const mayChange = useMayChangeAgent(agent);
  const props = { agent, mayChange };
  return (
    <>
      <AgentHeader {...props} />
      <div className="@container min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]">
        {/* all at once: one after another they would push each other down */}
        <LateParts>
          <div className="mx-auto grid max-w-[1120px] items-start gap-5 p-6 @3xl:grid-cols-[minmax(0,1fr)_320px] @3xl:px-10">
            <Column column="main" {...props} />
            <Column column="side" {...props} />
          </div>
        </LateParts>
      </div>
    </>
  );
}

function Column({ column, ...props }: AgentCardProps & Pick<AgentCard, "column">) {
  const cards = [...OWN_CARDS[column], ...agentCards(column)].sort((one, other) => one.order - other.order);
  return (
    <div className="flex min-w-0 flex-col gap-5">
      {cards.map(({ id, Card }) => (
        <PanelErrorBoundary key={id} name={id}>
          <Card {...props} />
        </PanelErrorBoundary>
      ))}
    </div>
  );
}

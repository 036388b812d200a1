import { Activity } from "react";
import { AgentsDetailCanvas } from "#src/agents/agentsDetailCanvas.tsx";
import { MyAgentsSidebarList } from "#src/agents/agentsSidebarList.tsx";
import { useFollowedAgents } from "#src/agents/useAgentsWorkbenchStore.ts";
import { cx } from "#src/ui/className.ts";
import { SidebarColumn } from "../layout/sidebarColumn.tsx";
import { Stage } from "../layout/stage.tsx";
import { SHEET } from "../tasks/sheets.tsx";

// always the same elements, which aren't drawn anew for whoever comes back to them
const SIDEBAR = (
  <SidebarColumn>
    <MyAgentsSidebarList />
  </SidebarColumn>
);
const DETAILS = <AgentsDetailCanvas />;

/** The agents of the organisation: who they are, what they know and may do, and what they did. */
export default function AgentsPage({ isInSight }: { isInSight: boolean }) {
  useFollowedAgents(isInSight);
  return (
    <>
      <Activity mode={isInSight ? "visible" : "hidden"}>{SIDEBAR}</Activity>
      <Stage isInSight={isInSight}>
        <section className={cx(SHEET, "flex-1")}>{DETAILS}</section>
      </Stage>
    </>
  );
}

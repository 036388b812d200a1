import { useMainNavStore } from "#src/shell/navigation.ts";
import { useAgentSettingsSheetStore } from "#src/spaces/useAgentSettingsSheetStore.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";

const AgentSettingsSheet = late(() => import("./sheet/agentSettingsSheet.tsx"));

/** Stands in the window's frame. While the person is elsewhere the sheet waits, with all that they have written. */
export function GlobalAgentSettingsSheetHost() {
  const { isOpen, spaceId, openedIn } = useAgentSettingsSheetStore();
  const isElsewhere = useMainNavStore(({ currentTab }) => currentTab !== openedIn);
  if (!isOpen || !spaceId) return null;
  return (
    <div hidden={isElsewhere}>
      <LateParts>
        <AgentSettingsSheet key={spaceId} spaceId={spaceId} />
      </LateParts>
    </div>
  );
}

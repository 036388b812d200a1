import { useAgentSettingsSheetStore } from "#src/spaces/useAgentSettingsSheetStore.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";

const AgentSettingsSheet = late(() => import("./sheet/agentSettingsSheet.tsx"));

/** Stands in the window's frame; the sheet comes with its first opening. */
export function GlobalAgentSettingsSheetHost() {
  const { isOpen, spaceId } = useAgentSettingsSheetStore();
  if (!isOpen || !spaceId) return null;
  return (
    <LateParts>
      <AgentSettingsSheet key={spaceId} spaceId={spaceId} />
    </LateParts>
  );
}

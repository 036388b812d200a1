import { Suspense } from "react";
import { useAgentSettingsSheetStore } from "#src/spaces/useAgentSettingsSheetStore.ts";
import { late } from "#src/ui/late.ts";

const AgentSettingsSheet = late(() => import("./sheet/agentSettingsSheet.tsx"));

/** Stands in the window's frame; the sheet comes with its first opening. */
export function GlobalAgentSettingsSheetHost() {
  const { isOpen, spaceId } = useAgentSettingsSheetStore();
  if (!isOpen || !spaceId) return null;
  return (
    <Suspense>
      <AgentSettingsSheet key={spaceId} spaceId={spaceId} />
    </Suspense>
  );
}

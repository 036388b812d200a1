/*
 * Puts the connector panel into a centred, scrolling column and hands it the effective
 * organization, the agent and what the person's roles allow.
 */
import { useHasRole } from "#src/accounts/ownRole.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import type { CapabilityTabProps } from "#src/skills/marketTabs.ts";
import { McpPanel } from "./panel/mcpPanel.tsx";

export default function ConnectorsTab({ agent }: CapabilityTabProps) {
  // The getter is called inside the selector, so the tab follows the resulting id.
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId());
  return (
    <div className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]">
      <div className="mx-auto max-w-[1080px] px-5 py-6">
        <McpPanel
          canManage={useHasRole("editor")}
          leads={useHasRole("admin")}
          organizationId={organizationId}
          agent={agent}
        />
      </div>
    </div>
  );
}

/*
 * Draws a sidebar row for each automation that belongs to a workspace, and opens it on a click.
 */
import { Timer } from "lucide-react";
import { useTranslation } from "react-i18next";
import { accounts } from "#src/services/accountsPort.ts";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";
import { useTrackerTaskList } from "../trackers.ts";
import { openAutomations } from "../model/useTrackerStore.ts";

/** The automations that work in a workspace, among its things. */
export function AutomationRows({ place }: { place: { spaceId: string } }) {
  const { t } = useTranslation("context");
  // Without an organization the query gets undefined, and while there is no data no rows are
  // drawn.
  const { data = [] } = useTrackerTaskList(accounts().organizationId() ?? undefined);
  // An automation without a workspace isn't bound to a place, so it shows up in every one.
  return data
    .filter(({ workspace_id }) => workspace_id === null || workspace_id === place.spaceId)
    .map(({ id, name }) => (
      <SidebarRow
        key={id}
        label={name}
        leading={<Timer />}
        trailing={t("appName.kivtracker", "自动化")}
        onClick={() => openAutomations(id)}
      />
    ));
}

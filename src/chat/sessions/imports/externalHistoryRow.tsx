/*
 * Shows in the sidebar how many archives belong to one workspace, and opens the history tab of the
 * import page. The archives are queried for the whole organization and counted here by
 * workspaceId; the tab it leads to lists them all, not just the counted ones.
 */
import { History } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";
import { openImportPage } from "./openImportPage.ts";
import { useExternalArchives } from "./queries.ts";

/** Leads from a workspace to what was brought over for it. */
export default function ExternalHistoryRow({ place }: { place: { spaceId: string } }) {
  const { t } = useTranslation("sidebar");
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganization()?.id);
  const { data = [] } = useExternalArchives(organizationId);
  const count = data.filter(({ workspaceId }) => workspaceId === place.spaceId).length;
  // Covers the time before the data arrives as well, since the default list is empty.
  if (count === 0) return null;
  return (
    <SidebarRow
      label={t("primaryNav.externalHistory", "外部历史")}
      leading={<History />}
      trailing={count}
      onClick={() => openImportPage("history")}
    />
  );
}

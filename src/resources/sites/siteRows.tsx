import { useQuery } from "@tanstack/react-query";
import { Globe } from "lucide-react";
import { useTranslation } from "react-i18next";
import { SITE } from "#protocol/api/site.ts";
import { apiService } from "#src/services/api.ts";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import { openTab } from "#src/shell/openTab.ts";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";

/** The sites of a workspace, among its things. */
export function SiteRows({ place: { spaceId, tabScopeKey } }: { place: TabContext & { spaceId: string } }) {
  const { t } = useTranslation("context");
  const { data = [] } = useQuery({
    queryKey: ["sites", spaceId],
    queryFn: async () => (await apiService.call(SITE.LIST, { query: { space_id: spaceId } })).sites,
  });
  return data.map(({ id, name }) => (
    <SidebarRow
      key={id}
      label={name}
      leading={<Globe />}
      trailing={t("appName.kivsite", "站点")}
      onClick={() => openTab(tabScopeKey, { type: "kivsite", id, title: name, meta: { spaceId } })}
    />
  ));
}

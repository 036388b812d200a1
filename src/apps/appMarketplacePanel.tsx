/*
 * Chooses between two layouts of the settings page for apps: the organisation's catalogue alone,
 * or two tabs that set it beside the apps of this computer. The choice rests on three sources that
 * load independently: the app center's snapshot, the server's plug-in catalogue and the host's
 * list of installed plug-ins. As long as none of them has an entry there are no tabs, so the page
 * can change its layout while it is open.
 */
import { useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { APP } from "#protocol/api/app.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { norvane } from "#src/bridge/host.ts";
import { apiService } from "#src/services/api.ts";
import { Page } from "#src/ui/page.tsx";
import { Tab, TabList, TabPanel, Tabs } from "#src/ui/tabs.tsx";
import { AppCatalogPanel } from "./catalog/appCatalogPanel.tsx";
import { AppCenterPanel } from "./center/appCenterPanel.tsx";
import { connectAppCenter, useAppCenterStore } from "./center/useAppCenterStore.ts";
import { installedPluginsKey, LocalPluginMarketplacePanel } from "./plugins/localPluginMarketplacePanel.tsx";

/** The organisation's apps, and beside them those of this computer, once there are any to have. */
export default function AppMarketplacePanel() {
  const { t } = useTranslation("settings");
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId()) ?? "";
  const hasApps = useAppCenterStore(({ snapshot }) => snapshot.items.length > 0);
  const { data: catalog } = useQuery({
    queryKey: ["app-sources"],
    queryFn: () => apiService.call(APP.CATALOG),
  });
  const { data: installed = [] } = useQuery({
    queryKey: installedPluginsKey(organizationId),
    // Without a host, or with one that lacks this call, the chain ends in undefined. The empty
    // list replaces it, because a query function may not resolve to undefined.
    queryFn: async () => (await norvane()?.personalPlugins?.listInstalled?.({ organizationId })) ?? [],
  });
  // The function it returns becomes the effect's cleanup. The connection is made here too, because
  // `AppCenterPanel` is mounted only after the snapshot has items.
  useEffect(connectAppCenter, []);
  const hasPlugins = installed.length > 0 || (catalog?.plugins.length ?? 0) > 0;
  const own = <AppCatalogPanel organizationId={organizationId} />;
  if (!hasApps && !hasPlugins)
    return (
      <Page
        title={t("appMarket.title", "应用市场")}
        subtitle={t("appCatalog.subtitle", "浏览并管理组织中可用的应用")}
      >
        {own}
      </Page>
    );
  return (
    <Page title={t("appMarket.title", "应用市场")}>
      <Tabs defaultValue="collaborative">
        <TabList aria-label={t("appMarket.title", "应用市场")}>
          <Tab value="collaborative">{t("appMarket.collaborativeSection", "协作应用")}</Tab>
          <Tab value="local">{t("appMarket.localSection", "本机应用")}</Tab>
        </TabList>
        <TabPanel value="collaborative" className="pt-4">
          {own}
        </TabPanel>
        <TabPanel value="local" className="flex flex-col gap-5 pt-4">
          {hasApps && <AppCenterPanel />}
          <LocalPluginMarketplacePanel organizationId={organizationId} catalog={catalog ?? { plugins: [] }} />
        </TabPanel>
      </Tabs>
    </Page>
  );
}

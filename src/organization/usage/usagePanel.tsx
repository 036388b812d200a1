/*
 * Shows the usage page for whichever organisation the store has selected, and nothing while none
 * is. The default export picks the organisation and hands it down, so the inner component can
 * count on having one. OwnBudget stands above the tabs and stays in view whichever tab is open,
 * while Overview and Requests each fill a panel.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { type Organization, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { Page } from "#src/ui/page.tsx";
import { Tab, TabList, TabPanel, Tabs } from "#src/ui/tabs.tsx";
import { OwnBudget } from "./ownBudget.tsx";
import { Overview } from "./overview.tsx";
import { Requests } from "./requests.tsx";

type UsageTab = "overview" | "requests";

/** The settings section that says what the organisation's agents use, and who of its people how much. */
export default function OrganizationUsageDashboard() {
  const organization = useOrganizationStore((state) => state.selectedOrganization);
  // The key remounts the page when another organisation is selected, so its tab state starts
  // afresh instead of carrying over.
  return organization && <Usage key={organization.id} organization={organization} />;
}

function Usage({ organization }: { organization: Organization }) {
  const { t } = useTranslation("settings");
  const wanted = useSettingsSpaceStore(({ route }) =>
    route?.category === "organization" ? route.tab : undefined,
  );
  // The route's tab only seeds this state at mount; from then on the tabs set it. Any value but
  // "requests", a missing one included, opens the overview.
  const [tab, setTab] = useState<UsageTab>(wanted === "requests" ? "requests" : "overview");
  return (
    <Page
      title={t("usage.title")}
      subtitle={t(
        "usage.whatCreditsAre",
        "1 credit 约为模型首次阅读 1000 个 token；再次从缓存读取按十分之一计，写出按五倍计。",
      )}
    >
      <OwnBudget organizationId={organization.id} />
      <Tabs look="segmented" value={tab} onValueChange={setTab}>
        <TabList>
          <Tab value="overview">{t("usage.tabs.overview", "概览")}</Tab>
          <Tab value="requests">{t("usage.tabs.requests", "单次请求")}</Tab>
        </TabList>
        <TabPanel value="overview" className="flex flex-col gap-5 pt-4">
          <Overview organization={organization} />
        </TabPanel>
        <TabPanel value="requests" className="flex flex-col gap-3 pt-4">
          <Requests organizationId={organization.id} isTeam={organization.type === "team"} />
        </TabPanel>
      </Tabs>
    </Page>
  );
}

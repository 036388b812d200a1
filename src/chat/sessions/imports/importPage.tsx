/*
 * Frames the import wizard and the list of archives as two tabs of one page. Which tab shows is
 * kept in a store rather than in the component, so a link elsewhere can lead straight to either.
 * Mounting the page marks the import hint as seen, which puts out its dot.
 */
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { Tab, TabList, TabPanel, Tabs } from "#src/ui/tabs.tsx";
import { ExternalArchiveHub } from "./externalArchiveHub.tsx";
import { ExternalImportWizard } from "./externalImportWizard.tsx";
import { useImportHintStore } from "./useImportHintStore.ts";
import { useImportPage } from "./openImportPage.ts";

/** Brings conversations with other programs over, and shows those that came. */
export default function ImportPage() {
  const { t } = useTranslation(["import", "sidebar"]);
  const { tab } = useImportPage();
  // Stands above the return for a missing organization because hooks must run in the same order on
  // every render. A visit therefore counts as seen even when the page stays blank.
  useEffect(() => {
    useImportHintStore.setState({ isSeen: true });
  }, []);
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganization()?.id);
  // Both tabs need an organization id to work with, so nothing is shown until there is one.
  if (!organizationId) return null;
  return (
    <Tabs
      look="segmented"
      value={tab}
      onValueChange={(next) => useImportPage.setState({ tab: next })}
      className="flex-1"
    >
      <header className="flex h-10 shrink-0 items-center gap-4 border-b border-line pr-2 pl-5">
        <h1 className="text-lg font-semibold">{t("sidebar:primaryNav.importData", "导入数据")}</h1>
        <TabList aria-label={t("sidebar:primaryNav.importData", "导入数据")}>
          <Tab value="import">{t("conversations.bringOver", "从其他工具导入")}</Tab>
          <Tab value="history">{t("sidebar:primaryNav.externalHistory", "外部历史")}</Tab>
        </TabList>
      </header>
      <TabPanel value="import" className="flex min-h-0 flex-1 flex-col">
        <ExternalImportWizard organizationId={organizationId} />
      </TabPanel>
      <TabPanel value="history" className="min-h-0 flex-1 overflow-y-auto">
        <ExternalArchiveHub organizationId={organizationId} />
      </TabPanel>
    </Tabs>
  );
}

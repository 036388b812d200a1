/*
 * Sums up in one settings row what the scan for other programs' conversations found, next to a
 * button that leads to the import page. The scan result is first cut to the sources that hold any
 * groups, and the names, workspaces and sessions in the sentence are all drawn from that cut list.
 */
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { Card, Page, SettingsRow } from "#src/ui/page.tsx";
import { openImportPage } from "./openImportPage.ts";
import { useForeignConversations } from "./queries.ts";
import { externalSourceLabel } from "./sourceLabels.ts";

/** The page of the settings: whether there is something to bring over, and the way there. */
export default function DataImportPanel() {
  const { t, i18n } = useTranslation(["settings", "import"]);
  const { data = [], isPending } = useForeignConversations();
  const full = data.filter(({ groups }) => groups.length > 0);
  const groups = full.flatMap((source) => source.groups);
  const names = full.map(({ source }) => externalSourceLabel(source));
  // A group without a cwd adds its sessions but no workspace: two groups of 3 and 2 sessions, one
  // of them without a cwd, read as 1 workspace and 5 sessions.
  const found =
    full.length > 0
      ? t("dataImport.detectedSummary", {
          sources: new Intl.ListFormat(i18n.language).format(names),
          workspaces: groups.filter(({ cwd }) => cwd).length,
          sessions: groups.reduce((sum, { sessions }) => sum + sessions.length, 0),
        })
      : t("dataImport.empty");
  return (
    <Page
      title={t("sections.dataImport")}
      subtitle={t("import:conversations.readOnly", "仅读取并复制，不会改动原平台数据")}
    >
      <Card>
        <SettingsRow title={isPending ? t("dataImport.scanning") : found}>
          <Button onClick={() => openImportPage("import")}>{t("dataImport.openWizard")}</Button>
        </SettingsRow>
      </Card>
    </Page>
  );
}

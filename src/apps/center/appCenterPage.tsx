import { useTranslation } from "react-i18next";
import { Page } from "#src/ui/page.tsx";
import { AppCenterPanel } from "./appCenterPanel.tsx";

/** The page of the apps among the tasks, for whoever doesn't look for apps in the settings. */
export default function AppCenterPage() {
  const { t } = useTranslation("settings");
  return (
    <Page title={t("appCenter.title", "应用中心")}>
      <AppCenterPanel />
    </Page>
  );
}

/*
 * Renders the shared skill panel inside a settings page, scoped to the space id that the context
 * hook gives and with no agent passed.
 */
import { useTranslation } from "react-i18next";
import { Page } from "#src/ui/page.tsx";
import { useSkillLibraryContextSpaceId } from "./catalog/contextSpace.ts";
import { SkillPanel } from "./panel/skillPanel.tsx";

/** The person's skills as a page of the settings. */
export default function SkillLibraryPanel() {
  const { t } = useTranslation("settings");
  return (
    <Page title={t("sections.skillLibrary", "技能库")}>
      <SkillPanel spaceId={useSkillLibraryContextSpaceId()} />
    </Page>
  );
}

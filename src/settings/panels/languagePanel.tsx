import { Check } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { useLanguagePreferenceStore } from "#src/accounts/useLanguagePreferenceStore.ts";
import { LANGUAGE_NAMES, SUPPORTED_LANGUAGES, type UiLanguagePreference } from "#src/services/uiLanguage.ts";
import { type Theme, useUIStore } from "#src/shell/useUIStore.ts";
import { COLOR_SCHEMES, type ColorSchemeId } from "#src/ui/colorSchemes.ts";
import { Card, Page } from "#src/ui/page.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { Select } from "#src/ui/select.tsx";

/** Language, light or dark, and the accent colour. Each choice applies at once. */
export default function LanguagePanel() {
  const { t } = useTranslation("settings");
  return (
    <Page title={t("sections.language", "外观与语言")} subtitle={t("general.description")}>
      <Card className="divide-y divide-line">
        <Row title={t("general.languageSection")}>
          <LanguageSelect />
        </Row>
        <Row title={t("general.themeSection")} hint={t("general.themeHint")}>
          <ThemeSwitch />
        </Row>
        <Row title={t("general.colorSchemeSection")} hint={t("general.colorSchemeHint")}>
          <AccentColors />
        </Row>
      </Card>
    </Page>
  );
}

function Row({ title, hint, children }: { title: string; hint?: string; children: ReactNode }) {
  return (
    <div className="flex flex-wrap items-center justify-between gap-x-6 gap-y-2 px-4 py-3">
      <div>
        <div className="font-semibold">{title}</div>
        {hint && <div className="text-sm text-muted">{hint}</div>}
      </div>
      {children}
    </div>
  );
}

function LanguageSelect() {
  const { t } = useTranslation(["settings", "auth"]);
  const { preference, setPreference } = useLanguagePreferenceStore();
  const languages = SUPPORTED_LANGUAGES.map((language) => ({
    value: language,
    label: t(LANGUAGE_NAMES[language]),
  }));
  return (
    <Select<UiLanguagePreference>
      aria-label={t("general.languageSection")}
      value={preference}
      onValueChange={(next) => void setPreference(next)}
      options={[{ value: "system", label: t("general.system") }, { options: languages }]}
      className="w-44"
    />
  );
}

function ThemeSwitch() {
  const { t } = useTranslation(["settings", "auth"]);
  const { theme, setTheme } = useUIStore();
  return (
    <SegmentedControl<Theme>
      aria-label={t("general.themeSection")}
      value={theme}
      onValueChange={setTheme}
      options={[
        { value: "light", label: t("auth:sidebar.theme.light", "浅色") },
        { value: "dark", label: t("auth:sidebar.theme.dark", "深色") },
        { value: "system", label: t("auth:sidebar.theme.system", "自动") },
      ]}
    />
  );
}

function AccentColors() {
  const { t } = useTranslation(["settings", "theme"]);
  const { colorScheme, setColorScheme } = useUIStore();
  const schemes = Object.keys(COLOR_SCHEMES) as ColorSchemeId[];
  return (
    <div role="group" aria-label={t("general.colorSchemeSection")} className="flex gap-2">
      {schemes.map((id) => {
        const name = t(`theme:colorScheme.options.${id}`);
        const isChosen = id === colorScheme;
        return (
          <button
            key={id}
            type="button"
            aria-pressed={isChosen}
            aria-label={name}
            title={name}
            onClick={() => setColorScheme(id)}
            style={{ backgroundColor: `hsl(${COLOR_SCHEMES[id].light})` }}
            className="flex size-6 items-center justify-center rounded-full text-white forced-color-adjust-none"
          >
            {isChosen && <Check size={14} strokeWidth={3} aria-hidden />}
          </button>
        );
      })}
    </div>
  );
}

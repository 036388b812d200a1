/*
 * Lays out the settings of appearance as rows, each with a small control of its own. The controls
 * take no props: each reads its value from a store and writes the new one straight back, so there
 * is no save button and no draft to lose. Language has its own preference store, and the other
 * five choices share useUIStore. The visible title belongs to the row, and each control repeats it
 * as aria-label so that it also has a name of its own.
 */
import { Check } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useLanguagePreferenceStore } from "#src/accounts/useLanguagePreferenceStore.ts";
import { LANGUAGE_NAMES, SUPPORTED_LANGUAGES, type UiLanguagePreference } from "#src/services/uiLanguage.ts";
import { type SidebarTheme, type Theme, type UiFontSize, useUIStore } from "#src/shell/useUIStore.ts";
import { COLOR_SCHEMES, type ColorSchemeId } from "#src/ui/colorSchemes.ts";
import { formatKeys } from "#src/ui/keys.tsx";
import { Card, Page, SettingsRow } from "#src/ui/page.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { Select } from "#src/ui/select.tsx";

/** Language, light or dark, colours and the size of text. Each choice applies at once. */
export default function LanguagePanel() {
  // Keys without a prefix are looked up in the first namespace, settings. Texts from the second
  // need the theme: prefix.
  const { t } = useTranslation(["settings", "theme"]);
  return (
    <Page title={t("sections.language", "外观与语言")} subtitle={t("general.description")}>
      <Card className="divide-y divide-line">
        <SettingsRow title={t("general.languageSection")}>
          <LanguageSelect />
        </SettingsRow>
        <SettingsRow title={t("general.themeSection")} hint={t("general.themeHint")}>
          <ThemeSwitch />
        </SettingsRow>
        <SettingsRow title={t("general.colorSchemeSection")} hint={t("general.colorSchemeHint")}>
          <AccentColors />
        </SettingsRow>
        <SettingsRow
          title={t("theme:sidebarTheme.label", "侧边栏主题")}
          hint={t("theme:sidebarTheme.description")}
        >
          <FrameSwitch />
        </SettingsRow>
        <SettingsRow
          title={t("general.chatPosition", "对话位置")}
          hint={t("general.chatPositionHint", "与文件并排时")}
        >
          <ChatPositionSwitch />
        </SettingsRow>
        <SettingsRow
          title={t("general.fontSizeSection", "字体大小")}
          hint={t("general.fontSizeHint", { shortcut: formatKeys("Mod++") })}
        >
          <TextSizeSwitch />
        </SettingsRow>
      </Card>
    </Page>
  );
}

/**
 * Offers "system" as a first entry by itself, and the supported languages as a group below it. The
 * value is the preference, not the language in effect, so "system" stays chosen whatever language
 * it leads to.
 */
function LanguageSelect() {
  const { t } = useTranslation(["settings", "auth"]);
  const { preference, setPreference } = useLanguagePreferenceStore();
  // Built from SUPPORTED_LANGUAGES, so a new language appears here by itself, provided that
  // LANGUAGE_NAMES has a text key for it.
  const languages = SUPPORTED_LANGUAGES.map((language) => ({
    value: language,
    label: t(LANGUAGE_NAMES[language]),
  }));
  // The result of setPreference is dropped on purpose with void: the select shows the preference
  // from the store and waits for nothing.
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

/**
 * The value "system" is stored as such, next to "light" and "dark", and is labelled as automatic.
 */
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

/**
 * Here theme is the only namespace, so the keys go without the prefix that the panel needs for the
 * same label.
 */
function FrameSwitch() {
  const { t } = useTranslation("theme");
  const { sidebarTheme, setSidebarTheme } = useUIStore();
  return (
    <SegmentedControl<SidebarTheme>
      aria-label={t("sidebarTheme.label")}
      value={sidebarTheme}
      onValueChange={setSidebarTheme}
      options={[
        { value: "white", label: t("sidebarTheme.white", "白色") },
        { value: "forest", label: t("sidebarTheme.forest", "绿色") },
      ]}
    />
  );
}

/**
 * The stored value and the label differ: "middle" is shown as left and "right" as right. Renaming
 * the label is harmless, but the values have to stay those that the store knows.
 */
function ChatPositionSwitch() {
  const { t } = useTranslation("settings");
  const { chatPosition, setChatPosition } = useUIStore();
  return (
    <SegmentedControl
      aria-label={t("general.chatPosition")}
      value={chatPosition}
      onValueChange={setChatPosition}
      options={[
        { value: "middle", label: t("general.chatLeft", "左侧") },
        { value: "right", label: t("general.chatRight", "右侧") },
      ]}
    />
  );
}

/**
 * Offers three fixed steps. The hint in the panel's row also names a shortcut, written by
 * formatKeys for the platform at hand.
 */
function TextSizeSwitch() {
  const { t } = useTranslation("settings");
  const { uiFontSize, setUIFontSize } = useUIStore();
  return (
    <SegmentedControl<UiFontSize>
      aria-label={t("general.fontSizeSection")}
      value={uiFontSize}
      onValueChange={setUIFontSize}
      options={[
        { value: "small", label: t("general.fontSizeSmall", "小") },
        { value: "default", label: t("general.fontSizeDefault", "标准") },
        { value: "large", label: t("general.fontSizeLarge", "大") },
      ]}
    />
  );
}

/**
 * Draws one round button for each colour scheme, as a group of toggles of which the chosen one is
 * pressed. The buttons have no text, so the name serves as both aria-label and tooltip.
 */
function AccentColors() {
  const { t } = useTranslation(["settings", "theme"]);
  const { colorScheme, setColorScheme } = useUIStore();
  // Object.keys is typed as plain strings, hence the cast. The buttons follow the order in which
  // COLOR_SCHEMES lists its entries.
  const schemes = Object.keys(COLOR_SCHEMES) as ColorSchemeId[];
  return (
    <div role="group" aria-label={t("general.colorSchemeSection")} className="flex gap-2">
      {schemes.map((id) => {
        // The key is put together from the id, so a new scheme also needs a text under
        // colorScheme.options in the theme texts.
        const name = t(`theme:colorScheme.options.${id}`);
        const isChosen = id === colorScheme;
        // The swatch uses the light variant in dark mode too. forced-color-adjust-none keeps these
        // colours when the system forces its own, as otherwise the buttons would all look alike.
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

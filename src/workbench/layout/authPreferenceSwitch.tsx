import { Monitor, Moon, Sun } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { useLanguagePreferenceStore } from "#src/accounts/useLanguagePreferenceStore.ts";
import { LANGUAGE_NAMES, resolveUiLanguage, type UiLanguage } from "#src/services/uiLanguage.ts";
import { useUIStore } from "#src/shell/useUIStore.ts";
import { cx } from "#src/ui/className.ts";

/** Two that most people read. Whoever works in another one finds that, too. */
const LANGUAGES: UiLanguage[] = ["zh-CN", "en-US"];

/** Language and appearance for people who are not signed in yet. */
export function AuthPreferenceSwitch() {
  const { t } = useTranslation("auth");
  const { preference, resolvedLanguage, setPreference } = useLanguagePreferenceStore();
  const { theme, setTheme } = useUIStore();
  const language = preference === "system" ? resolvedLanguage : preference;
  const [own] = useState([resolveUiLanguage(language), resolveUiLanguage("system")]);
  const languages = [...new Set([...LANGUAGES, ...own])];
  const themes = [
    { id: "light", name: t("sidebar.theme.light", "浅色"), icon: <Sun size={14} /> },
    { id: "dark", name: t("sidebar.theme.dark", "深色"), icon: <Moon size={14} /> },
    { id: "system", name: t("sidebar.theme.system", "自动"), icon: <Monitor size={14} /> },
  ] as const;
  return (
    <div className="-mx-2 flex flex-1 items-center justify-between gap-3">
      <div role="group" aria-label={t("sidebar.languageSwitch", "切换语言")} className="flex">
        {languages.map((id) => (
          <Toggle key={id} isPressed={id === language} onClick={() => void setPreference(id)}>
            <span lang={id}>{t(LANGUAGE_NAMES[id])}</span>
          </Toggle>
        ))}
      </div>
      <div role="group" aria-label={t("sidebar.themeSwitch", "切换外观")} className="flex">
        {themes.map(({ id, name, icon }) => (
          <Toggle key={id} isPressed={id === theme} label={name} onClick={() => setTheme(id)}>
            {icon}
          </Toggle>
        ))}
      </div>
    </div>
  );
}

interface ToggleProps {
  isPressed: boolean;
  /** The name of a switch that shows only an icon. */
  label?: string;
  onClick: () => void;
  children: ReactNode;
}

function Toggle({ isPressed, label, onClick, children }: ToggleProps) {
  return (
    <button
      type="button"
      aria-pressed={isPressed}
      aria-label={label}
      title={label}
      onClick={onClick}
      className={cx(
        "flex h-6 items-center rounded-control px-2 text-sm transition-colors",
        isPressed ? "text-foreground" : "text-faint hover:text-muted",
      )}
    >
      {children}
    </button>
  );
}

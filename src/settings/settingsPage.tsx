import { ArrowLeft, LogOut } from "lucide-react";
import { Suspense, useState } from "react";
import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { cx } from "#src/ui/className.ts";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { findSection, SETTINGS_GROUPS, type SettingsSection } from "./panels/sections.ts";
import { useSettingsSpaceStore } from "./useSettingsSpaceStore.ts";

/** Everything that belongs to the person and to their organisation. */
export default function SettingsPage() {
  const { t } = useTranslation("settings");
  const { route } = useSettingsSpaceStore();
  const current = findSection(route);
  const { Panel } = current;
  return (
    <div className="flex h-full">
      <h1 className="sr-only">{t("title", "设置")}</h1>
      <Navigation current={current} />
      <div className="min-w-0 flex-1 overflow-y-auto">
        <div className="mx-auto max-w-160 px-6 py-8">
          <ErrorBoundary resetKeys={[Panel]}>
            <Suspense fallback={<Spinner className="text-muted" />}>
              <Panel />
            </Suspense>
          </ErrorBoundary>
        </div>
      </div>
    </div>
  );
}

function Navigation({ current }: { current: SettingsSection }) {
  const { t } = useTranslation("settings");
  const { setRoute, closeSettings } = useSettingsSpaceStore();
  return (
    <nav
      aria-label={t("title", "设置")}
      className="flex w-60 shrink-0 flex-col gap-4 overflow-y-auto border-r border-line p-2 select-none"
    >
      <button type="button" onClick={closeSettings} className={cx(ENTRY, "text-muted")}>
        <ArrowLeft size={14} aria-hidden />
        {t("navigation.back", "返回主界面")}
      </button>
      {SETTINGS_GROUPS.map((group) => (
        <div key={group.titleKey} className="flex flex-col gap-0.5">
          <h2 className="px-2 pb-1 text-xs font-medium text-muted">{t(group.titleKey)}</h2>
          {group.sections.map((entry) => {
            const { category, section, titleKey, icon: Icon, tourTarget } = entry;
            return (
              <button
                key={section}
                type="button"
                aria-current={entry === current ? "page" : undefined}
                data-onboarding-target={tourTarget}
                onClick={() => setRoute({ category, section })}
                className={ENTRY}
              >
                <Icon size={14} aria-hidden className="shrink-0 text-muted" />
                <span className="truncate">{t(titleKey)}</span>
              </button>
            );
          })}
        </div>
      ))}
      <SignOutButton />
    </nav>
  );
}

function SignOutButton() {
  const { t } = useTranslation("profile");
  const [isLeaving, setIsLeaving] = useState(false);
  const signOut = async () => {
    setIsLeaving(true);
    await useAuthStore.getState().logout();
    setIsLeaving(false);
  };
  return (
    <button
      type="button"
      disabled={isLeaving}
      onClick={() => void signOut()}
      className={cx(ENTRY, "mt-auto")}
    >
      {isLeaving ? <Spinner size={14} /> : <LogOut size={14} aria-hidden className="text-muted" />}
      {t("actions.logout", "退出登录")}
    </button>
  );
}

const ENTRY =
  "flex h-7 w-full items-center gap-2 rounded-control px-2 text-left hover:bg-hover aria-[current=page]:bg-selected " +
  "aria-[current=page]:font-medium disabled:opacity-50";

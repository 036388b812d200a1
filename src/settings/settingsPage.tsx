import { ArrowLeft, LogOut } from "lucide-react";
import { Suspense, useState } from "react";
import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { useIsServiceOffered } from "#src/accounts/organizationServiceSwitch.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { cx } from "#src/ui/className.ts";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { FIRST_SECTION, findSection, SETTINGS_GROUPS, type SettingsSection } from "./panels/sections.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";

/** Everything that belongs to the person and to their organisation. */
export default function SettingsPage() {
  const { t } = useTranslation("settings");
  const { route } = useSettingsSpaceStore();
  const wanted = findSection(route);
  const current = useIsOffered(wanted) === false ? FIRST_SECTION : wanted;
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
  const closeSettings = useSettingsSpaceStore((state) => state.closeSettings);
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
          <h2 className="px-2 pb-1 text-xs font-semibold text-muted">{t(group.titleKey)}</h2>
          {group.sections.map((section) => (
            <Entry key={section.section} section={section} isCurrent={section === current} />
          ))}
        </div>
      ))}
      <SignOutButton />
    </nav>
  );
}

function Entry({ section: entry, isCurrent }: { section: SettingsSection; isCurrent: boolean }) {
  const { t } = useTranslation("settings");
  const setRoute = useSettingsSpaceStore((state) => state.setRoute);
  const isOffered = useIsOffered(entry);
  const { category, section, titleKey, icon: Icon, Panel, tourTarget } = entry;
  const preload = () => void Panel.preload().catch(() => undefined);
  if (isOffered === false) return null;
  return (
    <button
      type="button"
      aria-current={isCurrent ? "page" : undefined}
      data-onboarding-target={tourTarget}
      onPointerEnter={preload}
      onFocus={preload}
      onClick={() => setRoute({ category, section })}
      // keeps its place while nobody knows
      className={cx(ENTRY, isOffered === undefined && "invisible")}
    >
      <Icon size={14} aria-hidden className="shrink-0 text-muted" />
      <span className="truncate">{t(titleKey)}</span>
    </button>
  );
}

/** Nothing while it is not known yet. */
function useIsOffered({ service }: SettingsSection): boolean | undefined {
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId());
  const isServiceOffered = useIsServiceOffered(service ?? "", organizationId);
  return service === undefined || isServiceOffered;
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
  "aria-[current=page]:font-semibold disabled:opacity-50";

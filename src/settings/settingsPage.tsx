/*
 * Puts the navigation of the settings beside the page that is open. The route in the settings
 * store is the only state that says which page that is: findSection turns it into a section, the
 * sidebar marks that section, and a click on an entry sets a new route. What is offered is asked
 * twice, once to choose the page and once in each entry, and both treat "not known yet"
 * differently from "no". The sidebar also holds the ways out, back and signing out.
 */
import { ArrowLeft, LogOut } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { endAgentsToSignOut } from "#src/accounts/contextSwitchGuard.ts";
import { type Organization, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { settleUnsavedWork } from "#src/shell/dirtyExitConfirm.ts";
import type { SettingsSection } from "#src/shell/settingsSections.ts";
import { listUnsavedResources } from "#src/shell/unsavedResources.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { mayEndProgramsToSignOut } from "#src/terminals/guardPrograms.ts";
import { cx } from "#src/ui/className.ts";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { isFocusLost, tabStopsIn } from "#src/ui/focus.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { SidebarHeading, SidebarRow } from "#src/ui/sidebarRow.tsx";
import { useIsSectionOffered } from "./offeredSections.ts";
import { findSection, sectionsOf, SETTINGS_GROUPS } from "./panels/sections.ts";

/** Everything that belongs to the person and to their organisation. */
export default function SettingsPage() {
  const { t } = useTranslation("settings");
  const { route } = useSettingsSpaceStore();
  // The hook gives a function, so findSection can ask about each section without calling hooks
  // itself.
  const current = findSection(route, useIsSectionOffered());
  const { Panel, titleKey } = current;
  // Panels load late, so a spinner may stand in for them. The error boundary gets the Panel as
  // reset key, so an error on one page doesn't stay when another is opened. takeLostFocus lives
  // outside the component and keeps its identity, so React doesn't run it again on a mere render.
  return (
    <div className="flex h-full">
      <h1 className="sr-only">{t("title", "设置")}</h1>
      <SettingsSidebarNav current={current} />
      <div
        data-area=""
        role="region"
        aria-label={t(titleKey)}
        className="min-w-0 flex-1 overflow-y-auto rounded-tl-sheet bg-surface [scrollbar-gutter:stable]"
      >
        <div className="mx-auto max-w-200 p-8">
          <ErrorBoundary resetKeys={[Panel]}>
            <LateParts fallback={<Spinner className="text-muted" />}>
              <div ref={takeLostFocus} tabIndex={-1} className="outline-none">
                <Panel />
              </div>
            </LateParts>
          </ErrorBoundary>
        </div>
      </div>
    </div>
  );
}

/** Brings the keyboard into the panel when the button by which somebody came is out of sight now. */
function takeLostFocus(panel: HTMLElement | null): () => void {
  // tabs can be reached only once they know each other
  const timer = setTimeout(() => {
    // Read inside the timer, so it is the focus of that moment and not of the time the panel was
    // mounted.
    const { activeElement } = document;
    // Focus counts as lost also when its element still exists but is hidden. Without an active
    // element the comparison gives false, and isFocusLost alone decides.
    const isLost = isFocusLost() || activeElement?.checkVisibility({ visibilityProperty: true }) === false;
    // Goes to the first tab stop, or to the panel itself if it has none; its tabIndex of -1 allows
    // that. Focus that is still visible somewhere is left alone.
    if (panel && isLost) (tabStopsIn(panel)[0] ?? panel).focus();
  });
  // React runs this when the panel goes, so a late timer can't move the focus into a panel that is
  // no longer there.
  return () => clearTimeout(timer);
}

function SettingsSidebarNav({ current }: { current: SettingsSection }) {
  const { t } = useTranslation("settings");
  const { cameFrom, leaveSettings } = useSettingsSpaceStore();
  const organization = useOrganizationStore((state) => state.selectedOrganization);
  // Only a team shows its own name. Any other type gets the general wording for a personal
  // account.
  const nameOf = ({ type, name }: Organization) =>
    type === "team" ? name : t("subgroups.personal", "此账号");
  // Escape does the same as the first row, and only while this navigation is mounted.
  useShortcut({ id: "settings.close", keys: "Escape", run: leaveSettings });
  // An entry is current if it is the very same object that findSection returned. This works as
  // long as the sections aren't copied between the two calls; allSections copies just the array
  // around them.
  return (
    <nav
      data-area=""
      aria-label={t("title", "设置")}
      className="flex w-70 shrink-0 flex-col overflow-y-auto p-2 pt-1 select-none"
    >
      <SidebarRow
        label={cameFrom === "agent" ? t("navigation.backToTasks", "返回任务") : t("common:back", "返回")}
        leading={<ArrowLeft />}
        onClick={leaveSettings}
      />
      {SETTINGS_GROUPS.map(({ group, titleKey }) => (
        <div key={group} className="flex flex-col">
          <SidebarHeading>
            {group === "team" && organization ? nameOf(organization) : t(titleKey)}
          </SidebarHeading>
          {sectionsOf(group).map((section) => (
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
  // Three answers are possible: false removes the entry, undefined hides it but keeps its space,
  // and true shows it. So the rows below don't jump when the answer comes.
  const isOffered = useIsSectionOffered()(entry);
  const { category, section, titleKey, icon: Icon, Panel, tourTarget } = entry;
  // Fetches the panel's code ahead when the pointer or the keyboard reaches the entry. A failure
  // is ignored, since nobody has asked for the page yet.
  const preload = () => void Panel.preload().catch(() => undefined);
  // Must stay below the hooks, because the answer may change between renders.
  if (isOffered === false) return null;
  return (
    <SidebarRow
      label={t(titleKey)}
      leading={<Icon />}
      active={isCurrent}
      data-onboarding-target={tourTarget}
      onPointerEnter={preload}
      onFocus={preload}
      onClick={() => setRoute({ category, section })}
      // keeps its place while nobody knows
      className={cx(isOffered === undefined && "invisible")}
    />
  );
}

function SignOutButton() {
  const { t } = useTranslation("profile");
  const [isLeaving, setIsLeaving] = useState(false);
  const signOut = async () => {
    // Disables the row while the questions are open, so a second click can't start signing out
    // twice.
    setIsLeaving(true);
    // Unsaved work is settled before anything is ended, so cancelling here leaves programs and
    // agents running.
    const unsaved = await settleUnsavedWork({ resources: listUnsavedResources(), reason: "sign-out" });
    // Asked one after the other, and the first refusal stops the rest: if the programs may not
    // end, the agents aren't touched and nobody is signed out.
    if (unsaved !== "cancel" && (await mayEndProgramsToSignOut()) && (await endAgentsToSignOut()))
      await useAuthStore.getState().logout();
    // After a refusal the row becomes usable again, as the person is still signed in.
    setIsLeaving(false);
  };
  return (
    <SidebarRow
      label={t("actions.logout", "退出登录")}
      leading={isLeaving ? <Spinner /> : <LogOut />}
      disabled={isLeaving}
      onClick={() => void signOut()}
      className="mt-auto"
    />
  );
}

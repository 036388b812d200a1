/*
 * Holds the table of the settings' own pages and answers which pages a group has and which page a
 * route means. allSections joins this table with the pages registered elsewhere, anew on each
 * call, so late registrations are seen. It sorts a new array, and as the sort is stable, "about"
 * goes last while the rest keep their order. The imports sit inside functions, so listing the
 * pages doesn't load their panels. A page's service field ties it to a service that may not be
 * offered.
 */
import { FolderCheck, HardDrive, Info, MonitorSmartphone, Palette, UserRound } from "lucide-react";
import type { TextKey } from "#src/locales/textKey.ts";
import { pagesCalled, type SettingsSection, settingsSections } from "#src/shell/settingsSections.ts";
import type { SettingsRoute } from "#src/shell/useSettingsSpaceStore.ts";
import { preloadable } from "#src/ui/preloadable.tsx";

/** The settings' own pages; other rooms register theirs. Each loads when it is opened. */
const OWN_SECTIONS: SettingsSection[] = [
  {
    group: "account",
    category: "profile",
    section: "profile",
    titleKey: "settings:sections.profile",
    icon: UserRound,
    Panel: preloadable(() => import("./userProfilePanel.tsx")),
  },
  {
    group: "account",
    category: "profile",
    section: "accountDevices",
    titleKey: "settings:sections.accountDevices",
    icon: MonitorSmartphone,
    Panel: preloadable(() => import("../devicesPanel.tsx")),
    service: "daemon_control",
  },
  {
    group: "account",
    category: "profile",
    section: "language",
    titleKey: "settings:sections.language",
    holds: [
      "settings:general.languageSection",
      "settings:general.themeSection",
      "settings:general.colorSchemeSection",
      "settings:general.fontSizeSection",
    ],
    icon: Palette,
    Panel: preloadable(() => import("./languagePanel.tsx")),
  },
  {
    group: "device",
    category: "device",
    section: "folders",
    titleKey: "settings:sections.folders",
    icon: FolderCheck,
    Panel: preloadable(() => import("./foldersPanel.tsx")),
  },
  {
    group: "device",
    category: "device",
    section: "storageManager",
    titleKey: "settings:sections.storageManager",
    icon: HardDrive,
    Panel: preloadable(() => import("../storage/storagePanel.tsx")),
  },
  {
    group: "device",
    category: "device",
    section: "about",
    titleKey: "settings:sections.about",
    holds: ["settings:update.currentVersion", "settings:diagnostics.title"],
    icon: Info,
    Panel: preloadable(() => import("../updatePanel.tsx")),
  },
];

/** The headings of the navigation. */
export const SETTINGS_GROUPS: { group: SettingsSection["group"]; titleKey: TextKey }[] = [
  { group: "account", titleKey: "settings:subgroups.account" },
  { group: "team", titleKey: "settings:subgroups.team" },
  { group: "device", titleKey: "settings:sections.deviceGroup" },
];

/**
 * Filters without asking what is offered; whoever draws the entries has to do that. allSections is
 * defined further down, which works because it is needed only at the call.
 */
export const sectionsOf = (group: SettingsSection["group"]): SettingsSection[] =>
  allSections().filter((section) => section.group === group);

/** Where every way leads that leads nowhere else. */
const FIRST_SECTION = OWN_SECTIONS[0]!;

/** The page to which this way leads, among those that `isOffered` doesn't rule out. */
export function findSection(
  route: SettingsRoute | null,
  isOffered: (section: SettingsSection) => boolean | undefined,
): SettingsSection {
  // Undefined means not known yet and counts as possible here, so a page opened early isn't
  // swapped for the first one while the answer is on its way.
  const offered = allSections().filter((section) => isOffered(section) !== false);
  // pagesCalled can give several names for one section, and the first name with a page in the
  // route's category wins. With no route the category is undefined and nothing matches, so the
  // profile page opens. That page names no service and isn't limited to teams, so it suits as a
  // fallback for everybody.
  return (
    pagesCalled(route?.section ?? "")
      .map((name) =>
        offered.find(({ category, section }) => category === route?.category && section === name),
      )
      .find(Boolean) ?? FIRST_SECTION
  );
}

/** All sections of the settings. What this Norvane is stands last, as people are used to. */
export const allSections = () =>
  [...OWN_SECTIONS, ...settingsSections()].toSorted(
    (one, other) => Number(one.section === "about") - Number(other.section === "about"),
  );

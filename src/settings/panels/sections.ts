import {
  FolderCheck,
  type LucideIcon,
  MonitorSmartphone,
  Palette,
  UserRound,
  UsersRound,
} from "lucide-react";
import type { TextKey } from "#src/locales/textKey.ts";
import { type Preloadable, preloadable } from "#src/ui/preloadable.tsx";
import type { SettingsRoute } from "#src/shell/useSettingsSpaceStore.ts";

export interface SettingsSection {
  category: SettingsRoute["category"];
  section: string;
  titleKey: TextKey;
  icon: LucideIcon;
  Panel: Preloadable;
  /** Without it in the organisation there is no such entry. */
  service?: string;
  /** By which the tour for new users finds the entry. */
  tourTarget?: string;
}

export interface SettingsGroup {
  titleKey: TextKey;
  sections: SettingsSection[];
}

/** The navigation of the settings. Each page loads when it is opened. */
export const SETTINGS_GROUPS: SettingsGroup[] = [
  {
    titleKey: "settings:subgroups.account",
    sections: [
      {
        category: "profile",
        section: "profile",
        titleKey: "settings:sections.profile",
        icon: UserRound,
        Panel: preloadable(() => import("./profilePanel.tsx")),
      },
      {
        category: "profile",
        section: "accountDevices",
        titleKey: "settings:sections.accountDevices",
        icon: MonitorSmartphone,
        Panel: preloadable(() => import("../devicesPanel.tsx")),
        service: "daemon_control",
      },
      {
        category: "device",
        section: "folders",
        titleKey: "settings:sections.folders",
        icon: FolderCheck,
        Panel: preloadable(() => import("./foldersPanel.tsx")),
      },
      {
        category: "profile",
        section: "language",
        titleKey: "settings:sections.language",
        icon: Palette,
        Panel: preloadable(() => import("./languagePanel.tsx")),
      },
    ],
  },
  {
    titleKey: "settings:subgroups.team",
    sections: [
      {
        category: "organization",
        section: "teamMembers",
        titleKey: "settings:sections.teamMembers",
        icon: UsersRound,
        Panel: preloadable(() => import("#src/organization/membersPanel.tsx")),
        tourTarget: "new-user-organization-members-entry",
      },
    ],
  },
];

/** Where every way leads that leads nowhere else. */
export const FIRST_SECTION = SETTINGS_GROUPS[0]!.sections[0]!;

export function findSection(route: SettingsRoute | null): SettingsSection {
  const sections = SETTINGS_GROUPS.flatMap((group) => group.sections);
  const isWanted = ({ category, section }: SettingsSection) =>
    category === route?.category && section === route.section;
  return sections.find(isWanted) ?? FIRST_SECTION;
}

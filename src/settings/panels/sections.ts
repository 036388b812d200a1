import { type LucideIcon, MonitorSmartphone, Palette, UserRound, UsersRound } from "lucide-react";
import { type ComponentType, lazy } from "react";
import type { SettingsRoute } from "../useSettingsSpaceStore.ts";

export interface SettingsSection {
  category: SettingsRoute["category"];
  section: string;
  titleKey: string;
  icon: LucideIcon;
  Panel: ComponentType;
  /** By which the tour for new users finds the entry. */
  tourTarget?: string;
}

export interface SettingsGroup {
  titleKey: string;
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
        Panel: lazy(() => import("./profilePanel.tsx")),
      },
      {
        category: "profile",
        section: "accountDevices",
        titleKey: "settings:sections.accountDevices",
        icon: MonitorSmartphone,
        Panel: lazy(() => import("#src/accounts/devicesPanel.tsx")),
      },
      {
        category: "profile",
        section: "language",
        titleKey: "settings:sections.language",
        icon: Palette,
        Panel: lazy(() => import("./languagePanel.tsx")),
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
        Panel: lazy(() => import("#src/organization/membersPanel.tsx")),
        tourTarget: "new-user-organization-members-entry",
      },
    ],
  },
];

/** The page of a route; the first one when there is none such. */
export function findSection(route: SettingsRoute | null): SettingsSection {
  const sections = SETTINGS_GROUPS.flatMap((group) => group.sections);
  const isWanted = ({ category, section }: SettingsSection) =>
    category === route?.category && section === route.section;
  return sections.find(isWanted) ?? sections[0]!;
}

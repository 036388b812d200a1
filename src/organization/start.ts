import {
  Building2,
  ChartColumn,
  Cpu,
  HardDrive,
  LayoutGrid,
  ShieldCheck,
  Trash2,
  UsersRound,
} from "lucide-react";
import { registerSettingsSections } from "#src/shell/settingsSections.ts";
import { preloadable } from "#src/ui/preloadable.tsx";

/** Called once, when the window starts. */
export function start(): void {
  registerSettingsSections(
    {
      group: "team",
      category: "organization",
      section: "general",
      titleKey: "settings:sections.organizationGeneral",
      icon: Building2,
      Panel: preloadable(() => import("./general/generalPanel.tsx")),
    },
    {
      group: "team",
      category: "organization",
      section: "teamMembers",
      titleKey: "settings:sections.teamMembers",
      icon: UsersRound,
      Panel: preloadable(() => import("./membersPanel.tsx")),
      tourTarget: "new-user-organization-members-entry",
    },
    {
      group: "team",
      category: "organization",
      section: "llm",
      titleKey: "settings:sections.models",
      icon: Cpu,
      Panel: preloadable(() => import("./modelsPanel.tsx")),
    },
    {
      group: "team",
      category: "organization",
      section: "organizationApps",
      titleKey: "settings:sections.organizationApps",
      icon: LayoutGrid,
      Panel: preloadable(() => import("#src/apps/appMarketplacePanel.tsx")),
    },
    {
      group: "team",
      category: "organization",
      section: "approvals",
      titleKey: "settings:sections.approvals",
      icon: ShieldCheck,
      Panel: preloadable(() => import("./approvalsPanel.tsx")),
      isForTeams: true,
    },
    {
      group: "team",
      category: "organization",
      section: "usage",
      titleKey: "settings:sections.organizationUsage",
      icon: ChartColumn,
      Panel: preloadable(() => import("./usage/usagePanel.tsx")),
    },
    {
      group: "team",
      category: "organization",
      section: "storage",
      titleKey: "settings:sections.storageStatus",
      icon: HardDrive,
      Panel: preloadable(() => import("./storage/storagePanel.tsx")),
    },
    {
      group: "team",
      category: "organization",
      section: "trashedResources",
      titleKey: "settings:sections.systemCenter",
      icon: Trash2,
      Panel: preloadable(() => import("./trash/trashPanel.tsx")),
    },
  );
}

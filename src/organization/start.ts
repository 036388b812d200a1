import { Cpu, ShieldCheck, UsersRound } from "lucide-react";
import { registerSettingsSections } from "#src/shell/settingsSections.ts";
import { preloadable } from "#src/ui/preloadable.tsx";

/** Called once, when the window starts. */
export function start(): void {
  registerSettingsSections(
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
      section: "approvals",
      titleKey: "settings:sections.approvals",
      icon: ShieldCheck,
      Panel: preloadable(() => import("./approvalsPanel.tsx")),
      isForTeams: true,
    },
  );
}

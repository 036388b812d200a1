/*
 * Hands the skill screens to the registries of the shell, the chat and the settings, and then
 * connects the signals that refresh skill data. The screens are passed as loaders with dynamic
 * imports, so their modules can load later than this one. The registrations are made in one
 * synchronous run, and no handle is kept to undo them.
 */
import { Blocks, KeyRound } from "lucide-react";
import { SKILL_EVENT } from "#protocol/api/skills.ts";
import { registerSlashCommands } from "#src/chat/runtime/slashCommands.ts";
import { norvane } from "#src/bridge/host.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { registerSettingsSections } from "#src/shell/settingsSections.ts";
import { registerTaskPage } from "#src/shell/taskPages.ts";
import { registerAgentCard } from "#src/spaces/agentCards.ts";
import { late } from "#src/ui/late.ts";
import { preloadable } from "#src/ui/preloadable.tsx";
import { refreshSkills } from "./catalog/keys.ts";
import { offerExperts } from "./experts/offerExperts.ts";
import { CAPABILITY_PAGE, capabilityTabs, registerCapabilityTab } from "./marketTabs.ts";
import { showSkillTools } from "./toolCards.tsx";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  registerTaskPage({
    id: CAPABILITY_PAGE,
    order: 40,
    icon: Blocks,
    label: "sidebar:primaryNav.skills",
    Page: preloadable(async () => {
      // The tabs are read when this loader runs, not when it is registered, so those registered
      // further down are included. Their preloads start before anything is awaited and run
      // alongside the page's import.
      const panels = capabilityTabs().map(({ Panel }) => Panel.preload());
      // The page waits for its tabs as well, and one failed import rejects the whole load.
      const [page] = await Promise.all([import("./capabilityMarketplacePage.tsx"), ...panels]);
      return page;
    }),
  });
  registerCapabilityTab({
    id: "experts",
    label: "context:skills.marketplace.tabs.experts",
    Panel: preloadable(() => import("./experts/expertLibraryPanel.tsx")),
  });
  offerExperts();
  registerCapabilityTab({
    id: "skills",
    label: "context:skills.marketplace.tabs.skills",
    Panel: preloadable(() => import("./skillsTab.tsx")),
  });
  registerAgentCard({
    id: "skills",
    column: "side",
    order: 10,
    Card: preloadable(() => import("./agent/agentSkillsCard.tsx")),
  });
  registerSettingsSections(
    {
      group: "account",
      category: "profile",
      section: "skillLibrary",
      titleKey: "settings:sections.skillLibrary",
      icon: Blocks,
      Panel: preloadable(() => import("./skillLibraryPanel.tsx")),
    },
    {
      group: "account",
      category: "profile",
      section: "credentials-ai",
      titleKey: "settings:credentialsAi.title",
      icon: KeyRound,
      Panel: preloadable(() => import("./keys/credentialsAiPanel.tsx")),
    },
  );
  registerSlashCommands(
    "skills",
    late(() => import("./slashCommands.tsx")),
  );
  showSkillTools();
  getGateway().on(SKILL_EVENT.CHANGED, () => void refreshSkills());
  // The host bridge and its hook are both optional; without them this line does nothing and the
  // gateway's event still refreshes.
  norvane()?.skill?.onChanged?.(() => void refreshSkills());
  // Changes made while the connection was down may have sent no event that arrived here, so a
  // reconnect refreshes too.
  registerResetAction("skills", "reconnected", () => refreshSkills());
}

import { create } from "zustand";
import type { TextKey } from "#src/locales/textKey.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { openTaskPage } from "#src/shell/taskPages.ts";
import type { Agent } from "#src/spaces/useAgentStore.ts";
import type { Preloadable } from "#src/ui/preloadable.tsx";

export interface CapabilityTabProps {
  /** The agent for whom the person chooses; without one for themselves. */
  agent: Agent | null;
}

/** A kind of thing that agents can be given: skills, connectors, experts. */
export interface CapabilityTab {
  id: "experts" | "skills" | "connectors";
  label: TextKey;
  /** The tab's page. It fills the room below the tabs, and stays as it was left while another one shows. */
  Panel: Preloadable<CapabilityTabProps>;
}

const ORDER: readonly CapabilityTab["id"][] = ["experts", "skills", "connectors"];
const tabs: CapabilityTab[] = [];

/** Called in the room's `start.ts`. */
export function registerCapabilityTab(tab: CapabilityTab): void {
  tabs.push(tab);
  tabs.sort((one, other) => ORDER.indexOf(one.id) - ORDER.indexOf(other.id));
}

export const capabilityTabs = (): readonly CapabilityTab[] => tabs;

interface CapabilityPageState {
  /** The tab that shows; null until somebody has chosen one. */
  tab: CapabilityTab["id"] | null;
  agent: Agent | null;
}

export const useCapabilityPage = create<CapabilityPageState>()(() => ({ tab: null, agent: null }));

registerStoreReset("capability-page", useCapabilityPage);

export const CAPABILITY_PAGE = "skills";

/** Takes the person to where such things are found, also for one of their agents. */
export function openCapabilities(tab: CapabilityTab["id"], agent: Agent | null = null): void {
  useCapabilityPage.setState({ tab, agent });
  openTaskPage(CAPABILITY_PAGE);
}

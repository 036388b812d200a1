import { Blocks, GraduationCap, type LucideIcon, Plug } from "lucide-react";
import type { TextKey } from "#src/locales/textKey.ts";
import {
  CAPABILITY_PAGE,
  type CapabilityTab,
  capabilityTabs,
  openCapabilities,
} from "#src/skills/marketTabs.ts";
import { registeredDomains } from "#src/shell/domains.ts";
import { useMainNavStore } from "#src/shell/navigation.ts";
import { openTaskPage, taskPages } from "#src/shell/taskPages.ts";

export interface WindowPart {
  id: string;
  icon: LucideIcon;
  label: TextKey;
  isInRail?: boolean;
  open(): void;
}

const CAPABILITY_ICONS: Record<CapabilityTab["id"], LucideIcon> = {
  experts: GraduationCap,
  skills: Blocks,
  connectors: Plug,
};

/** Whatever stands in the rail and above the tasks, for whoever looks for it elsewhere. */
export const windowParts = (): WindowPart[] => [
  ...registeredDomains().map(({ id, icon, label }) => ({
    id,
    icon,
    label,
    isInRail: true,
    open: () => useMainNavStore.getState().setCurrentTab(id),
  })),
  ...taskPages()
    .filter(({ id, Where }) => id !== CAPABILITY_PAGE && !Where)
    .map(({ id, icon, label }) => ({ id, icon, label, open: () => openTaskPage(id) })),
  ...capabilityTabs().map(({ id, label }) => ({
    id,
    icon: CAPABILITY_ICONS[id],
    label,
    open: () => openCapabilities(id),
  })),
];

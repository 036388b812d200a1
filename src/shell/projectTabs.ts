import type { TextKey } from "#src/locales/textKey.ts";
import type { Preloadable } from "#src/ui/preloadable.tsx";

/** A part of each project's page that belongs to another room, such as what its members say to each other. */
export interface ProjectTab {
  id: string;
  /** The lowest stands first; the project's own tabs have 10, 20, 30 … */
  order: number;
  label: TextKey;
  /** The tab's page, which fills the room below the tabs. */
  Page: Preloadable<{ projectId: string; isInSight: boolean }>;
}

const tabs: ProjectTab[] = [];

/** Called in the room's `start.ts`. */
export function registerProjectTab(tab: ProjectTab): void {
  tabs.push(tab);
}

export const registeredProjectTabs = (): readonly ProjectTab[] => tabs;

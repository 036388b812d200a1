import type { LucideIcon } from "lucide-react";
import { create } from "zustand";
import type { TextKey } from "#src/locales/textKey.ts";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import type { Preloadable } from "#src/ui/preloadable.tsx";

/** Something beside web pages, which a sign in their bar opens. */
export interface WebPanel {
  id: string;
  icon: LucideIcon;
  label: TextKey;
  Panel: Preloadable<Pick<TabContext, "spaceId">>;
}

const panels: WebPanel[] = [];

/** Called in the room's `start.ts`. */
export const registerWebPanel = (panel: WebPanel): void => void panels.push(panel);

export const webPanels = (): readonly WebPanel[] => panels;

/** Which of the panels stands beside all web pages. */
export const useWebPanelStore = create<{ openId: string | null }>()(() => ({ openId: null }));

export const toggleWebPanel = (id: string): void =>
  useWebPanelStore.setState(({ openId }) => ({ openId: openId === id ? null : id }));

/** The web pages in sight, by their tabs. */
export const useShownPagesStore = create<
  Record<string, { url: string; spaceId: string | null } | undefined>
>()(() => ({}));

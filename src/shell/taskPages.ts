import type { LucideIcon } from "lucide-react";
import type { ComponentType, ReactNode } from "react";
import type { TextKey } from "#src/locales/textKey.ts";
import type { Preloadable } from "#src/ui/preloadable.tsx";
import { useAppPageStore, useMainNavStore } from "./navigation.ts";

/** A page that stands in the place of the conversation. Its row lies above the tasks, below "New task". */
export interface TaskPage {
  /** The page's id, as in `useAppPageStore.activePage`. */
  id: string;
  /** The lowest stands first. */
  order: number;
  icon: LucideIcon;
  label: TextKey;
  /** The page, which fills the sheet. */
  Page: Preloadable;
  /** Shows at the end of the page's row when something waits there. */
  Hint?: ComponentType;
  /** Around its row, which it leaves out where there is nothing on the page. */
  Where?: ComponentType<{ children: ReactNode }>;
  /** Leads back to what the page begins with, when its row is pressed while it is open. */
  showStart?(): void;
}

const pages: TaskPage[] = [];

/** Called in the room's `start.ts`. */
export function registerTaskPage(page: TaskPage): void {
  pages.push(page);
  pages.sort((one, other) => one.order - other.order);
}

export const taskPages = (): readonly TaskPage[] => pages;

/** Takes the person there from anywhere in the window. */
export function openTaskPage(id: string): void {
  useMainNavStore.getState().setCurrentTab("agent");
  useAppPageStore.getState().openAppPage(id);
}

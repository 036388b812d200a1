import type { LucideIcon } from "lucide-react";
import type { TextKey } from "#src/locales/textKey.ts";
import type { Preloadable } from "#src/ui/preloadable.tsx";
import type { SettingsRoute } from "./useSettingsSpaceStore.ts";

/** A page of the settings. The room to which it belongs registers it. */
export interface SettingsSection {
  group: "account" | "team" | "device";
  category: SettingsRoute["category"];
  section: string;
  titleKey: TextKey;
  /** What people look for that stands on this page under another name: the search leads here. */
  holds?: TextKey[];
  icon: LucideIcon;
  Panel: Preloadable;
  /** The service without which an organisation has no such entry. */
  service?: string;
  /** Whether the section says nothing to somebody who is alone in their organisation. */
  isForTeams?: boolean;
  /** The name by which the tour for new users finds the entry. */
  tourTarget?: string;
}

const sections: SettingsSection[] = [];

/** Adds sections to the settings, in the order in which they are registered. */
export function registerSettingsSections(...added: SettingsSection[]): void {
  sections.push(...added);
}

export const settingsSections = (): readonly SettingsSection[] => sections;

/**
 * The pages to which ways lead that name one otherwise, or one that this organisation doesn't have. The first that is
 * there opens.
 */
const OTHER_PAGES: Partial<Record<string, string[]>> = {
  team: ["general"],
  members: ["teamMembers"],
  memberBudget: ["teamMembers"],
  wallet: ["membership", "usage"],
  billing: ["membership", "usage"],
  membership: ["usage"],
  pricing: ["services", "usage"],
  services: ["usage"],
  storageFiles: ["storage"],
  trashedSpaces: ["trashedResources"],
  trash: ["trashedResources"],
};

export const pagesCalled = (section: string): string[] => [section, ...(OTHER_PAGES[section] ?? [])];

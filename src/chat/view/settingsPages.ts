import { settingsSections } from "#src/shell/settingsSections.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";

/** Opens a page of the organisation's settings; nothing where there is no such page. */
export function useSettingsPage(page: string): (() => void) | undefined {
  const isThere = settingsSections().some(({ section }) => section === page);
  const open = () => useSettingsSpaceStore.getState().setRoute({ category: "organization", section: page });
  return isThere ? open : undefined;
}

/** The page where people connect a model service. */
export const useModelSettings = () => useSettingsPage("llm");

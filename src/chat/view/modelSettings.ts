import { settingsSections } from "#src/shell/settingsSections.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";

/** The settings' page of the model services. */
const MODEL_SECTION = "llm";

/** Opens the page where people connect a model service; nothing where there is no such page. */
export function useModelSettings(): (() => void) | undefined {
  const isThere = settingsSections().some(({ section }) => section === MODEL_SECTION);
  const open = () =>
    useSettingsSpaceStore.getState().setRoute({ category: "organization", section: MODEL_SECTION });
  return isThere ? open : undefined;
}

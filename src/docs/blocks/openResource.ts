import type { TabContext } from "#src/shell/contextRegistry.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { openTab } from "#src/shell/openTab.ts";
import i18n from "#src/services/i18n.ts";

interface Resource {
  resourceType: string;
  resourceId: string;
  title: string;
}

/** Opens what a block shows in a tab of its own, beside its document. Fails where no app shows such things. */
export async function openResource(
  place: TabContext | null,
  { resourceType, resourceId, title }: Resource,
): Promise<void> {
  if (!place || !contextRegistry.getHandler(resourceType))
    throw new Error(i18n.t("context:tab.cannotShowHint", "它属于这里没有的应用"));
  openTab(place.tabScopeKey, { type: resourceType, id: resourceId, title });
}

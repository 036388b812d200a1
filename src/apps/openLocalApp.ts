import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { openTab } from "#src/shell/openTab.ts";
import { LOCAL_APP } from "./tabTypes.ts";

export { connectAppCenter, useAppCenterStore } from "./center/useAppCenterStore.ts";

/** An app that the person has taken from a catalog, as a tab. Answers the tab's key. */
export function openLocalApp(
  scopeKey: string,
  { id, name }: { id: string; name: string },
  silent = false,
): string {
  openTab(scopeKey, { type: LOCAL_APP, id, title: name, silent, isAskedFor: true });
  return contextRegistry.buildTabKey(LOCAL_APP, id);
}

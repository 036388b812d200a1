import { openTab } from "#src/shell/openTab.ts";
import { LOCAL_APP } from "./tabTypes.ts";

export { connectAppCenter, useAppCenterStore } from "./center/useAppCenterStore.ts";

/** An app that the person has taken from a catalog, as a tab. */
export const openLocalApp = (scopeKey: string, { id, name }: { id: string; name: string }): void =>
  openTab(scopeKey, { type: LOCAL_APP, id, title: name });

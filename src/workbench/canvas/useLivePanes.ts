import { useState } from "react";
import { contextRegistry, parseTabKey } from "#src/shell/contextRegistry.ts";
import { isUnsaved } from "#src/shell/unsavedResources.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { type LivePane, nextLivePanes } from "./livePanes.ts";

/** The panes of the whole window with their tabs: people come back to the place where they were. */
export function useLivePanes(spaceId: string | null, scopeKey: string, shown: readonly string[]) {
  const scopes = useSpaceContextTabsStore((state) => state.scopes);
  const spaces = useSpaceStore((state) => state.spaces);
  const isKeptAlive = ({ tabKey, spaceId: home }: LivePane) =>
    contextRegistry.getHandler(parseTabKey(tabKey)?.type ?? "")?.keepAlive === true &&
    (home === null || spaces.some(({ id }) => id === home));
  const [panes, setPanes] = useState<readonly LivePane[]>([]);
  const next = nextLivePanes(panes, { shown, spaceId, scopeKey, scopes, isKeptAlive, isUnsaved });
  if (next !== panes) setPanes(next);
  // always in the same order: moved in the document, a page within a pane would load anew
  return next
    .toSorted((one, other) => one.id - other.id)
    .map((pane) => ({ ...pane, item: scopes[pane.scopeKey]!.items[pane.tabKey]! }));
}

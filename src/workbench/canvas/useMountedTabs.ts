import { useState } from "react";
import { contextRegistry, parseTabKey } from "#src/shell/contextRegistry.ts";
import { isUnsaved } from "#src/shell/unsavedResources.ts";

/** Panes that stay as they are behind those that show. Each may hold a large document. */
const KEPT_PANES = 8;

/**
 * The tabs whose panes exist: those that show, and the last ones that showed before them, so that people come back to
 * the place where they were. One with unsaved changes never goes for want of room.
 */
export function useMountedTabs(shown: readonly string[], open: readonly string[]): readonly string[] {
  // the latest first
  const [recent, setRecent] = useState<readonly string[]>(shown);
  const next = [...shown, ...recent.filter((key) => !shown.includes(key) && open.includes(key))];
  if (next.join("\n") !== recent.join("\n")) setRecent(next);

  const kept = next.filter((key) => !shown.includes(key) && isKeptAlive(key));
  // always in the same order: moved in the document, a page within a pane would load anew
  return [...shown, ...kept.filter((key, index) => index < KEPT_PANES || isUnsaved(key))].toSorted();
}

const isKeptAlive = (tabKey: string) =>
  contextRegistry.getHandler(parseTabKey(tabKey)?.type ?? "")?.keepAlive === true;

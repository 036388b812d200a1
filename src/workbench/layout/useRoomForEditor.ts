import { useLayoutEffect, useRef } from "react";
import { contextRegistry, parseTabKey } from "#src/shell/contextRegistry.ts";
import { useUIStore } from "#src/shell/useUIStore.ts";

/** The editors in a place that need width. */
interface WideEditors {
  /** The place itself, such as a task or Drive: the one sidebar belongs to whichever is in sight. */
  isInSight: boolean;
  /** The kind of the wide editor that shows. */
  shown: string | undefined;
  /** Whether a wide editor stands in the tabs, and these are in sight. */
  isOpen: boolean;
}

/** The kind of the first of these tabs that needs width. */
export const wideKindOf = (tabKeys: readonly string[]): string | undefined =>
  tabKeys
    .map((key) => parseTabKey(key)?.type ?? "")
    .find((type) => contextRegistry.getHandler(type)?.needsWidth);

/**
 * Folds the sidebar when an editor shows that needs width, but not away from under the pointer or the keyboard. It
 * comes back once none is open any more, so that nothing jumps while people go to and fro between a table and a
 * document. Whoever brings it back beside one keeps it beside all of its kind.
 */
export function useRoomForEditor(scopeKey: string, { isInSight, shown, isOpen }: WideEditors): void {
  const shownIn = useRef<string>(undefined);
  useLayoutEffect(
    // before the place that comes into sight folds it for its own
    () =>
      isInSight ? () => void useUIStore.setState({ isSidebarFolded: false, wideEditor: null }) : undefined,
    [isInSight],
  );
  useLayoutEffect(() => {
    const shownHere = shown && `${scopeKey} ${shown}`;
    const hasBegun = shownHere !== undefined && shownIn.current !== shownHere;
    shownIn.current = shownHere;
    if (!isInSight) return;
    useUIStore.setState({ wideEditor: shown ?? null });
    if (!isOpen) useUIStore.setState({ isSidebarFolded: false });
    else if (hasBegun && useUIStore.getState().sidebarBeside.includes(shown!))
      useUIStore.setState({ isSidebarFolded: false });
    else if (hasBegun && !isSidebarInUse()) useUIStore.setState({ isSidebarFolded: true });
  }, [scopeKey, isInSight, shown, isOpen]);
}

const isSidebarInUse = () => document.querySelector("[data-sidebar]:is(:hover, :focus-within)") !== null;

import { useLayoutEffect, useRef } from "react";
import { contextRegistry, parseTabKey } from "#src/shell/contextRegistry.ts";
import { useUIStore } from "#src/shell/useUIStore.ts";

/** Of the editors in a place that need width. */
interface WideEditors {
  /** The place itself, such as a task or Drive: the one sidebar belongs to whichever is in sight. */
  isInSight: boolean;
  isShown: boolean;
  /** One of them stands in its tabs, and these are in sight. */
  isOpen: boolean;
}

export const needsWidth = (tabKey: string): boolean =>
  contextRegistry.getHandler(parseTabKey(tabKey)?.type ?? "")?.needsWidth === true;

/**
 * Folds the sidebar when an editor shows that needs width, but not away from under the pointer or the keyboard. It
 * comes back once none is open any more, so that nothing jumps while people go to and fro between a table and a
 * document.
 */
export function useRoomForEditor(scopeKey: string, { isInSight, isShown, isOpen }: WideEditors): void {
  const shownIn = useRef<string>(null);
  useLayoutEffect(
    // before the place that comes into sight folds it for its own
    () => (isInSight ? () => void useUIStore.setState({ isSidebarFolded: false }) : undefined),
    [isInSight],
  );
  useLayoutEffect(() => {
    const hasBegun = isShown && shownIn.current !== scopeKey;
    shownIn.current = isShown ? scopeKey : null;
    if (!isInSight) return;
    if (!isOpen) useUIStore.setState({ isSidebarFolded: false });
    else if (hasBegun && !useUIStore.getState().isSidebarKept && !isSidebarInUse())
      useUIStore.setState({ isSidebarFolded: true });
  }, [scopeKey, isInSight, isShown, isOpen]);
}

const isSidebarInUse = () => document.querySelector("[data-sidebar]:is(:hover, :focus-within)") !== null;

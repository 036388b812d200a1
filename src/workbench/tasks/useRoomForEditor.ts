import { useLayoutEffect, useRef } from "react";
import { useUIStore } from "#src/shell/useUIStore.ts";

/** Of the editors in a task that need width. */
interface WideEditors {
  isShown: boolean;
  /** One of them stands in its tabs, and these are in sight. */
  isOpen: boolean;
}

/**
 * Folds the sidebar when an editor shows that needs width, but not away from under the pointer or the keyboard. It
 * comes back once none is open any more, so that nothing jumps while people go to and fro between a table and a
 * document.
 */
export function useRoomForEditor(scopeKey: string, { isShown, isOpen }: WideEditors): void {
  const shownIn = useRef<string>(null);
  useLayoutEffect(() => {
    const hasBegun = isShown && shownIn.current !== scopeKey;
    shownIn.current = isShown ? scopeKey : null;
    if (!isOpen) useUIStore.setState({ isSidebarFolded: false });
    else if (hasBegun && !useUIStore.getState().isSidebarKept && !isSidebarInUse())
      useUIStore.setState({ isSidebarFolded: true });
  }, [scopeKey, isShown, isOpen]);
}

const isSidebarInUse = () => document.querySelector("[data-sidebar]:is(:hover, :focus-within)") !== null;

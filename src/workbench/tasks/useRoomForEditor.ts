import { useLayoutEffect, useRef } from "react";
import { useUIStore } from "#src/shell/useUIStore.ts";

/** Of the editors in a task that need width. */
interface WideEditors {
  isShown: boolean;
  /** One of them stands in its tabs, and these are in sight. */
  isOpen: boolean;
}

/**
 * Folds the sidebar when an editor shows that needs width. It comes back once none is open any more, so that nothing
 * jumps while people go to and fro between a table and a document. It also stays when they have just turned to
 * another task in it: nothing goes away under the pointer.
 */
export function useRoomForEditor(scopeKey: string, { isShown, isOpen }: WideEditors): void {
  const before = useRef({ scopeKey, isShown: false });
  useLayoutEffect(() => {
    const hasBegun = isShown && !before.current.isShown && before.current.scopeKey === scopeKey;
    before.current = { scopeKey, isShown };
    if (!isOpen) useUIStore.setState({ isSidebarFolded: false });
    else if (hasBegun) useUIStore.setState(({ isSidebarKept }) => ({ isSidebarFolded: !isSidebarKept }));
  }, [scopeKey, isShown, isOpen]);
}

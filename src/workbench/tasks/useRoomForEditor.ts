import { useLayoutEffect, useRef } from "react";
import { useUIStore } from "#src/shell/useUIStore.ts";

/**
 * Folds the sidebar while an editor shows that needs width. Not when the person has just turned to another task in
 * it: nothing goes away under the pointer.
 */
export function useRoomForEditor(scopeKey: string, isNeeded: boolean): void {
  const before = useRef({ scopeKey, isNeeded: false });
  useLayoutEffect(() => {
    const isSameTask = before.current.scopeKey === scopeKey;
    const hasBegun = isNeeded && !before.current.isNeeded;
    before.current = { scopeKey, isNeeded };
    if (!isNeeded) useUIStore.setState({ isSidebarFolded: false });
    else if (isSameTask && hasBegun)
      useUIStore.setState(({ isSidebarKept }) => ({ isSidebarFolded: !isSidebarKept }));
  }, [scopeKey, isNeeded]);
}

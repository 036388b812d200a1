import { messagesScopeKey } from "#src/shell/conversationScopes.ts";
import { splitOf, useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { CanvasSheet } from "../canvas/canvasSheet.tsx";
import { useTabKeys } from "../canvas/useTabKeys.ts";
import { FilesSheet } from "../tasks/sheets.tsx";

interface BesideMessagesProps {
  conversationId: string;
  isInSight: boolean;
}

/** A colleague's task that was opened from a conversation, and what has been opened from there. */
export function BesideMessages({ conversationId, isInSight }: BesideMessagesProps) {
  const tabScopeKey = messagesScopeKey(conversationId);
  const scope = useTabScope(tabScopeKey);
  const activeKey = scope.activeKey ?? scope.order[0];
  const isShown = activeKey !== undefined;
  useTabKeys(
    { spaceId: null, tabScopeKey },
    { isActive: isInSight && isShown, isInSight: isInSight && isShown, hasHome: false },
  );
  if (!isShown) return null;
  return (
    <FilesSheet
      isInSight={isInSight}
      isWide={false}
      hasSplit={splitOf(scope, activeKey) !== undefined}
      needsWidth={false}
    >
      <CanvasSheet spaceId={null} tabScopeKey={tabScopeKey} isInSight={isInSight} />
    </FilesSheet>
  );
}

import { MessagesSquare } from "lucide-react";
import { useTranslation } from "react-i18next";
import { messagesScopeKey } from "#src/shell/conversationScopes.ts";
import {
  shownKeyOf,
  splitOf,
  useSpaceContextTabsStore,
  useTabScope,
} from "#src/shell/useSpaceContextTabsStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { CanvasSheet } from "../canvas/canvasSheet.tsx";
import { useTabKeys } from "../canvas/useTabKeys.tsx";
import { FilesSheet } from "../tasks/sheets.tsx";

interface BesideMessagesProps {
  conversationId: string;
  isInSight: boolean;
  /** Whether there is room for one of the two: the conversation, as long as no tab is active. */
  isNarrow: boolean;
}

/** A colleague's task that was opened from a conversation, and what has been opened from there. */
export function BesideMessages({ conversationId, isInSight, isNarrow }: BesideMessagesProps) {
  const { t } = useTranslation("kivchat");
  const tabScopeKey = messagesScopeKey(conversationId);
  const scope = useTabScope(tabScopeKey);
  const activeKey = shownKeyOf(scope, isNarrow);
  const isShown = isInSight && activeKey !== null;
  useTabKeys({ spaceId: null, tabScopeKey }, { isActive: isShown, isInSight: isShown });
  if (activeKey === null) return null;
  return (
    <FilesSheet isInSight={isInSight} isWide={isNarrow} split={splitOf(scope, activeKey)} needsWidth={false}>
      <CanvasSheet spaceId={null} tabScopeKey={tabScopeKey} isInSight={isInSight}>
        {isNarrow && (
          <IconButton
            label={t("contentFilterMessages", "消息")}
            onClick={() => useSpaceContextTabsStore.getState().setActiveKey(tabScopeKey, null)}
          >
            <MessagesSquare size={16} />
          </IconButton>
        )}
      </CanvasSheet>
    </FilesSheet>
  );
}

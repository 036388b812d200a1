/*
 * Draws a workspace's heading row and the button that loads its older sessions. The heading takes
 * its name, fold state and count from the list item, and asks the stores for the current session
 * and the folder. Folding and the menu go back to the list by the workspace's id, while a new task
 * is opened directly.
 */
import { ChevronDown, ChevronRight, Ellipsis, SquarePen } from "lucide-react";
import { type KeyboardEvent, memo, type MouseEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { failureText } from "#src/services/failureText.ts";
import { resolveSpaceWorkingDir, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";
import { toast } from "#src/ui/toast.tsx";
import { openDraftConversation } from "../newTask.ts";
import { loadOlderSessions } from "../sessionLists.ts";
import { FoldedStatusIcon } from "../sessionStatusIcon.tsx";
import type { SessionListItem } from "./listItems.ts";
import { LIST_ROW } from "./rowKeys.ts";

export interface SpaceRowProps {
  /**
   * Only header items fit here, so the row can read space, count and the fold state without
   * checking the type.
   */
  item: Extract<SessionListItem, { type: "space_header" }>;
  onToggle: (spaceId: string) => void;
  onMenu: (event: MouseEvent, spaceId: string) => void;
}

/** A workspace's name, above its sessions. */
export const SpaceRow = memo(function SpaceRow({ item, onToggle, onMenu }: SpaceRowProps) {
  const { t } = useTranslation("chat");
  // While the group is folded, count stands at the end of the row, with a "+" if hasMore: 5
  // becomes "5+". A count of 0 shows nothing.
  const { space, isCollapsed, count, hasMore } = item;
  // what is on screen has its place in the list also while its row is folded away
  const isCurrent = useChatStore(
    ({ currentSessionId, sessionsBySpaceId }) =>
      isCollapsed &&
      currentSessionId !== null &&
      Boolean(
        sessionsBySpaceId[space.id]?.some(({ id, is_pinned }) => id === currentSessionId && !is_pinned),
      ),
  );
  // Asked anew when the space store changes. Without a folder the tooltip is the name alone,
  // otherwise name and folder on two lines.
  const folder = useSpaceStore(() => resolveSpaceWorkingDir(space.id));
  const toggle = () => onToggle(space.id);
  const handleKey = ({ key }: KeyboardEvent) => {
    // Toggling depends on the present state, so each arrow works in one direction: a folded group
    // ignores ArrowLeft, an open one ArrowRight.
    if (key === (isCollapsed ? "ArrowRight" : "ArrowLeft")) toggle();
  };
  // The two action buttons have tabIndex -1, which keeps the tab key from stopping at them in each
  // heading.
  return (
    <SidebarRow
      {...LIST_ROW}
      heading
      label={space.name}
      title={folder ? `${space.name}\n${folder}` : space.name}
      leading={isCollapsed ? <ChevronRight className="size-3.5!" /> : <ChevronDown className="size-3.5!" />}
      trailing={
        isCollapsed &&
        count > 0 && (
          <span className="flex items-center gap-1.5">
            <FoldedStatusIcon spaceId={space.id} />
            {`${count}${hasMore ? "+" : ""}`}
          </span>
        )
      }
      active={isCurrent}
      aria-expanded={!isCollapsed}
      onClick={toggle}
      onKeyDown={handleKey}
      onContextMenu={(event) => onMenu(event, space.id)}
      data-testid={`space-tree-header-${space.id}`}
      actions={
        <>
          <IconButton
            size="small"
            tabIndex={-1}
            label={t("sessionList.newSessionInSpace", "在此工作空间新建任务")}
            onClick={() => openDraftConversation(space.id)}
          >
            <SquarePen size={14} />
          </IconButton>
          <IconButton
            size="small"
            tabIndex={-1}
            label={t("sessionMenu.more", "更多操作")}
            onClick={(event) => onMenu(event, space.id)}
          >
            <Ellipsis size={14} />
          </IconButton>
        </>
      }
    />
  );
});

/** Leads to the sessions of a workspace that the list doesn't have yet. */
export function LoadMoreRow({ spaceId }: { spaceId: string }) {
  const { t } = useTranslation("chat");
  const [isLoading, setIsLoading] = useState(false);
  // Catches its own failure, as the click handler drops the promise.
  const load = async () => {
    // Set before the request, so that the button shows the loading state until the finally below.
    setIsLoading(true);
    try {
      await loadOlderSessions(spaceId);
    } catch (error) {
      toast.error(failureText(error, t("sessionList.loadMoreFailed", "没有加载出更早的任务，请重试")));
    } finally {
      // Clears the state after success and failure alike; after a failure the person can press
      // again.
      setIsLoading(false);
    }
  };
  return (
    <div className="flex h-7 items-center pl-6">
      <Button {...LIST_ROW} variant="quiet" size="small" loading={isLoading} onClick={() => void load()}>
        {t("sessionList.loadMore", "更早的任务")}
      </Button>
    </div>
  );
}

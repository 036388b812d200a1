/*
 * Draws two kinds of rows around a workspace's sessions: the header that folds them and the button
 * that fetches older ones. The header combines the list item with what the stores know of the
 * current session, the device, the folder and unsent words, and hands folding and the menu back to
 * the list. The other row either asks the list to show what was cut off or loads more itself, by a
 * click or when it scrolls into sight.
 */
import { ChevronDown, ChevronRight, Ellipsis, MonitorSmartphone, SquarePen } from "lucide-react";
import {
  type KeyboardEvent,
  memo,
  type MouseEvent,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from "react";
import { useTranslation } from "react-i18next";
import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { failureText } from "#src/services/failureText.ts";
import { draftScopeKey } from "#src/shell/conversationScopes.ts";
import { resolveSpaceExecutionControl } from "#src/spaces/runLocation.ts";
import { resolveSpaceWorkingDir, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";
import { toast } from "#src/ui/toast.tsx";
import { openDraftConversation } from "../newTask.ts";
import { loadOlderSessions } from "../sessionLists.ts";
import { FoldedStatusIcon } from "../sessionStatusIcon.tsx";
import { useUnsentWords } from "../unsentWords.ts";
import type { SessionListItem } from "./listItems.ts";
import { LIST_ROW } from "./rowKeys.ts";

export interface SpaceGroupHeaderProps {
  /**
   * Narrowed to the header kind of list item; TaskRow takes the same props, though it leaves
   * onMenu alone.
   */
  item: Extract<SessionListItem, { type: "space_header" }>;
  onToggle: (spaceId: string) => void;
  onMenu: (event: MouseEvent, spaceId: string) => void;
}

/** A workspace's name, above its sessions. */
export const SpaceGroupHeader = memo(function SpaceGroupHeader({
  item,
  onToggle,
  onMenu,
}: SpaceGroupHeaderProps) {
  // Plain keys are looked up in "chat", the first namespace; those of the other need the prefix
  // "space:".
  const { t } = useTranslation(["chat", "space"]);
  // The count covers what is known so far: 20 with hasMore reads "20+". It is shown only while the
  // group is folded.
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
  // the device on which it lives, where that is another one
  const device = useDeviceStore(() => {
    // Three cases: null where the workspace isn't viewed remotely, the device's name where it is,
    // and "" where that name isn't known.
    const { isRemoteViewer, controlDeviceName } = resolveSpaceExecutionControl(space.id);
    return isRemoteViewer ? (controlDeviceName ?? "") : null;
  });
  // False on this device. Otherwise a text, which names the device if it can: "" takes the general
  // sentence. In the tooltip it takes the place of the folder.
  const elsewhere =
    device !== null &&
    (device
      ? t("space:workingDir.elsewhereHint", { device, defaultValue: "它的文件在「{{device}}」上。" })
      : t("space:workingDir.elsewhereTitle", "这个工作空间不在本机运行"));
  // The selector ignores the state passed to it; the subscription is there to resolve the folder
  // anew when the store changes.
  const folder = useSpaceStore(() => resolveSpaceWorkingDir(space.id));
  // that of the selected workspace stands at the entry for a new task
  const isSelected = useSpaceStore((state) => state.selectedSpace?.id === space.id);
  const unsent = useUnsentWords(draftScopeKey(space.id), isSelected);
  const draft = t("sessionList.draftBadge", "草稿");
  const toggle = () => onToggle(space.id);
  const handleKey = ({ key }: KeyboardEvent) => {
    // The arrow has to fit the state: ArrowRight opens a folded group, ArrowLeft folds an open
    // one, and the opposite key does nothing.
    if (key === (isCollapsed ? "ArrowRight" : "ArrowLeft")) toggle();
  };
  return (
    <SidebarRow
      {...LIST_ROW}
      heading
      label={space.name}
      title={[space.name, elsewhere || folder, unsent && `${draft} · ${unsent}`].filter(Boolean).join("\n")}
      leading={isCollapsed ? <ChevronRight className="size-3.5!" /> : <ChevronDown className="size-3.5!" />}
      trailing={
        (elsewhere || unsent !== null || (isCollapsed && count > 0)) && (
          <span className="flex items-center gap-1.5">
            {unsent !== null && draft}
            {elsewhere && <MonitorSmartphone size={14} role="img" aria-label={elsewhere} />}
            {isCollapsed && count > 0 && (
              <>
                <FoldedStatusIcon spaceId={space.id} />
                {`${count}${hasMore ? "+" : ""}`}
              </>
            )}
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

export interface LoadMoreRowProps {
  /**
   * isCut tells the two ways of getting more apart: true asks the list through onShowWhole, false
   * loads older sessions.
   */
  item: Extract<SessionListItem, { type: "load_more" }>;
  onShowWhole: (spaceId: string) => void;
}

/** Leads to older sessions of a workspace. Whoever has asked for them gets the next ones as they come near. */
export function LoadMoreRow({ item: { spaceId, isCut }, onShowWhole }: LoadMoreRowProps) {
  const { t } = useTranslation("chat");
  const [isLoading, setIsLoading] = useState(false);
  const row = useRef<HTMLDivElement>(null);
  const load = async () => {
    // Returns before the loading state is set, since this path waits for nothing.
    if (isCut) return onShowWhole(spaceId);
    setIsLoading(true);
    try {
      await loadOlderSessions(spaceId);
    } catch (error) {
      toast.error(failureText(error, t("sessionList.loadMoreFailed", "没有加载出更早的任务，请重试")));
    } finally {
      // Runs after a failure, too, so that the button doesn't stay in its loading state.
      setIsLoading(false);
    }
  };
  // Lets the observer call the load of the latest render, without making the effect depend on it
  // and observe anew each time.
  const goOn = useEffectEvent(() => void load());
  useEffect(() => {
    // A cut list grows only by a click, so nothing is observed.
    if (isCut) return undefined;
    // The observer reports once right after observe, so a row that is already in sight loads at
    // once; later it reports only when the row comes or goes.
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && goOn());
    observer.observe(row.current!);
    // Also runs when isCut changes, so that an old observer can't go on loading.
    return () => observer.disconnect();
  }, [isCut]);
  return (
    <div ref={row} className="flex h-7 items-center pl-6">
      <Button {...LIST_ROW} variant="quiet" size="small" loading={isLoading} onClick={() => void load()}>
        {t("sessionList.loadMore", "更早的任务")}
      </Button>
    </div>
  );
}

/*
 * Draws one session in the list and lets people open, rename, pin, archive or unfold it. The list
 * hands in the session, its place among forks and the callbacks; the row itself asks the stores
 * whether it is current, and whether it has unsent words or a worktree. These become the title,
 * tooltip and trailing text of a SidebarRow. LIST_ROW marks its button for useRowKeys, which moves
 * the focus between rows, while handleKey deals with the keys that concern this session.
 */
import type { TFunction } from "i18next";
import { Archive, ChevronDown, ChevronRight, Pin, PinOff } from "lucide-react";
import { type KeyboardEvent, memo, type MouseEvent, useState } from "react";
import type { ChatSession } from "#protocol/api/chat.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { useAppPageStore, useMainNavStore } from "#src/shell/navigation.ts";
import { IconButton } from "#src/ui/button.tsx";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";
import { useAsTimeGoes } from "#src/ui/useToday.ts";
import { archiveSessionWithUndo } from "../archiveWithUndo.tsx";
import { enterChatSession } from "../enterSession.ts";
import { togglePinned } from "./pinWithNotice.ts";
import { sessionAge } from "../sessionAge.ts";
import { SessionStatusIcon } from "../sessionStatusIcon.tsx";
import { useUnsentWords } from "../unsentWords.ts";
import { ForkBranchIcon, forkBranchKey, ForkConnectorGlyph } from "./forks.tsx";
import { focusNeighbour, LIST_ROW } from "./rowKeys.ts";
import { useWorktreeText, WorktreeSign } from "./worktrees.tsx";

/**
 * The row is memoized and compares these by identity: a callback made anew at each render of the
 * list would redraw all the rows.
 */
export interface SessionRowProps {
  session: ChatSession;
  /** Whether the session stands below the one that it was forked from. */
  isFork: boolean;
  /** How many forks stand below the session. */
  forkCount: number;
  /**
   * Decides which arrow key toggles, the chevron and aria-expanded; it has no effect while
   * forkCount is 0.
   */
  areForksHidden: boolean;
  /** The list's own: to ask for it in each row costs a tenth of the time that scrolling takes. */
  t: TFunction<"chat">;
  onRename: (session: ChatSession) => void;
  onMenu: (event: MouseEvent, session: ChatSession) => void;
  onToggle: (group: string) => void;
}

export const SessionRow = memo(function SessionRow({
  session,
  isFork,
  forkCount,
  areForksHidden,
  t,
  onRename,
  onMenu,
  onToggle,
}: SessionRowProps) {
  // The selector gives a boolean, so that a change of session redraws the row that was left and
  // the one that was entered, not the others.
  const isOpen = useChatStore((state) => state.currentSessionId === session.id);
  // all other rows stay as they are, wherever the person goes
  const isAmongTasks = useMainNavStore((state) => isOpen && state.currentTab === "agent");
  const isBehindPage = useAppPageStore((state) => isOpen && state.activePage !== null);
  // An open session isn't marked while another tab or a page is in front: with the tab "agent" and
  // some activePage, isOpen is true and isCurrent false.
  const isCurrent = isAmongTasks && !isBehindPage;
  // thousands of rows pass by while somebody scrolls: their buttons are made for those under the pointer
  const [wasPointedAt, setPointedAt] = useState(false);
  const age = useAsTimeGoes(() => sessionAge(session));
  const worktree = useWorktreeText(session, t);
  // Null means that there are no unsent words. An empty string would still show the badge below,
  // but add no line to the tooltip.
  const unsent = useUnsentWords(conversationScopeKey(session.id), isOpen);
  const draft = t("sessionList.draftBadge", "草稿");
  const state = unsent === null ? age : <span className="text-muted">{draft}</span>;
  // An empty title falls back, too, not just a missing one.
  const title = session.title || t("panel.newChat", "新任务");
  const archive = () => void archiveSessionWithUndo(session);
  // onToggle gets the key of the fork branch here, not the bare session id.
  const toggleForks = () => onToggle(forkBranchKey(session.id));
  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    // Only the arrow that changes something is taken: with forks hidden ArrowRight shows them, and
    // ArrowLeft falls through to the return below. Without forks neither does anything.
    if (forkCount > 0 && event.key === (areForksHidden ? "ArrowRight" : "ArrowLeft")) toggleForks();
    else if (event.key === "F2") onRename(session);
    else if (event.key === "Delete") {
      // Comes before archiving, while the row is still in the document: focusNeighbour finds the
      // others through the group around it, and a removed row would have none.
      focusNeighbour(event.currentTarget);
      archive();
    } else return;
    // Reached only by keys that were handled; the rest keep their default, and ArrowUp or
    // ArrowDown are left to the list's own handler.
    event.preventDefault();
  };
  const row = (
    <SidebarRow
      {...LIST_ROW}
      label={title}
      title={[title, worktree, unsent && `${draft} · ${unsent}`].filter(Boolean).join("\n")}
      leading={<SessionStatusIcon session={session} />}
      trailing={
        forkCount > 0 || worktree ? (
          <span className="flex items-center gap-1">
            {worktree && <WorktreeSign text={worktree} />}
            {forkCount > 0 && (
              <>
                <ForkBranchIcon className="size-3.5" />
                {forkCount}
              </>
            )}
            <span className="ml-1">{state}</span>
          </span>
        ) : (
          state
        )
      }
      aria-expanded={forkCount > 0 ? !areForksHidden : undefined}
      className={isFork ? "pl-4" : undefined}
      active={isCurrent}
      onClick={() => void enterChatSession(session.space_id, session.id)}
      onContextMenu={(event) => onMenu(event, session)}
      onKeyDown={handleKey}
      onPointerEnter={() => setPointedAt(true)}
      actions={
        // at the keyboard there are F2, Delete and the row's menu
        wasPointedAt && (
          <>
            {forkCount > 0 && (
              <IconButton
                size="small"
                tabIndex={-1}
                label={
                  areForksHidden
                    ? t("sessionList.showForks", "显示分叉")
                    : t("sessionList.hideForks", "收起分叉")
                }
                onClick={toggleForks}
              >
                {areForksHidden ? <ChevronRight size={14} /> : <ChevronDown size={14} />}
              </IconButton>
            )}
            {!isFork && (
              <IconButton
                size="small"
                tabIndex={-1}
                label={session.is_pinned ? t("sessionMenu.unpin", "取消置顶") : t("sessionMenu.pin", "置顶")}
                onClick={() => void togglePinned(session)}
              >
                {session.is_pinned ? <PinOff size={14} /> : <Pin size={14} />}
              </IconButton>
            )}
            <IconButton size="small" tabIndex={-1} label={t("sessionMenu.archive", "归档")} onClick={archive}>
              <Archive size={14} />
            </IconButton>
          </>
        )
      }
    />
  );
  // The wrapper is there for forks alone, to hold the connector next to the row; the indent comes
  // from the row's own class.
  if (!isFork) return row;
  return (
    <div className="relative">
      {row}
      <ForkConnectorGlyph />
    </div>
  );
});

/*
 * Opens a shared task once three things hold: its share has been read, the share allows opening,
 * and the access store knows this session under this share. useShare supplies the entry, one
 * effect writes a missing access record, and a timer reads the share again while the pane is
 * mounted. Until then a failure, a lock or a spinner stands in; after that the header, the
 * materials and the task panel all draw on the same share detail.
 */
import { FolderOpen, GitFork, Lock } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { SharedTaskPanel } from "#src/chat/panel/sharedTaskPanel.tsx";
import { useSharedSessionAccessStore } from "#src/chat/runtime/sharedSessionAccess.ts";
import { ShareTierBadge } from "#src/chat/sessions/shareTiers.tsx";
import { WorkspaceMenu } from "#src/chat/sessions/workspaceMenu.tsx";
import { loadSessionShare } from "#src/chat/runtime/sessionShares.ts";
import { IconButton } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { forkSharedTask } from "./forkSharedTask.ts";
import { SharedWorkbenchMaterials } from "./materials/materials.tsx";
import { useShare } from "./useShare.ts";

interface SharedSessionConversationPaneProps {
  sessionId: string;
  shareId: string;
  tabScopeKey: string;
}

/**
 * How often the share is read again, in milliseconds: every half minute.
 */
const PRESENCE_MS = 30_000;

/** A colleague's task: what is said there, what it has made, and a field for whoever may write. */
export default function SharedSessionConversationPane({
  sessionId,
  shareId,
  tabScopeKey,
}: SharedSessionConversationPaneProps) {
  const { t } = useTranslation(["chat", "kivchat", "context"]);
  const entry = useShare(shareId);
  const detail = entry?.detail;
  // False both while the detail is missing and when opening is refused; the fallback below has to
  // look at detail again to tell waiting from denial.
  const mayOpen = detail?.actions.can_open === true && !entry?.accessDenied;
  const [showsMaterials, setShowsMaterials] = useState(false);
  // The share id is compared too, so a record left by another share of the same session counts as
  // unknown and is written over.
  const isKnown = useSharedSessionAccessStore(
    ({ bySessionId }) => bySessionId[sessionId]?.shareId === shareId,
  );
  // Writing the record makes isKnown true, so a later run, as when a reload brings a new detail,
  // does nothing. The task panel is held back until then and so mounts with the record in place.
  useEffect(() => {
    // after a start nobody has opened it by its card
    if (mayOpen && !isKnown)
      useSharedSessionAccessStore.getState().setSharedAccess(sessionId, {
        role: "grantee",
        shareId,
        organizationId: detail.organization_id,
        workspaceName: detail.workspace_name,
        ownerUserId: detail.owner_user_id,
        ownerDisplayName: detail.owner_display_name,
      });
  }, [mayOpen, isKnown, sessionId, shareId, detail]);
  // A hidden window skips its turn but keeps the timer, so after it shows again the owner's state
  // may be up to 30 seconds behind.
  useEffect(() => {
    // no event tells of somebody else's computer
    const timer = setInterval(() => document.hidden || void loadSessionShare(shareId), PRESENCE_MS);
    return () => clearInterval(timer);
  }, [shareId]);
  // A reload that fails later doesn't close an open task: as long as the detail, the permission
  // and the record remain, this branch isn't entered.
  if (!detail || !mayOpen || !isKnown) {
    // A refusal may also end in the error state; it is left to the lock below, where no retry is
    // offered.
    if (entry?.loadState === "error" && !entry.accessDenied)
      return (
        <LoadFailure
          title={t("kivchat:sessionShareLoadFailed", "加载共享任务失败")}
          onRetry={() => loadSessionShare(shareId)}
        />
      );
    // A refused share, or one read with can_open not true, gets the lock. No detail yet, or an
    // access record still to be written, gets the spinner.
    return entry?.accessDenied || (detail && !mayOpen) ? (
      <EmptyState
        className="m-auto"
        icon={<Lock size={28} strokeWidth={1.5} aria-hidden />}
        title={t("sharedPane.deniedEmpty", "共享已停止或无权查看")}
      />
    ) : (
      <Spinner size={20} late className="m-auto text-muted" />
    );
  }
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <header className="flex h-10 shrink-0 items-center gap-3 border-b border-line pr-2 pl-5">
        <span className="min-w-0 truncate text-muted">
          {t("kivchat:sessionShareOwner", "由 {{name}} 共享", { name: detail.owner_display_name })}
        </span>
        <ShareTierBadge canFork={detail.can_fork} canChat={detail.can_chat} />
        <span className="flex-1" />
        {detail.actions.can_fork && (
          <WorkspaceMenu
            organizationId={detail.organization_id}
            onChoose={(workspaceId) => void forkSharedTask(detail, workspaceId)}
          >
            <IconButton label={t("sharedPane.forkWizardTitle", "复制到我的任务")}>
              <GitFork size={16} />
            </IconButton>
          </WorkspaceMenu>
        )}
        <IconButton
          label={t("context:sharedWorkbench.materials", "任务资料")}
          pressed={showsMaterials}
          onClick={() => setShowsMaterials(!showsMaterials)}
        >
          <FolderOpen size={16} />
        </IconButton>
      </header>
      {showsMaterials && (
        <SharedWorkbenchMaterials
          sessionId={sessionId}
          shareId={shareId}
          tabScopeKey={tabScopeKey}
          canWrite={detail.can_chat}
        />
      )}
      <SharedTaskPanel
        sessionId={sessionId}
        shareId={shareId}
        tabScopeKey={tabScopeKey}
        canWrite={detail.can_chat}
        awayOwner={detail.is_reachable ? undefined : detail.owner_display_name}
      />
    </div>
  );
}

/*
 * Holds a pending approval in one of two forms, the full card or a bar one line high, and connects
 * either to the stores. It gathers what the card needs to know about the session and passes the
 * decisions on to `submitApprovalDecisionsForSession`. Only the open or folded state lives here.
 * Folding unmounts the card, so whatever it must remember can't sit in plain component state.
 */
import { ChevronUp, CirclePause, MessageSquareText } from "lucide-react";
import { useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useTranslation } from "react-i18next";
import { continueHere, submitApprovalDecisionsForSession } from "#src/chat/runtime/answerApproval.ts";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import { useComposerRoom } from "#src/chat/runtime/composerRoom.ts";
import { useBelongsElsewhere, useLeftBehind } from "#src/chat/runtime/elsewhere.ts";
import type { PendingApproval } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { pathBelow } from "#src/services/paths.ts";
import { resolveSpaceWorkingDir } from "#src/spaces/useSpaceStore.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { tabStopsIn } from "#src/ui/focus.ts";
import { getToolDisplayName } from "#src/chat/runtime/toolCards.tsx";
import { ApprovalCard } from "./approvalCard.tsx";

/** The agent waits for a word on what it wants to do. The card can make room for the conversation, not go away. */
export function ApprovalAttentionDock({ approval }: { approval: PendingApproval }) {
  const { t } = useTranslation("chat");
  const { sessionId } = approval;
  // A session without an entry counts as not submitting.
  const isSubmitting = useChatStore((state) => state.approvalSubmittingBySessionId[sessionId] === true);
  const isElsewhere = useBelongsElsewhere(sessionId);
  const isLeftBehind = useLeftBehind(sessionId);
  const [isOpen, setOpen] = useState(true);
  const box = useRef<HTMLDivElement>(null);
  const toggle = () => {
    // The new form has to be in the DOM before the next line looks for its tab stops. With an
    // ordinary state update the search would still find those of the form that is about to go.
    flushSync(() => setOpen(!isOpen));
    // The button just pressed goes away with its form, so focus moves to the first stop of the new
    // one. `box` sits on the outer element, which both forms share, so the ref is set either way.
    tabStopsIn(box.current!)[0]?.focus();
  };
  // Used to shorten paths for display. When the folder is unknown, or `pathBelow` yields nothing,
  // the path is shown in full.
  const folder = useChatStore((state) =>
    resolveSpaceWorkingDir(state.getSessionById(sessionId)?.workspace_id),
  );
  const composer = useComposerRoom(sessionId);
  // The same element serves the card's header and the folded bar. It is left out when the composer
  // offers no toggle.
  const composerButton = composer.toggle && (
    <IconButton
      size="small"
      label={
        composer.isShown
          ? t("approval.attentionDock.hideComposer", "隐藏输入框")
          : t("approval.attentionDock.showComposer", "显示输入框")
      }
      onClick={() => {
        composer.toggle?.();
        // `isShown` is the value from this render, so it still tells how things were before the
        // toggle. Hidden then means shown now, and only in that case does the composer take the
        // focus.
        if (!composer.isShown) chatActions().focusComposer(sessionId);
      }}
    >
      <MessageSquareText size={14} />
    </IconButton>
  );
  return (
    <div ref={box} className="flex min-h-0 flex-col">
      {isOpen ? (
        <ApprovalCard
          approval={approval}
          isSubmitting={isSubmitting}
          isElsewhere={isElsewhere}
          showPath={(path) => (folder && pathBelow(folder, path)) || path}
          onSubmit={(decisions) => void submitApprovalDecisionsForSession(sessionId, decisions)}
          {...(isLeftBehind && { onContinueHere: () => void continueHere(sessionId) })}
          onFold={toggle}
          headerActions={composerButton}
        />
      ) : (
        <div className="flex h-10 items-center gap-2 rounded-sheet border border-warning-mark/55 bg-raised bg-linear-[hsl(var(--warning-mark)/0.08)_0_0] pr-2 pl-3">
          <CirclePause size={16} aria-hidden className="shrink-0 fill-warning-mark text-raised" />
          <span className="min-w-0 flex-1 truncate font-semibold">
            {summarizeApprovalForDock(approval, t)}
          </span>
          {composerButton}
          <Button size="small" aria-expanded={false} onClick={toggle}>
            {t("approval.attentionDock.reviewAndDecide", "审阅并决定")}
            <ChevronUp size={12} aria-hidden className="text-faint" />
          </Button>
        </div>
      )}
    </div>
  );
}

function summarizeApprovalForDock(
  { actionRequests: [first, ...others] }: PendingApproval,
  t: ReturnType<typeof useTranslation<"chat">>["t"],
) {
  const name = getToolDisplayName(first?.tool_name ?? "");
  // A lone request gives just its name. With three requests `others` holds two, so the summary
  // names the first and counts 3.
  if (others.length === 0) return name;
  return t("approval.attentionDock.multipleSummary", "{{first}} 等 {{count}} 项操作", {
    first: name,
    count: others.length + 1,
  });
}

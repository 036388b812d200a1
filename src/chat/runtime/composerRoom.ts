import { useEffect } from "react";
import { create } from "zustand";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { holdsUpAgent } from "./answerApproval.ts";
import { isBlank, useComposerContent } from "./composerState.ts";
import { useBelongsElsewhere } from "./elsewhere.ts";
import { useSessionBusy } from "./runState.ts";
import { useChatStore } from "./useChatStore.ts";

/**
 * Whether the person wants to see the composer during one approval, or has begun to write there. The next one is
 * another matter.
 */
const useChoice = create<{ batchId: string; isShown: boolean }>()(() => ({ batchId: "", isShown: true }));

/**
 * Whether a composer shows. While the agent waits for leave nothing can be sent, and an empty one makes room for what
 * it asks. Whoever wants it sees it all the same, by `toggle`, which is there as long as there is a choice.
 */
export function useComposerRoom(sessionId: string): { isShown: boolean; toggle?: () => void } {
  const approval = useChatStore((state) => state.pendingApprovalBySessionId[sessionId]);
  const isBusy = useSessionBusy(sessionId);
  const isElsewhere = useBelongsElsewhere(sessionId);
  const hasDraft = useComposerContent(
    conversationScopeKey(sessionId),
    (content) => !isBlank(content) || content.replyTo !== undefined || content.returned.length > 0,
  );
  const choice = useChoice();
  const batchId = approval?.batchId;
  const canHide = batchId !== undefined && holdsUpAgent(approval, isBusy) && !isElsewhere;
  const hasChosen = choice.batchId === batchId;
  useEffect(() => {
    // it stays when the last letter is deleted again
    if (canHide && hasDraft && !hasChosen) useChoice.setState({ batchId, isShown: true });
  }, [canHide, hasDraft, hasChosen, batchId]);
  if (!canHide) return { isShown: true };
  const isShown = hasChosen ? choice.isShown : hasDraft;
  return { isShown, toggle: () => useChoice.setState({ batchId, isShown: !isShown }) };
}

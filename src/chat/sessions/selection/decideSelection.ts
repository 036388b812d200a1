export interface SelectionState {
  /** The session on screen, in whichever space. */
  currentSessionId: string | null;
  /** The session that was last on screen in this space. */
  rememberedSessionId: string | null;
  isDraft: boolean;
  /** Ids of the listed sessions; nothing while the list has never been loaded. */
  listedIds: readonly string[] | undefined;
  /** Whether somebody is on the way to a certain session of this space. */
  isEntering: boolean;
}

export type SessionSelectionDecision =
  | { type: "noop" }
  | { type: "draft" }
  | { type: "restore"; sessionId: string };

/** What a space shows when the workbench comes to it: the session of the last time, or a new task. */
export function decideSelection(state: SelectionState): SessionSelectionDecision {
  const { currentSessionId, rememberedSessionId, isDraft, listedIds, isEntering } = state;
  if (isEntering) return { type: "noop" };
  if (isDraft) return { type: currentSessionId ? "draft" : "noop" };
  if (rememberedSessionId) {
    if (rememberedSessionId === currentSessionId) return { type: "noop" };
    const isThere = !listedIds || listedIds.includes(rememberedSessionId);
    return isThere ? { type: "restore", sessionId: rememberedSessionId } : { type: "draft" };
  }
  const isListed = currentSessionId !== null && listedIds?.includes(currentSessionId) === true;
  return { type: isListed ? "noop" : "draft" };
}

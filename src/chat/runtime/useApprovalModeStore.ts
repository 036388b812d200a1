import { create } from "zustand";
import { persist } from "zustand/middleware";
import { type LoweredLimits, whatStands } from "#protocol/agent/loweredLimits.ts";
import { APPROVAL_MODES, type ApprovalMode } from "#protocol/agent/operations.ts";
import { notifyApprovalModeChanged } from "#src/bridge/agentEngine.ts";
import { isRecord } from "#src/bridge/values.ts";
import { type ById, without } from "#src/services/byId.ts";
import { PERSIST_KEYS, shareBetweenWindows, withPersistSafety } from "#src/services/persist.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { askElsewhere, worksElsewhere } from "./elsewhere.ts";
import { useChatStore } from "./useChatStore.ts";

/** What the person has chosen in a conversation, and how often its workspace had been bound by then. */
interface Choice {
  mode: ApprovalMode;
  lowered: LoweredLimits;
}

/** How much agents may do without asking, as the person has chosen. The limits around it: approvalLimits.ts. */
interface ApprovalModeState {
  /** Where nobody has chosen, agents always ask. */
  bySessionId: ById<Choice>;
  /** The mode of the new task that is being written in this window; each begins one of its own. */
  newTask: ApprovalMode;
  /** The mode of the task after that. Never full access, which is for one conversation alone. */
  nextTask: Exclude<ApprovalMode, "full_access">;
}

export const useApprovalModeStore = create<ApprovalModeState>()(
  persist(
    (): ApprovalModeState => ({ bySessionId: {}, newTask: "always_ask", nextTask: "always_ask" }),
    withPersistSafety<ApprovalModeState, Omit<ApprovalModeState, "newTask">>({
      name: PERSIST_KEYS.approvalModes,
      version: 1,
      partialize: ({ bySessionId, nextTask }) => ({ bySessionId, nextTask }),
      merge(kept, { newTask }) {
        const { bySessionId = {}, nextTask } = (kept ?? {}) as Partial<ApprovalModeState>;
        return {
          bySessionId: Object.fromEntries(
            Object.entries(bySessionId).flatMap(([id, kept]) => {
              // earlier versions kept the mode alone
              const { mode, lowered = {} } = isRecord(kept) ? (kept as unknown as Choice) : { mode: kept };
              return isMode(mode) ? [[id, { mode, lowered }]] : [];
            }),
          ),
          newTask,
          nextTask: nextTask === "auto" ? "auto" : "always_ask",
        };
      },
    }),
  ),
);

const beginNext = () => useApprovalModeStore.setState(({ nextTask }) => ({ newTask: nextTask }));
beginNext();

registerStoreReset("approval-modes", useApprovalModeStore);

// else a window that still knows the old mode would set free again what another one has bound
shareBetweenWindows(useApprovalModeStore);

/** Whether a text names a mode; needed while the store above comes back from storage. */
function isMode(mode: unknown): mode is ApprovalMode {
  return APPROVAL_MODES.includes(mode as ApprovalMode);
}

/** The one of two modes that asks more. */
export const stricter = (one: ApprovalMode, other: ApprovalMode): ApprovalMode =>
  APPROVAL_MODES.indexOf(one) < APPROVAL_MODES.indexOf(other) ? one : other;

/** The mode that stands of the chosen one: a limit that was lowered since has lowered it for good. */
export function chosenMode(
  { bySessionId, newTask }: ApprovalModeState,
  sessionId: string | null,
): ApprovalMode {
  if (!sessionId) return newTask;
  const choice = bySessionId[sessionId];
  return choice ? whatStands(choice.mode, choice.lowered, loweredAround(sessionId, choice)) : "always_ask";
}

/** A window that begins doesn't know its workspaces yet: the host does. */
function loweredAround(sessionId: string, known?: Choice): LoweredLimits {
  const session = useChatStore.getState().getSessionById(sessionId);
  const workspaceId = session?.workspace_id ?? session?.space_id;
  return (
    useSpaceStore.getState().spaces.find(({ id }) => id === workspaceId)?.approval_lowered ??
    known?.lowered ??
    {}
  );
}

/**
 * False when the host did not take it: then the mode before still holds, here and there. Fails with a sentence where an
 * agent still works on the device that its workspace has left, and that one allows less or can't be reached.
 */
export async function setConversationApprovalMode(sessionId: string, mode: ApprovalMode): Promise<boolean> {
  if (worksElsewhere(sessionId)) await askElsewhere(sessionId, "choose_approval", { approvalMode: mode });
  const { success, applied } = await notifyApprovalModeChanged({ sessionId, approvalMode: mode });
  if (!success || !applied) return false;
  keepMode(sessionId, mode);
  return true;
}

export function chooseNewTaskMode(newTask: ApprovalMode): void {
  useApprovalModeStore.setState({ newTask, ...(newTask !== "full_access" && { nextTask: newTask }) });
}

/**
 * A new conversation goes on as its task began, and so does the next task; after full access, as before it was chosen.
 */
export function handApprovalModeOver(sessionId: string, limit: ApprovalMode): void {
  keepMode(sessionId, stricter(useApprovalModeStore.getState().newTask, limit));
  beginNext();
}

/** A fork goes on as freely as its conversation; full access is for that one alone. */
export function copyApprovalMode(fromSessionId: string, toSessionId: string): void {
  if (chosenMode(useApprovalModeStore.getState(), fromSessionId) === "auto") keepMode(toSessionId, "auto");
}

/**
 * Takes over the mode that the host remembers, where nobody has chosen here, as for an automation, and where it allows
 * less. Else an old choice would come back as a new one.
 */
export function takeHostMode(sessionId: string, mode: ApprovalMode): void {
  const state = useApprovalModeStore.getState();
  const isFreer = stricter(mode, chosenMode(state, sessionId)) !== mode;
  if (!(state.bySessionId[sessionId] && isFreer)) keepMode(sessionId, mode);
}

/** Keeps a mode as the host has taken it, or has set it by itself. */
export function keepMode(sessionId: string, mode: ApprovalMode): void {
  useApprovalModeStore.setState(({ bySessionId }) => ({
    bySessionId:
      mode === "always_ask"
        ? without(bySessionId, sessionId)
        : {
            ...bySessionId,
            [sessionId]: { mode, lowered: loweredAround(sessionId, bySessionId[sessionId]) },
          },
  }));
}

import { useMemo } from "react";
import { useChatStore } from "./useChatStore.ts";

type Questions = Pick<
  ReturnType<typeof useChatStore.getState>,
  "pendingApprovalBySessionId" | "pendingAskUserBySessionId"
>;

/** The conversations whose agent can't go on without the person. */
export const waitingSessions = (): string[] => waitingIn(useChatStore.getState());

export function useWaitingSessions(): string[] {
  const approvals = useChatStore(({ pendingApprovalBySessionId }) => pendingApprovalBySessionId);
  const questions = useChatStore(({ pendingAskUserBySessionId }) => pendingAskUserBySessionId);
  return useMemo(
    () => waitingIn({ pendingApprovalBySessionId: approvals, pendingAskUserBySessionId: questions }),
    [approvals, questions],
  );
}

const waitingIn = ({ pendingApprovalBySessionId, pendingAskUserBySessionId }: Questions): string[] => [
  ...new Set([...Object.keys(pendingApprovalBySessionId), ...Object.keys(pendingAskUserBySessionId)]),
];

import type { ById } from "#src/services/byId.ts";
import type { PendingApproval, PendingAskUser } from "../types.ts";
import type { SliceAccess } from "./slice.ts";

/** What waits for the person: one approval and one question a session at most. */
interface QuestionMaps {
  pendingApprovalBySessionId: ById<PendingApproval>;
  /** Sessions whose answer to the agent is on its way. */
  approvalSubmittingBySessionId: ById<boolean>;
  pendingAskUserBySessionId: ById<PendingAskUser>;
  askUserSubmittingBySessionId: ById<boolean>;
}

export interface QuestionsSlice extends QuestionMaps {
  /** Changes all four maps in one step, so that a question and its "sending" never disagree. */
  changeQuestions(change: Partial<QuestionMaps> | ((maps: QuestionMaps) => Partial<QuestionMaps>)): void;
}

export function questionsSlice({ set }: SliceAccess): QuestionsSlice {
  return {
    pendingApprovalBySessionId: {},
    approvalSubmittingBySessionId: {},
    pendingAskUserBySessionId: {},
    askUserSubmittingBySessionId: {},
    changeQuestions: (change) => set(change),
  };
}

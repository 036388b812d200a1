import { useSharedSessionAccessStore } from "#src/chat/runtime/sharedSessionAccess.ts";
import type { PendingAskUser } from "#src/chat/runtime/types.ts";
import { useSessionShareStore } from "#src/chat/runtime/useSessionShareStore.ts";
import { ChoicePanel } from "./choicePanel.tsx";
import { RequestApprovalPanel } from "./requestApprovalPanel.tsx";
import { AskFormPanel } from "./askFormPanel.tsx";
import { ModeSwitchProposalCard } from "./modeSwitchProposalCard.tsx";
import { AskUserReadonlyPanel } from "./askUserReadonlyPanel.tsx";

/** What the agent asks. Whoever writes a message instead passes over it. */
export default function PendingAskUserPanel({ question }: { question: PendingAskUser }) {
  const mayAnswer = useMayAnswerShared(question.sessionId);
  if (!mayAnswer) return <AskUserReadonlyPanel />;
  if (question.kind === "choice") return <ChoicePanel question={question} />;
  if (question.kind === "form") return <AskFormPanel question={question} />;
  if (question.kind === "mode_switch") return <ModeSwitchProposalCard question={question} />;
  return <RequestApprovalPanel question={question} />;
}

/** Whether this person may answer in a colleague's task: whoever may speak to the agent can. */
function useMayAnswerShared(sessionId: string): boolean {
  const access = useSharedSessionAccessStore((state) => state.bySessionId[sessionId]);
  const share = useSessionShareStore((state) => state.sessionShares[access?.shareId ?? ""]);
  return access?.role !== "grantee" || share?.detail?.can_chat === true;
}

/*
 * Picks the panel for an agent's question by its kind, after settling whether this person may
 * answer at all.
 */
import { useSharedSessionAccessStore } from "#src/chat/runtime/sharedSessionAccess.ts";
import type { PendingAskUser } from "#src/chat/runtime/types.ts";
import { useSessionShareStore } from "#src/chat/runtime/useSessionShareStore.ts";
import { ChoicePanel } from "./choicePanel.tsx";
import { ConfirmationPanel } from "./confirmationPanel.tsx";
import { FormPanel } from "./formPanel.tsx";
import { ModeSwitchProposalCard } from "./modeSwitchProposalCard.tsx";
import { SomebodyElseDecides } from "./somebodyElse.tsx";

/** What the agent asks. Whoever writes a message instead passes over it. */
export default function AgentQuestion({ question }: { question: PendingAskUser }) {
  const mayAnswer = useMayAnswerShared(question.sessionId);
  if (!mayAnswer) return <SomebodyElseDecides />;
  if (question.kind === "choice") return <ChoicePanel question={question} />;
  if (question.kind === "form") return <FormPanel question={question} />;
  if (question.kind === "mode_switch") return <ModeSwitchProposalCard question={question} />;
  // Takes every kind without a branch above, so a new kind shows up as a confirmation until it
  // gets its own.
  return <ConfirmationPanel question={question} />;
}

/** In a colleague's task, whoever may speak to the agent. */
function useMayAnswerShared(sessionId: string): boolean {
  // A session without an entry here counts as answerable, since only the role "grantee" is held
  // back. A grantee needs can_chat to be exactly true, so the answer is no while the share or its
  // detail isn't in the store, and it turns by itself once they arrive.
  const access = useSharedSessionAccessStore((state) => state.bySessionId[sessionId]);
  const share = useSessionShareStore((state) => state.sessionShares[access?.shareId ?? ""]);
  return access?.role !== "grantee" || share?.detail?.can_chat === true;
}

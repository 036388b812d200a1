import type { PendingAskUser } from "#src/chat/runtime/types.ts";
import { ChoicePanel } from "./choicePanel.tsx";
import { ConfirmationPanel } from "./confirmationPanel.tsx";
import { FormPanel } from "./formPanel.tsx";
import { ModeProposalPanel } from "./modeProposalPanel.tsx";
import { SomebodyElseDecides } from "./somebodyElse.tsx";

/** What the agent asks. Whoever writes a message instead passes over it. */
export default function AgentQuestion({ question }: { question: PendingAskUser }) {
  if (question.canResolve === false || question.sharedSessionGrantee)
    return <SomebodyElseDecides execution={question.teamSpaceExecution} />;
  if (question.kind === "choice") return <ChoicePanel question={question} />;
  if (question.kind === "form") return <FormPanel question={question} />;
  if (question.kind === "mode_switch") return <ModeProposalPanel question={question} />;
  return <ConfirmationPanel question={question} />;
}

import type { OtherBlock } from "#protocol/agent/messages.ts";
import type { PlanProposal, PlanRef } from "#protocol/agent/plans.ts";
import { isRecord } from "#src/bridge/values.ts";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import i18n from "#src/services/i18n.ts";

/**
 * Has an agent carry out its plan, by a message of the person that brings all of it along: the conversation may have been
 * condensed. The agent may work from then on. False when the message could not be sent, which the person was told.
 */
export async function executeApprovedPlan(plan: PlanProposal, sessionId: string): Promise<boolean> {
  const result = await chatActions().sendMessage(sessionId, {
    message: requestFor(plan),
    contextBlocks: [planBlock(plan)],
    agentMode: "agent",
  });
  return result.accepted;
}

function requestFor({ plan_ref: { kind }, plan_name }: PlanProposal): string {
  const name = plan_name && i18n.t("plan:execution.name", "「{{name}}」", { name: plan_name });
  if (kind === "file")
    return i18n.t(
      "plan:execution.file",
      "请按已批准的 Plan{{name}}开始执行。plan 已作为上下文附在本条消息；执行前先读一遍plan 文件确认最新内容再动手。",
      { name },
    );
  if (kind === "document")
    return i18n.t(
      "plan:execution.document",
      "请按已批准的 Plan{{name}}开始执行。plan 已作为上下文附在本条消息；执行前先读一遍plan 文档确认最新内容再动手。",
      { name },
    );
  return i18n.t("plan:execution.call", "请按已批准的 Plan{{name}}开始执行。plan 已作为上下文附在本条消息。", {
    name,
  });
}

const planBlock = (plan: PlanProposal): OtherBlock => ({
  type: "plan",
  plan_ref: plan.plan_ref,
  plan_name: plan.plan_name,
  preview: plan.plan_name,
  ...(plan.plan_ref.kind === "file" && { file_path: plan.plan_ref.path }),
  ...(plan.plan_ref.kind === "document" && { doc_id: plan.plan_ref.document_id }),
  plan_text: planText(plan),
});

/** A plan's text as a file has it, and as the agent reads it. */
export const planText = ({ plan_name, overview, todos, body }: PlanProposal): string =>
  [plan_name && `# ${plan_name}`, overview, todos.map(({ content }) => `- [ ] ${content}`).join("\n"), body]
    .filter(Boolean)
    .join("\n\n");

/** The person's message has a plan carried out: this one, where one is named. */
export const bringsPlan = ({ role, content_blocks_json: blocks = [] }: ChatMessage, ref?: PlanRef): boolean =>
  role === "user" &&
  blocks.some((block) => block.type === "plan" && (!ref || isSame((block as OtherBlock).plan_ref, ref)));

const isSame = (other: unknown, ref: PlanRef): boolean =>
  isRecord(other) && Object.entries(ref).every(([name, value]) => other[name] === value);

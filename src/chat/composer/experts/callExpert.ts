import { changeComposer, composerContent } from "#src/chat/runtime/composerState.ts";
import { type Expert, expertIn, listExperts, prepareExpert } from "#src/chat/runtime/experts.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import { focusComposer } from "../focusComposer.ts";
import { removeExpertForm } from "../presets/removeForm.ts";

export interface ExpertPlace {
  scopeKey: string;
  sessionId: string | null;
  spaceId: string;
}

/**
 * Who answers from the next message on: an expert, once the agent has the skill for it, or the agent as itself. What goes
 * wrong is told; then it answers false, and all stays as it was.
 */
export async function callExpert(
  expert: Expert | undefined,
  { scopeKey, sessionId, spaceId, agentId }: ExpertPlace & { agentId: string | null },
): Promise<boolean> {
  const { t } = i18n;
  if (expert && !agentId) {
    toast.error(t("context:experts.noAgent", "没有可用的 Agent 来担任该专家"));
    return false;
  }
  try {
    if (expert) await prepareExpert(expert, { agentId: agentId!, spaceId, scopeKey });
  } catch (error) {
    toast.error(failureText(error, t("context:experts.switchFailed", "专家切换失败")));
    return false;
  }
  removeExpertForm(scopeKey);
  const inConversation = expertIn(useChatStore.getState().messagesBySessionId[sessionId ?? ""])?.id ?? null;
  const current = composerContent(scopeKey).expert?.id ?? inConversation;
  const leaving = listExperts().find(({ id }) => id === current);
  const { id, name, skillKey } = expert ?? { id: null, name: leaving?.name ?? "", skillKey: "" };
  // who works already needs no introduction
  changeComposer(scopeKey, { expert: id === inConversation ? undefined : { id, name, skillKey } });
  focusComposer(sessionId);
  return true;
}

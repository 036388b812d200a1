import type { CreateAgentRequest } from "#protocol/api/agent.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { type Agent, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { toast } from "#src/ui/toast.tsx";

const log = createLogger("AgentCreate");

/** Says how it went; null when there is no new agent. */
export async function createAgentWithFeedback(request: CreateAgentRequest): Promise<Agent | null> {
  try {
    const agent = await useAgentStore.getState().createAgent(request);
    toast.success(i18n.t("space:agentCreate.success", "Agent 已就位"));
    return agent;
  } catch (error) {
    log.error("no agent was created:", error);
    toast.error(failureText(error, i18n.t("space:agentCreate.failed", "创建失败，请重试")));
    return null;
  }
}

import { useEffect, useState } from "react";
import { ROLE_LEVELS, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { type Agent, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { toast } from "#src/ui/toast.tsx";
import { patchSessionAgent } from "../sessionActions.ts";
import { useDraftMessageStore } from "../useDraftMessageStore.ts";

export interface AgentPlace {
  spaceId: string;
  /** The scope of the conversation, or of the new task's draft. */
  scopeKey: string;
  /** The conversation in which the agent answers; null for a new task. */
  sessionId: string | null;
}

const log = createLogger("AgentChoice");

/** Who works here, and who else could. */
export function useAgentIdentity({ spaceId, scopeKey, sessionId }: AgentPlace) {
  const session = useChatStore((state) => (sessionId ? state.getSessionById(sessionId) : undefined));
  const spaceOrganizationId = useSpaceStore(
    (state) => state.spaces.find(({ id }) => id === spaceId)?.organization_id,
  );
  const organizationId = session?.organization_id ?? spaceOrganizationId;
  const canCreate = useOrganizationStore(
    ({ selectedOrganization, currentUserRole }) =>
      selectedOrganization?.id === organizationId &&
      currentUserRole !== null &&
      ROLE_LEVELS[currentUserRole] >= ROLE_LEVELS.editor,
  );

  const known = useAgentStore((state) => state.agents);
  const selectedId = useAgentStore((state) => state.selectedAgent?.id);
  const draftAgentId = useDraftMessageStore((state) => state.draftMessages[scopeKey]?.agentId);
  const currentId = sessionId ? session?.agent_id : (draftAgentId ?? selectedId);
  const currentAgent = currentId ? known[currentId] : undefined;
  const isUnknown = Boolean(currentId) && !currentAgent;
  useEffect(() => {
    // one that is out of service is in no list
    if (isUnknown && currentId) void useAgentStore.getState().loadAgent(currentId);
  }, [isUnknown, currentId]);

  const [isUpdating, setIsUpdating] = useState(false);
  const selectIdentity = async (agent: Agent) => {
    if (agent.id === currentId || isUpdating) return;
    if (!sessionId) {
      useDraftMessageStore.getState().changeDraftMessage(scopeKey, { agentId: agent.id });
      useAgentStore.getState().selectAgent(agent);
      return;
    }
    setIsUpdating(true);
    try {
      await patchSessionAgent(sessionId, agent.id);
    } catch (error) {
      log.error("a conversation keeps its agent:", error);
      toast.error(failureText(error, i18n.t("chat:panel.agentSwitchFailed", "切换 Agent 失败，请重试")));
    } finally {
      setIsUpdating(false);
    }
  };

  const reloadAgents = () => {
    if (!organizationId) return;
    // those that the window knows can still be chosen
    const onError = (error: unknown) => log.warn("the agents could not be read again:", error);
    useAgentStore.getState().loadAgents(organizationId).catch(onError);
  };

  const agents = Object.values(known).filter(
    (agent) => agent.organization_id === organizationId && agent.is_active,
  );
  return { organizationId, agents, currentAgent, canCreate, isUpdating, selectIdentity, reloadAgents };
}

import { Bot, Plus } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import { Choice } from "./choices/choice.tsx";
import { CreateAgentDialog } from "./choices/createAgentDialog.tsx";
import { type AgentPlace, useAgentIdentity } from "./choices/useAgentIdentity.ts";

/** Who works on a conversation or a new task. Where there is nobody else and none can be made, it isn't there. */
export function AgentChoice(place: AgentPlace) {
  const { t } = useTranslation(["chat", "space"]);
  const isBusy = useSessionBusy(place.sessionId);
  const { organizationId, agents, currentAgent, canCreate, isUpdating, selectIdentity, reloadAgents } =
    useAgentIdentity(place);
  const [isCreating, setIsCreating] = useState(false);
  const hasChoice = canCreate || agents.some((agent) => agent !== currentAgent);
  if (!organizationId || agents.length === 0 || !hasChoice) return null;
  return (
    <>
      <Choice
        label={t("newTask.agent", "由谁来做")}
        icon={<Bot size={14} />}
        current={currentAgent?.name}
        onOpen={reloadAgents}
        disabled={isBusy || isUpdating}
        entries={[
          ...agents.map((agent) => ({
            label: agent.name,
            checked: agent === currentAgent,
            exclusive: true,
            onSelect: () => void selectIdentity(agent),
          })),
          "separator",
          canCreate && {
            label: t("space:agentCreate.title", "创建 Agent"),
            icon: <Plus />,
            onSelect: () => setIsCreating(true),
          },
        ]}
      />
      <CreateAgentDialog
        organizationId={organizationId}
        open={isCreating}
        onOpenChange={setIsCreating}
        onCreated={(agent) => void selectIdentity(agent)}
      />
    </>
  );
}

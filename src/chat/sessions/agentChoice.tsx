/*
 * Renders the control that shows which agent works on a conversation or a new task. One hook
 * supplies the agents, the current one and the action that switches, while the busy state and the
 * model names are read separately. The result is nothing, a plain name or a menu. Picking an entry
 * and finishing the creation dialog both end in selectIdentity, so a newly made agent is selected
 * at once.
 */
import { Bot, Plus } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import { useModelStore } from "#src/chat/runtime/useModelStore.ts";
import { AgentAvatar } from "#src/spaces/agentAvatar.tsx";
import { Choice } from "./choices/choice.tsx";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { type AgentPlace, useAgentIdentity } from "./choices/useAgentIdentity.ts";

const CreateAgentDialog = late(async () => ({
  default: (await import("#src/spaces/createAgentDialog.tsx")).CreateAgentDialog,
}));

/** Who works on a conversation or a new task: a name alone where there is nobody else and none can be made. */
export function AgentChoice(place: AgentPlace) {
  const { t } = useTranslation(["chat", "space"]);
  const isBusy = useSessionBusy(place.sessionId);
  const { organizationId, agents, currentAgent, canCreate, isUpdating, selectIdentity, reloadAgents } =
    useAgentIdentity(place);
  const models = useModelStore((state) => state.availableModels);
  const [isCreating, setIsCreating] = useState(false);
  // Agents are compared by object identity, so currentAgent has to be the very object from the
  // list. With one agent that is the current one and no right to create, this is false and the
  // bare name is shown.
  const hasChoice = canCreate || agents.some((agent) => agent !== currentAgent);
  // This return stands below the hooks because React needs them in the same order on each render.
  if (!organizationId || agents.length === 0) return null;
  if (!hasChoice)
    return (
      <span className="flex h-6 min-w-0 items-center gap-1 px-2 text-sm text-muted">
        <Bot size={14} aria-hidden className="shrink-0" />
        <span className="max-w-50 truncate">{currentAgent?.name}</span>
      </span>
    );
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
            icon: <AgentAvatar avatar={agent.avatar} size={16} />,
            suffix: models.find(({ id }) => id === agent.preferred_model_id)?.display_name,
            checked: agent === currentAgent,
            exclusive: true,
            onSelect: () => void selectIdentity(agent),
          })),
          "separator",
          canCreate && {
            label: t("space:agentCreate.title", "开新分身"),
            icon: <Plus />,
            // This only sets the flag: the dialog is mounted while it is true, so its module isn't
            // needed before.
            onSelect: () => setIsCreating(true),
          },
        ]}
      />
      <LateParts>
        {isCreating && (
          <CreateAgentDialog
            organizationId={organizationId}
            open
            onOpenChange={setIsCreating}
            onCreated={(agent) => void selectIdentity(agent)}
          />
        )}
      </LateParts>
    </>
  );
}

/*
 * Fills the detail side of the agents view from the workbench store. The first case that fits
 * wins: the deactivated agents, the selected agent's profile, a loading text, and last an empty
 * state that explains why there is nothing to show.
 */
import { Bot } from "lucide-react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { AgentProfile } from "./profile/agentProfile.tsx";
import { DeactivatedAgentsList } from "./profile/deactivatedAgentsList.tsx";
import { useAgentList, useAgentsWorkbenchStore, useSelectedAgent } from "./useAgentsWorkbenchStore.ts";

/** The agent that is chosen in the list, or those that rest. */
export function AgentsDetailCanvas() {
  const { t } = useTranslation("settings");
  const { organizationId, showDeactivated, loading, loadError, loadAgents } = useAgentsWorkbenchStore();
  const agents = useAgentList();
  const agent = useSelectedAgent();
  if (organizationId && showDeactivated) return <DeactivatedAgentsList organizationId={organizationId} />;
  // Stands before the loading check, so a reload doesn't take an open profile away. The key mounts
  // a new profile for another agent, so no local state passes from one to the next.
  if (agent) return <AgentProfile key={agent.id} agent={agent} />;
  if (loading)
    return (
      <p className="p-8 text-muted" data-testid="agents-detail-loading">
        {t("myAgents.loading", "正在加载 AI 分身…")}
      </p>
    );
  // A load error goes before the count, as a failed load may also leave the list empty; only then
  // is a retry offered. Otherwise the text depends on whether there are agents to choose from.
  return (
    <div className="flex flex-1 items-center justify-center">
      <EmptyState
        icon={<Bot size={28} strokeWidth={1.5} aria-hidden />}
        title={
          loadError
            ? t("myAgents.loadFailed", "AI 分身列表加载失败")
            : agents.length === 0
              ? t("myAgents.emptyDetail", "开一个新分身后，在这里配置它。")
              : t("myAgents.detailEmpty", "选择左侧的 AI 分身查看档案")
        }
        action={loadError && <Button onClick={() => void loadAgents()}>{t("myAgents.retry", "重试")}</Button>}
      />
    </div>
  );
}

/*
 * Puts together the members tab: the project's people, the person's own execution position and the
 * agents they can choose from. The agents live in the agent store, while a query does the loading
 * and keeps track of failure and retry. The list is therefore drawn from the store, and the
 * query's data goes unused.
 */
import { useQuery } from "@tanstack/react-query";
import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import type { ProjectRecord } from "#protocol/api/project.ts";
import { AgentAvatar } from "#src/spaces/agentAvatar.tsx";
import { agentsOf, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { LoadFailure } from "#src/ui/notices.tsx";
import { ListCard } from "#src/ui/page.tsx";
import { DefaultExecutionPosition } from "./executionPosition.tsx";
import { TeamSpaceMembersSection } from "./membersSection.tsx";

/** The project's people, and where and with whom the person's own work for it is done. */
export function ProjectMembersTab({ project }: { project: ProjectRecord }) {
  const { t } = useTranslation("project");
  // Selects the store's own value and leaves the filtering to the memo below, so that the selector
  // doesn't build a new list on each call.
  const known = useAgentStore((state) => state.agents);
  const agents = useMemo(() => agentsOf(project.organization_id, known), [project.organization_id, known]);
  // The key holds the organisation alone, so going from one of its projects to another uses the
  // same cache entry. A failure shows up just when no agents are known; with some in the store,
  // those stay listed.
  const { isError, isFetching, refetch } = useQuery({
    queryKey: ["project-own-agents", project.organization_id],
    queryFn: async () => {
      await useAgentStore.getState().loadAgents(project.organization_id);
      // A query function has to return something other than undefined, and the agents themselves
      // are already in the store.
      return null;
    },
  });
  return (
    <div className="min-h-0 flex-1 overflow-y-auto">
      <div className="flex max-w-[800px] flex-col gap-5 px-10 py-6">
        <TeamSpaceMembersSection project={project} />
        <DefaultExecutionPosition project={project} />
        <ListCard title={t("members.agents", "我的 Agent（任务中选用）")}>
          {agents.map((agent) => (
            <li key={agent.id} className="flex min-h-11 items-center gap-3 px-4">
              <AgentAvatar avatar={agent.avatar} size={24} />
              <span className="min-w-0 flex-1 truncate">{agent.name}</span>
            </li>
          ))}
          {agents.length === 0 && isError && (
            <li className="px-4 py-3">
              <LoadFailure
                title={t("members.agentsFailed", "你的 Agent 没有加载出来")}
                onRetry={refetch}
                isRetrying={isFetching}
              />
            </li>
          )}
          {agents.length === 0 && !isError && (
            <li className="px-4 py-3 text-muted">{t("members.noAgents", "你还没有可用的活跃 Agent。")}</li>
          )}
        </ListCard>
        <p className="-mt-3 text-sm text-muted">
          {t(
            "members.agentsHint",
            "Agent 不作为 Project 成员入席。你接住任务后，在任务详情里选择工作空间与 Agent 并确认。",
          )}
        </p>
      </div>
    </div>
  );
}

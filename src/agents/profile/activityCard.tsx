/*
 * Shows one agent's recent chat sessions as a card of buttons. ActivityCard asks AgentApiService
 * through React Query and turns the answer into rows, an empty text, a retry link or a spinner.
 * AgentActivityRow draws one session, and a click enters that chat in the session's own space and
 * organisation. The card keeps no state of its own: the list lives in the query cache.
 */
import { useQuery } from "@tanstack/react-query";
import { MessageSquare } from "lucide-react";
import { useTranslation } from "react-i18next";
import { type AgentActivitySession } from "#protocol/api/agent.ts";
import { isActiveRun } from "#protocol/api/chat.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { sessionAge } from "#src/chat/sessions/sessionAge.ts";
import { AgentApiService } from "#src/spaces/agentApi.ts";
import type { AgentCardProps } from "#src/spaces/agentCards.ts";
import { Button } from "#src/ui/button.tsx";
import { TitledCard } from "#src/ui/page.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { ACTIVITIES } from "../useAgentsWorkbenchStore.ts";

/**
 * The limit isn't part of the query key, so lists that use the same key with different limits
 * would share one cached answer.
 */
const MOST_SHOWN = 20;

/** What the person has done with this agent lately; each of it opens where it lives. */
export function ActivityCard({ agent }: AgentCardProps) {
  const { t } = useTranslation("settings");
  // With a staleTime of 0 a cached list shows at once on mounting and is fetched again behind it.
  const { data, isError, refetch } = useQuery({
    queryKey: [ACTIVITIES, agent.id],
    queryFn: () => AgentApiService.listActivities(agent.id, MOST_SHOWN),
    staleTime: 0,
  });
  // The order of the checks matters. An empty array fails the length test but is still truthy, so
  // it gives the empty text. Since data is tested before isError, a failed refetch leaves the rows
  // already loaded in place.
  return (
    <TitledCard title={t("myAgents.workbench.recentTasksTitle", "最近任务")}>
      {data?.length ? (
        <ul className="max-h-96 overflow-y-auto py-1">
          {data.map(({ session }) => (
            <AgentActivityRow key={session.id} session={session} />
          ))}
        </ul>
      ) : (
        <div className="flex items-center gap-2 px-4 py-3 text-muted">
          {data ? (
            t("myAgents.workbench.tasksEmpty", "这个 AI 分身还没有任务记录")
          ) : isError ? (
            <>
              {t("myAgents.workbench.tasksLoadFailed", "任务列表加载失败")}
              <Button variant="link" size="small" onClick={() => void refetch()}>
                {t("myAgents.retry", "重试")}
              </Button>
            </>
          ) : (
            <>
              <Spinner size={14} /> {t("myAgents.workbench.tasksLoading", "正在加载任务…")}
            </>
          )}
        </div>
      )}
    </TitledCard>
  );
}

function AgentActivityRow({ session }: { session: AgentActivitySession }) {
  const { t } = useTranslation("settings");
  const { id, title, space_id, space_name, organization_id } = session;
  return (
    <li>
      <button
        type="button"
        onClick={() => void enterChatSession(space_id, id, { organizationId: organization_id })}
        className="flex w-full items-start gap-2 px-4 py-1.5 text-left outline-none hover:bg-hover focus-visible:bg-hover"
      >
        <MessageSquare size={16} aria-hidden className="mt-0.5 shrink-0 text-muted" />
        <span className="min-w-0 flex-1">
          <span className="block truncate">{title || t("myAgents.workbench.untitledTask", "新对话")}</span>
          <span className="block truncate text-sm text-muted">
            {[statusOf(session), space_name].filter(Boolean).join(" · ")}
          </span>
        </span>
        <span className="mt-0.5 shrink-0 text-xs text-faint tabular-nums">{sessionAge(session)}</span>
      </button>
    </li>
  );

  // The first match wins: a running session with an unread reply reads "执行中", and an archived one
  // with an unread reply reads "有新回复". With undefined the row shows the space name alone, without
  // a separator.
  function statusOf({ run_state, has_unread_reply, status }: AgentActivitySession): string | undefined {
    if (run_state && isActiveRun(run_state)) return t("myAgents.workbench.taskRunning", "执行中");
    if (has_unread_reply) return t("myAgents.workbench.taskUnread", "有新回复");
    return status === "archived" ? t("myAgents.workbench.taskArchived", "已归档") : undefined;
  }
}

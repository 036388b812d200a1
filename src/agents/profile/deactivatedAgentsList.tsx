/*
 * Lists an organisation's deactivated agents and lets those with the right restore or delete them.
 * The query supplies the rows, and each Row reports clicks back to the list. Restoring runs at
 * once, then refreshes the agent store and selects the agent in the workbench. Deleting first
 * parks the agent in the deleted state, which opens the confirmation, and calls the service after
 * a yes.
 */
import { useQuery } from "@tanstack/react-query";
import { Moon, Trash2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { AgentAvatar } from "#src/spaces/agentAvatar.tsx";
import { AgentApiService } from "#src/spaces/agentApi.ts";
import { type Agent, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { toastFailure } from "#src/ui/failureToast.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Card, Page } from "#src/ui/page.tsx";
import { formatDay } from "#src/ui/times.ts";
import { toast } from "#src/ui/toast.tsx";
import { useMayChangeAgent } from "../rights.ts";
import { useAgentsWorkbenchStore } from "../useAgentsWorkbenchStore.ts";

/** The agents that rest: they come back as they were, or go for good. */
export function DeactivatedAgentsList({ organizationId }: { organizationId: string }) {
  const { t } = useTranslation("settings");
  // The agent waiting for confirmation, and the dialog's open state at once: undefined means
  // closed. The whole agent is kept because the dialog names it.
  const [deleted, setDeleted] = useState<Agent>();
  // colleagues put agents to rest, too
  const known = useAgentStore((state) => state.agents);
  // The store's agents are part of the key so that a change among them asks the service for the
  // list again.
  const { data, isError, refetch } = useQuery({
    queryKey: ["deactivated-agents", organizationId, known],
    queryFn: () => AgentApiService.listDeactivated(organizationId),
    // Keeps the rows of the previous key on screen while a new key loads; otherwise each change of
    // key would bring back the loading text.
    placeholderData: (before) => before,
    staleTime: 0,
  });

  // Started from a button with void, without a dialog to inform, so the error ends here in a
  // toast. Thrown on, it would become an unhandled rejection.
  const restore = async ({ id, name }: Agent) => {
    try {
      await AgentApiService.reactivate(id);
      toast.success(t("myAgents.deactivated.restoreSuccess", { name }));
      // Awaited before the selection below, so that the workbench is pointed at the agent once the
      // store has finished refreshing it. No refetch is called here: the list relies on the
      // store's agents in its query key.
      await useAgentStore.getState().refreshAgent(id, organizationId);
      useAgentsWorkbenchStore.getState().setSelectedAgentId(id);
    } catch (error) {
      toastFailure(error, t("myAgents.deactivated.restoreFailed", "恢复失败，请重试"));
    }
  };
  // Called from the confirmation dialog, and unlike restore it passes its failure on.
  const remove = async ({ id, name }: Agent) => {
    try {
      await AgentApiService.deletePermanently(id);
      toast.success(t("myAgents.deactivated.deleteSuccess", { name }));
    } catch (error) {
      toastFailure(error, t("myAgents.deactivated.deleteFailed", "删除失败，请重试"));
      // Lets the dialog's onConfirm reject. The finally block still runs first, so the dialog
      // hears of the failure after the list has been fetched again.
      throw error;
    } finally {
      // Deleting doesn't touch the agent store, so the query key stays the same and the list must
      // be fetched by hand. It also runs after a failure, when the list on screen may be out of
      // date. By default refetch doesn't reject, so it can't replace the error thrown above.
      await refetch();
    }
  };

  // The failure state needs both an error and no data, so a failed refetch leaves the loaded rows
  // standing. An empty array has its own text, and undefined data without an error means loading.
  return (
    <div className="min-h-0 flex-1 overflow-y-auto">
      <div className="mx-auto max-w-[760px] px-6 py-8">
        <Page title={t("myAgents.deactivated.entry", "已停用")} subtitle={t("myAgents.deactivateHint")}>
          <Card>
            {isError && !data ? (
              <EmptyState
                className="py-8"
                title={t("myAgents.deactivated.loadFailed", "列表加载失败")}
                action={<Button onClick={() => void refetch()}>{t("myAgents.retry", "重试")}</Button>}
              />
            ) : data?.length === 0 ? (
              <EmptyState
                className="py-8"
                icon={<Moon size={28} strokeWidth={1.5} aria-hidden />}
                title={t("myAgents.deactivated.empty", "没有已停用的 AI 分身")}
              />
            ) : data ? (
              <ul className="divide-y divide-line">
                {data.map((agent) => (
                  <Row
                    key={agent.id}
                    agent={agent}
                    onRestore={() => void restore(agent)}
                    onDelete={() => setDeleted(agent)}
                  />
                ))}
              </ul>
            ) : (
              <p className="px-4 py-3 text-muted">
                {t("myAgents.deactivated.loading", "正在加载已停用的 AI 分身…")}
              </p>
            )}
          </Card>
        </Page>
      </div>
      <ConfirmDialog
        open={deleted !== undefined}
        onOpenChange={() => setDeleted(undefined)}
        variant="destructive"
        title={t("myAgents.deactivated.deleteConfirmTitle", "彻底删除这个 AI 分身？")}
        description={t("myAgents.deactivated.deleteConfirmDescription", { name: deleted?.name })}
        confirmText={t("myAgents.deactivated.deleteConfirm", "彻底删除")}
        onConfirm={() => deleted && remove(deleted)}
      />
    </div>
  );
}

interface RowProps {
  agent: Agent;
  onRestore: () => void;
  /**
   * Asks for the deletion and doesn't carry it out; the list opens the confirmation.
   */
  onDelete: () => void;
}

/**
 * A component of its own because the right is looked up with a hook for each agent, and hooks
 * can't be called inside the list's map callback.
 */
function Row({ agent, onRestore, onDelete }: RowProps) {
  // The language goes to formatDay so that the date follows the interface language.
  const { t, i18n } = useTranslation("settings");
  const mayChange = useMayChangeAgent(agent);
  return (
    <li className="flex items-center gap-3 px-4 py-2.5">
      <AgentAvatar avatar={agent.avatar} className="opacity-60" />
      <div className="min-w-0 flex-1">
        <div className="truncate font-semibold">{agent.name}</div>
        <div className="truncate text-sm text-muted">
          {t("myAgents.deactivated.deactivatedAt", { time: formatDay(agent.updated_at, i18n.language) })}
        </div>
      </div>
      {mayChange && (
        <>
          <Button size="small" onClick={onRestore}>
            {t("myAgents.deactivated.restore", "恢复")}
          </Button>
          <IconButton size="small" label={t("myAgents.deactivated.delete", "彻底删除")} onClick={onDelete}>
            <Trash2 size={14} />
          </IconButton>
        </>
      )}
    </li>
  );
}

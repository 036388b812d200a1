/*
 * Renders the sidebar panel for agents: two shortcut rows on top, the list below them, and the
 * dialog that creates an agent. The panel, the list and its rows read useAgentsWorkbenchStore
 * directly, so a click in one changes the look of the others without props passing between them. A
 * click or a navigation key on a row writes the selected id to the store, and the row then finds
 * itself selected through useSelectedAgent. A newly created agent takes the same path, because the
 * dialog's callback writes its id there too.
 */
import { useQuery } from "@tanstack/react-query";
import { Moon, SquarePen } from "lucide-react";
import { type KeyboardEvent, useRef } from "react";
import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";
import { AgentAvatar } from "#src/spaces/agentAvatar.tsx";
import { CreateAgentDialog } from "#src/spaces/createAgentDialog.tsx";
import { templatesQuery } from "#src/spaces/agentTemplates.ts";
import type { Agent } from "#src/spaces/useAgentStore.ts";
import { Age } from "#src/ui/age.tsx";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { SidebarHeading, SidebarNote, SidebarRow } from "#src/ui/sidebarRow.tsx";
import { Skeleton } from "#src/ui/skeleton.tsx";
import { formatAge, formatMoment } from "#src/ui/times.ts";
import { useMayCreateAgents } from "./rights.ts";
import {
  personalDraftId,
  useAgentList,
  useAgentsWorkbenchStore,
  useRulesDraft,
  useSelectedAgent,
} from "./useAgentsWorkbenchStore.ts";

/** The agents of the organisation, with the ways to a new one and to those that rest. */
export function MyAgentsSidebarList() {
  const { t } = useTranslation(["settings", "sidebar"]);
  // Whether the dialog is open is kept in the store, so whatever sets newAgentOpen opens it, not
  // just the row in this panel.
  const { organizationId, showDeactivated, newAgentOpen, setNewAgentOpen, setShowDeactivated } =
    useAgentsWorkbenchStore();
  // The dialog needs an organisation, so it is not mounted until organizationId is set. The list
  // and the shortcuts do not wait for it.
  return (
    <div className="flex min-h-0 flex-1 flex-col" data-testid="sidebar-agents-panel">
      <AgentsPrimaryNav
        isDeactivatedActive={showDeactivated}
        createDisabled={!useMayCreateAgents()}
        onCreateAgent={() => setNewAgentOpen(true)}
        onToggleDeactivated={() => setShowDeactivated(!showDeactivated)}
      />
      <div className="px-2">
        <SidebarHeading>{t("myAgents.listTitle", "我的 AI 分身")}</SidebarHeading>
      </div>
      <AgentList />
      {organizationId && (
        <CreateAgentDialog
          organizationId={organizationId}
          open={newAgentOpen}
          onOpenChange={setNewAgentOpen}
          onCreated={({ id }) => useAgentsWorkbenchStore.getState().setSelectedAgentId(id)}
        />
      )}
    </div>
  );
}

interface AgentsPrimaryNavProps {
  isDeactivatedActive: boolean;
  /**
   * Left out, this counts as false and the create row can be clicked.
   */
  createDisabled?: boolean;
  onCreateAgent: () => void;
  onToggleDeactivated: () => void;
}

function AgentsPrimaryNav({
  isDeactivatedActive,
  createDisabled = false,
  onCreateAgent,
  onToggleDeactivated,
}: AgentsPrimaryNavProps) {
  const { t } = useTranslation(["settings", "sidebar"]);
  return (
    <nav
      aria-label={t("sidebar:agentsPrimaryNav.label", "AI 分身快捷入口")}
      data-testid="sidebar-agents-primary-nav"
      className="px-2 pt-1"
    >
      <SidebarRow
        label={t("myAgents.newAgent", "开新分身")}
        leading={<SquarePen className="text-mark" />}
        disabled={createDisabled}
        onClick={onCreateAgent}
        data-testid="sidebar-agents-create-button"
      />
      <SidebarRow
        label={t("myAgents.deactivated.entry", "已停用")}
        leading={<Moon />}
        active={isDeactivatedActive}
        aria-pressed={isDeactivatedActive}
        onClick={onToggleDeactivated}
        data-testid="sidebar-agents-deactivated-button"
      />
    </nav>
  );
}

function AgentList() {
  const { t } = useTranslation("settings");
  const agents = useAgentList();
  const { loading, loadError, loadAgents, setSelectedAgentId } = useAgentsWorkbenchStore();
  // The scrolling group, in which moveBy looks up the row that is to take the focus.
  const list = useRef<HTMLDivElement>(null);

  // Moves selection and focus together from the row at index. The rows pass their own index, so
  // the step starts from the row that has the focus, not from the stored selection.
  const moveBy = (event: KeyboardEvent, index: number) => {
    const last = agents.length - 1;
    // Targets stay within the list and do not wrap. With three agents last is 2: ArrowDown on row
    // 2 gives min(3, 2) = 2, and ArrowUp on row 0 gives max(-1, 0) = 0.
    const targets: Record<string, number> = {
      ArrowDown: Math.min(index + 1, last),
      ArrowUp: Math.max(index - 1, 0),
      Home: 0,
      End: last,
    };
    const target = targets[event.key];
    // Other keys, such as Tab and Enter, have no target and keep their usual effect on a button.
    if (target === undefined) return;
    // Without this, the same key press would also scroll the group.
    event.preventDefault();
    setSelectedAgentId(agents[target]!.id);
    // The rows carry data-agent-option and are rendered in the order of agents, so both lists
    // share one index. A button with tabIndex -1 still takes focus from a script, so this need not
    // wait for the new selection to be rendered.
    list.current?.querySelectorAll<HTMLElement>("[data-agent-option]")[target]?.focus();
  };

  // The skeleton, the failure and the empty note each require an empty list. Once there are
  // agents, a reload or a failed load leaves the rows in place.
  return (
    <div
      ref={list}
      role="group"
      aria-label={t("myAgents.listTitle", "我的 AI 分身")}
      className="flex min-h-0 flex-1 flex-col overflow-y-auto px-2 pb-2"
    >
      {agents.length === 0 && loading && <ListSkeleton />}
      {agents.length === 0 && loadError && (
        <EmptyState
          size="sm"
          title={t("myAgents.loadFailed", "AI 分身列表加载失败")}
          action={
            <Button size="small" onClick={() => void loadAgents()}>
              {t("myAgents.retry", "重试")}
            </Button>
          }
        />
      )}
      {agents.length === 0 && !loading && !loadError && (
        <SidebarNote>{t("myAgents.empty", "还没有 AI 分身，先开一个新分身。")}</SidebarNote>
      )}
      {agents.map((agent, index) => (
        <AgentListRow key={agent.id} agent={agent} onKeyDown={(event) => moveBy(event, index)} />
      ))}
    </div>
  );
}

function AgentListRow({ agent, onKeyDown }: { agent: Agent; onKeyDown: (event: KeyboardEvent) => void }) {
  const { t } = useTranslation("settings");
  // The selected row is the one with tabIndex 0, so Tab enters the list there and the arrow keys
  // do the rest.
  const isSelected = useSelectedAgent()?.id === agent.id;
  const { showDeactivated, setSelectedAgentId } = useAgentsWorkbenchStore();
  // While the deactivated agents are shown, the row loses its pressed look but keeps its tabIndex,
  // because that follows isSelected alone.
  const isActive = isSelected && !showDeactivated;
  // An agent can have two drafts, one under its own id and one under personalDraftId. Both hooks
  // run on every render in the same order, as React requires.
  const drafts = [useRulesDraft(agent.id), useRulesDraft(personalDraftId(agent.id))];
  // The comparison is with null, so a draft that has been emptied to "" would still count as
  // unsaved.
  const isUnsaved = drafts.some((draft) => draft !== null);
  const moment = formatMoment(agent.updated_at, getCurrentLanguage());
  return (
    <button
      type="button"
      data-agent-option=""
      aria-pressed={isActive}
      tabIndex={isSelected ? 0 : -1}
      onClick={() => setSelectedAgentId(agent.id)}
      onKeyDown={onKeyDown}
      className={cx(
        "flex h-12 w-full shrink-0 items-center gap-2 rounded-control px-2 text-left select-none",
        "outline-none focus-visible:outline-2 focus-visible:-outline-offset-2 focus-visible:outline-ring",
        isActive ? "bg-surface shadow-raised" : "hover:bg-hover",
      )}
    >
      <AgentAvatar avatar={agent.avatar} />
      <span className="min-w-0 flex-1">
        <span className="flex items-baseline gap-2">
          <span className={cx("min-w-0 flex-1 truncate", isActive && "font-semibold")} title={agent.name}>
            {agent.name}
          </span>
          <Age
            time={agent.updated_at}
            title={t("myAgents.updatedAt", "更新于 {{time}}", { time: moment })}
            words={(isoTime) => formatAge(isoTime, { days: 30 })}
          />
        </span>
        <span className="block truncate text-sm text-muted">
          <SourceBadge agent={agent} />
          {isUnsaved && <span className="text-warning"> · {t("myAgents.unsaved", "未保存")}</span>}
        </span>
      </span>
    </button>
  );
}

/** Where an agent comes from, in a word. */
export function SourceBadge({ agent: { is_default, template_id, user_id } }: { agent: Agent }) {
  const { t } = useTranslation("settings");
  const userId = useAuthStore((state) => state.user?.id);
  // The templates are not requested for an agent whose template_id is null. Rows that do need them
  // share one cached result through the query's key.
  const { data: templates } = useQuery({ ...templatesQuery(), enabled: template_id !== null });
  // The order decides: a default agent is shown as such even if it also has a template or belongs
  // to this user.
  if (is_default) return t("myAgents.defaultBadge", "默认");
  if (template_id)
    return (
      templates?.find(({ id }) => id === template_id)?.name ?? t("myAgents.templateBadgeFallback", "模板")
    );
  // Reached by agents that are neither default nor from a template, where the owner's id tells
  // one's own from a colleague's.
  return user_id === userId ? t("myAgents.customBadge", "自建") : t("myAgents.colleagueBadge", "同事创建");
}

function ListSkeleton() {
  // The placeholders have the height, gap and padding of AgentListRow, so the layout keeps its
  // measure when rows replace them.
  return [0, 1, 2, 3].map((row) => (
    <div key={row} className="flex h-12 shrink-0 items-center gap-2 px-2">
      <Skeleton round width={32} height={32} />
      <Skeleton width={120} />
    </div>
  ));
}

import { SquarePen } from "lucide-react";
import { Fragment } from "react";
import { useTranslation } from "react-i18next";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { SessionList } from "#src/chat/sessions/sessionList.tsx";
import { useUnsentWords } from "#src/chat/sessions/unsentWords.ts";
import { draftScopeKey } from "#src/shell/conversationScopes.ts";
import { useAppPageStore } from "#src/shell/navigation.ts";
import { openTaskPage, type TaskPage, taskPages } from "#src/shell/taskPages.ts";
import { isProject, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { late } from "#src/ui/late.ts";
import { Keys } from "#src/ui/keys.tsx";
import { LateParts } from "#src/ui/lateParts.tsx";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";
import { SidebarColumn } from "../layout/sidebarColumn.tsx";
import { leaveProjectConversation } from "../projects/projectConversations.ts";
import { NEW_TASK_KEYS, startNewTask } from "./useNewTask.tsx";

const ProjectConversations = late(async () => ({
  default: (await import("#src/projects/projectsSidebar.tsx")).ProjectConversations,
}));

const SharedTasksSection = late(async () => ({
  default: (await import("#src/im/sharedTasksSection.tsx")).SharedTasksSection,
}));

/** A new task, and the workspaces with their tasks; or the conversations of the project in which the person is. */
export function TaskSidebar() {
  const { t } = useTranslation("sidebar");
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganization()?.id);
  const space = useSpaceStore((state) => state.selectedSpace);
  if (space && isProject(space))
    return (
      <SidebarColumn>
        <LateParts>
          <ProjectConversations key={space.id} project={space} onLeave={leaveProjectConversation} />
        </LateParts>
      </SidebarColumn>
    );
  return (
    <SidebarColumn>
      <nav aria-label={t("taskPrimaryNav.label", "任务快捷入口")} className="px-2 pt-1">
        <NewTaskRow />
        {taskPages().map((page) => {
          const { id, Where = Fragment } = page;
          return (
            <Where key={id}>
              <PageRow page={page} />
            </Where>
          );
        })}
      </nav>
      {organizationId && (
        <>
          <SessionList organizationId={organizationId} className="flex-1" />
          <LateParts>
            <SharedTasksSection organizationId={organizationId} />
          </LateParts>
        </>
      )}
    </SidebarColumn>
  );
}

function NewTaskRow() {
  const { t } = useTranslation(["sidebar", "chat"]);
  const hasSpace = useSpaceStore((state) => state.spaces.length > 0);
  const spaceId = useSpaceStore((state) => state.selectedSpace?.id);
  const isBehindPage = useAppPageStore((state) => state.activePage !== null);
  const isCurrent = useChatStore((state) => state.currentSessionId === null) && hasSpace && !isBehindPage;
  const unsent = useUnsentWords(draftScopeKey(spaceId ?? ""), isCurrent);
  const label = t("primaryNav.newTask", "新建任务");
  const draft = t("chat:sessionList.draftBadge", "草稿");
  return (
    <SidebarRow
      label={label}
      title={unsent ? `${label}\n${draft} · ${unsent}` : label}
      leading={<SquarePen className="text-mark" />}
      trailing={unsent === null ? <Keys>{NEW_TASK_KEYS}</Keys> : draft}
      active={isCurrent}
      disabled={!hasSpace}
      onClick={startNewTask}
      data-onboarding-target="new-user-organization-agent-chat"
    />
  );
}

function PageRow({ page }: { page: TaskPage }) {
  const { id, icon: Icon, label, Page, Hint } = page;
  const { i18n } = useTranslation();
  const isCurrent = useAppPageStore((state) => state.activePage === id);
  const preload = () => void Page.preload().catch(() => undefined);
  return (
    <SidebarRow
      label={i18n.t(label)}
      leading={<Icon />}
      trailing={
        Hint && (
          <LateParts>
            <Hint />
          </LateParts>
        )
      }
      active={isCurrent}
      onPointerEnter={preload}
      onFocus={preload}
      onClick={() => {
        if (isCurrent) page.showStart?.();
        openTaskPage(id);
      }}
    />
  );
}

import { SquarePen } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { SessionList } from "#src/chat/sessions/sessionList.tsx";
import { LayoutConstraints } from "#src/shell/constants.ts";
import { useUIStore } from "#src/shell/useUIStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { Keys } from "#src/ui/keys.tsx";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";
import { ResizeHandle } from "#src/ui/resizeHandle.tsx";
import { NEW_TASK_KEYS, startNewTask } from "./useNewTask.ts";

/** A new task, and the workspaces with their tasks. */
export function TaskSidebar() {
  const { t } = useTranslation("sidebar");
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganization()?.id);
  return (
    <Column>
      <nav aria-label={t("taskPrimaryNav.label", "任务快捷入口")} className="px-2 pt-1">
        <NewTaskRow />
      </nav>
      {organizationId && <SessionList organizationId={organizationId} className="flex-1" />}
    </Column>
  );
}

function NewTaskRow() {
  const { t } = useTranslation("sidebar");
  const hasSpace = useSpaceStore((state) => state.spaces.length > 0);
  const isCurrent = useChatStore((state) => state.currentSessionId === null) && hasSpace;
  return (
    <SidebarRow
      label={t("primaryNav.newTask", "新建任务")}
      leading={<SquarePen className="text-mark" />}
      trailing={<Keys>{NEW_TASK_KEYS}</Keys>}
      active={isCurrent}
      disabled={!hasSpace}
      onClick={startNewTask}
      data-onboarding-target="new-user-organization-agent-chat"
    />
  );
}

/** As wide as the person likes it. What it holds isn't drawn anew while they drag its edge. */
function Column({ children }: { children: ReactNode }) {
  const { t } = useTranslation("sidebar");
  const { sidebarWidth, sidebarCollapsed, setSidebarWidth } = useUIStore();
  const [dragged, setDragged] = useState<number | null>(null);
  const width = dragged ?? sidebarWidth;
  return (
    <aside
      hidden={sidebarCollapsed}
      // in a narrow window it leaves room for the work
      style={{ width: `min(${width}px, max(${LayoutConstraints.sidebar.minWidth}px, 30vw))` }}
      className="relative flex shrink-0 flex-col [&[hidden]]:hidden"
    >
      {children}
      <ResizeHandle
        {...LayoutConstraints.sidebar}
        aria-label={t("sidebarWidth", "侧边栏宽度")}
        edge="right"
        width={width}
        onDrag={setDragged}
        onCommit={setSidebarWidth}
      />
    </aside>
  );
}

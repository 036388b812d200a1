/*
 * Shows the tasks that wait for the person in one project, next to shortcuts to the task and asset
 * tabs. The tasks come from the project's slot in the task store, and inInbox turns them into the
 * list that is drawn. Loading, failure and emptiness are told apart by the slot's flags, and the
 * view itself asks for a fetch just when the person retries. Opening a task or following a
 * shortcut goes through the project store, which holds the current tab and task.
 */
import { ChevronRight, CircleCheckBig, Folder, type LucideIcon } from "lucide-react";
import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import type { ProjectRecord } from "#protocol/api/project.ts";
import type { ProjectTaskRecord } from "#protocol/api/projectTask.ts";
import { labelled } from "#src/services/phrases.ts";
import { openProjectTask, PROJECT_TASKS, useProjectStore } from "#src/spaces/useProjectStore.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { ListCard } from "#src/ui/page.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { inInbox } from "./tasks/boardOrder.ts";
import { OwnStatusTag } from "./tasks/status.tsx";
import { useProjectTaskStore } from "./tasks/useProjectTaskStore.ts";

/** How many tasks show until the person wants to see the others. */
const SHOWN_AT_ONCE = 5;

/**
 * One shared array, so that a project without a slot gives the same reference on each render. A
 * fresh [] in the default would make the useMemo below run again every time.
 */
const NONE: readonly ProjectTaskRecord[] = [];

/** What waits for the person in this project, and where to begin. */
export function ProjectOverviewTab({ project }: { project: ProjectRecord }) {
  const { t } = useTranslation("project");
  // Undefined as long as the store has no entry for this project.
  const slot = useProjectTaskStore((state) => state.byProjectId[project.id]);
  // A missing slot counts as loading, so the first render leads to the spinner and not to the
  // message that nothing waits. The error row depends on inboxError alone, so tasks that were
  // loaded earlier stay visible below it when a later fetch fails.
  const { inbox = NONE, inboxLoading = true, inboxError = "" } = slot ?? {};
  // The number of rows allowed, not a switch. With 8 waiting tasks, 5 show and the button offers 3
  // more; pressing it sets this to 8. If the list then grows to 10, 8 show and the button comes
  // back with 2.
  const [most, setMost] = useState(SHOWN_AT_ONCE);
  // Worked out again when the store hands over another inbox array, not when more rows are
  // revealed.
  const waiting = useMemo(() => inInbox(inbox), [inbox]);
  // Clears taskId together with the tab, in one update, so that the tab doesn't open with a
  // formerly chosen task still set.
  const show = (tab: string) => useProjectStore.setState({ tab, taskId: null });
  return (
    <div className="@container min-h-0 flex-1 overflow-y-auto">
      <div className="grid max-w-[1160px] grid-cols-1 items-start gap-5 px-10 py-6 @min-[760px]:grid-cols-[minmax(0,1fr)_320px]">
        <header className="col-span-full">
          <h2 className="text-xl font-semibold">{t("overview.title", "关于我的 Project 收件箱")}</h2>
          <p className="text-muted">
            {t(
              "overview.description",
              "先处理指派给我、需要我确认或继续推进的事项；项目全局状态统一到任务面板查看。",
            )}
          </p>
        </header>
        <ListCard title={t("overview.myWork", "待我处理")}>
          {inboxError && (
            <li className="p-4">
              <LoadFailure
                title={inboxError}
                onRetry={() => void useProjectTaskStore.getState().fetchInbox(project.id)}
                isRetrying={inboxLoading}
              />
            </li>
          )}
          {inbox.length === 0 && inboxLoading && (
            <li className="flex p-6">
              <Spinner late label={t("overview.loading", "正在加载待办")} className="m-auto" />
            </li>
          )}
          {inbox.length === 0 && !inboxLoading && !inboxError && (
            <li>
              <EmptyState
                className="py-8"
                icon="inbox"
                title={t("overview.empty", "暂时没有需要你处理的事项")}
                description={t(
                  "overview.emptyDescription",
                  "被指派的任务、待确认的协作和与你相关的更新会集中出现在这里。",
                )}
              />
            </li>
          )}
          {waiting.slice(0, most).map((task) => (
            <li key={task.id} className="flex min-h-13 items-center gap-3 px-4">
              <span className="truncate font-semibold">{task.title}</span>
              <OwnStatusTag task={task} />
              <span className="flex-1" />
              <Button
                size="small"
                aria-label={labelled(t("overview.open", "去处理"), task.title)}
                onClick={() => openProjectTask(project.id, task.id)}
              >
                {t("overview.open", "去处理")}
              </Button>
            </li>
          ))}
          {waiting.length > most && (
            <li className="px-1 py-1">
              <Button variant="quiet" onClick={() => setMost(waiting.length)}>
                {t("board.more", "显示更多（还有 {{count}} 项）", { count: waiting.length - most })}
              </Button>
            </li>
          )}
        </ListCard>
        <ListCard title={t("overview.quickStart", "快速开始")}>
          <WayRow
            Icon={CircleCheckBig}
            title={t("overview.tasksTitle", "创建或处理任务")}
            hint={t("overview.tasksDescription", "从指派人开始，推进执行与验收")}
            onClick={() => show(PROJECT_TASKS)}
          />
          <WayRow
            Icon={Folder}
            title={t("overview.assetsTitle", "查看资产")}
            hint={t("overview.assetsDescription", "复用团队已经沉淀的文件与产物")}
            onClick={() => show("assets")}
          />
        </ListCard>
      </div>
    </div>
  );
}

interface WayRowProps {
  /**
   * Capitalised because JSX takes a lower-case tag for an HTML element, not for a component held
   * in a variable.
   */
  Icon: LucideIcon;
  title: string;
  /**
   * Second, muted line below the title. Both are cut off at one line.
   */
  hint: string;
  onClick: () => void;
}

/**
 * The whole row is one button, so a click anywhere on it counts and the keyboard reaches it as a
 * single stop. Both icons are hidden from screen readers, which leaves title and hint as the
 * button's name. The last row rounds its lower corners and the button inherits them, so the hover
 * colour keeps to that shape.
 */
function WayRow({ Icon, title, hint, onClick }: WayRowProps) {
  return (
    <li className="last:rounded-b-sheet">
      <button
        type="button"
        onClick={onClick}
        className="flex min-h-13 w-full items-center gap-3 rounded-[inherit] px-4 py-1.5 text-left -outline-offset-2 hover:bg-hover focus-visible:outline-2 focus-visible:outline-ring"
      >
        <Icon size={16} aria-hidden className="shrink-0 text-muted" />
        <span className="min-w-0 flex-1">
          <span className="block truncate font-semibold">{title}</span>
          <span className="block truncate text-sm text-muted">{hint}</span>
        </span>
        <ChevronRight size={14} aria-hidden className="shrink-0 text-faint" />
      </button>
    </li>
  );
}

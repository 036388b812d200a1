/*
 * Draws a project's tasks as columns and offers search, creation and planning by an agent. The
 * tasks come from the shared store, by project id; the search words narrow them once for the whole
 * board, and each Column then filters and sorts its own part. Loading, failure and emptiness are
 * told apart by the number of tasks together with the slot's flags, so tasks already there stay
 * visible during a reload or after an error. Fetching is started here just for a retry.
 */
import { Bot, Plus, Search } from "lucide-react";
import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import type { ProjectRecord } from "#protocol/api/project.ts";
import type { ProjectTaskRecord } from "#protocol/api/projectTask.ts";
import { openProjectTask } from "#src/spaces/useProjectStore.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Input } from "#src/ui/input.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { planWithAgent } from "./planWithAgent.ts";
import { mayWork } from "../queries.ts";
import { useProjectTaskStore } from "./useProjectTaskStore.ts";
import { findTasks, inColumn } from "./boardOrder.ts";
import { BOARD_COLUMNS, type BoardColumn, WorkStatusTag } from "./status.tsx";
import { TaskCard } from "./taskCard.tsx";
import { TaskDialog } from "./taskDialog.tsx";

/**
 * One constant array instead of a new [] on each render, which would make the memo in the board
 * compute again every time.
 */
const NONE: readonly ProjectTaskRecord[] = [];
/** From how many tasks on there is a field to look for one by its words. */
const SEARCHED_FROM = 12;
/** How many tasks show in a column, until somebody wants to see the others. */
const SHOWN_AT_ONCE = 30;

/** All tasks of a project, by how far they are. */
export function ProjectTaskBoard({ project }: { project: ProjectRecord }) {
  const { t } = useTranslation("project");
  const slot = useProjectTaskStore((state) => state.byProjectId[project.id]);
  const [isCreating, setIsCreating] = useState(false);
  const [isPlanning, setIsPlanning] = useState(false);
  // Governs both buttons at the top and the one in the empty state, so an archived project offers
  // no way to add tasks here, whatever the role.
  const mayAdd = mayWork(project.my_role) && !project.is_archived;
  // Needs no try or finally: planWithAgent catches what fails on its way and shows it, so the
  // button stops loading after a failure too.
  const plan = async () => {
    setIsPlanning(true);
    await planWithAgent(project);
    setIsPlanning(false);
  };
  // A project without a slot counts as loading, so the spinner shows rather than the claim that
  // there are no tasks. The defaults fill in for undefined values alone.
  const { tasks = NONE, tasksLoading = true, tasksError = "" } = slot ?? {};
  // The field appears with the thirteenth task, as the comparison is strict. It also stays while
  // it holds words, so that a search can still be cleared if the tasks become fewer.
  const [words, setWords] = useState("");
  // With blank words findTasks returns the very same array, so the columns' memos hold as well.
  // The board below is shown by tasks.length, not by found, so a search without matches leaves
  // four empty columns instead of the empty state.
  const found = useMemo(() => findTasks(tasks, words), [tasks, words]);
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div className="flex h-11 shrink-0 items-center gap-2 pr-2 pl-5">
        <h2 className="min-w-0 flex-1 truncate font-semibold">{t("projectTasks", "项目任务")}</h2>
        {(tasks.length > SEARCHED_FROM || words) && (
          <Input
            size="small"
            type="search"
            icon={<Search />}
            value={words}
            placeholder={t("board.search", "查找任务或成员")}
            aria-label={t("board.search", "查找任务或成员")}
            onChange={({ currentTarget }) => setWords(currentTarget.value)}
            onEscape={() => setWords("")}
            className="text-ellipsis"
            boxClassName="w-56! min-w-20 shrink"
          />
        )}
        {mayAdd && (
          <>
            <Button icon={<Bot size={14} />} loading={isPlanning} onClick={() => void plan()}>
              {t("orchestrate", "AI 编排项目任务")}
            </Button>
            <Button variant="primary" icon={<Plus size={14} />} onClick={() => setIsCreating(true)}>
              {t("task.new", "新建任务")}
            </Button>
          </>
        )}
      </div>
      {tasksError && (
        <div className="px-5 pb-2">
          <LoadFailure
            title={tasksError}
            onRetry={() => void useProjectTaskStore.getState().fetchTasks(project.id)}
            isRetrying={tasksLoading}
          />
        </div>
      )}
      {tasks.length === 0 && tasksLoading && (
        <Spinner late label={t("loadingTasks", "正在加载项目任务")} className="m-auto" />
      )}
      {tasks.length === 0 && !tasksLoading && !tasksError && (
        <EmptyState
          className="m-auto"
          icon="list"
          title={t("empty", "还没有项目任务")}
          action={
            mayAdd && (
              <Button onClick={() => setIsCreating(true)}>{t("createFirst", "创建第一项任务")}</Button>
            )
          }
        />
      )}
      {tasks.length > 0 && (
        <div className="flex min-h-0 flex-1 gap-1 overflow-auto px-3 pb-3">
          {BOARD_COLUMNS.map((column) => (
            <Column key={column} column={column} tasks={found} />
          ))}
        </div>
      )}
      {isCreating && <TaskDialog project={project} onClose={() => setIsCreating(false)} />}
    </div>
  );
}

/**
 * A column covers more than the status in its heading: blocked tasks are listed and counted under
 * in_review, cancelled ones under done.
 */
function Column({ column, tasks }: { column: BoardColumn; tasks: readonly ProjectTaskRecord[] }) {
  const { t } = useTranslation("project");
  // inColumn sorts the new array that its filter makes, so the list shared by the columns and the
  // store keeps its order.
  const own = useMemo(() => inColumn(tasks, column), [tasks, column]);
  // With 70 tasks, 30 show and the button says 40 more; a click raises the limit to 60 with 10
  // left, the next to 90, and the button goes. The column stays mounted while the words change, so
  // a raised limit outlasts a search.
  const [most, setMost] = useState(SHOWN_AT_ONCE);
  return (
    <section aria-labelledby={`column-${column}`} className="flex min-w-52 flex-1 flex-col gap-2 p-1">
      <h3 id={`column-${column}`} className="flex h-6 shrink-0 items-center gap-2">
        <WorkStatusTag status={column} />
        <span className="text-muted tabular-nums">{own.length}</span>
      </h3>
      {own.slice(0, most).map((task) => (
        <TaskCard key={task.id} task={task} onOpen={() => openProjectTask(task.project_id, task.id)} />
      ))}
      {own.length > most && (
        <Button variant="quiet" onClick={() => setMost(most + SHOWN_AT_ONCE)}>
          {t("board.more", "显示更多（还有 {{count}} 项）", { count: own.length - most })}
        </Button>
      )}
      {own.length === 0 && <p className="py-2 text-sm text-faint">{t("emptyColumn", "暂无任务")}</p>}
    </section>
  );
}

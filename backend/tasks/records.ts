import type {
  ProjectTaskRecord,
  TaskDeliverable,
  TaskResultItem,
  TaskRunConversation,
  TaskRunRecord,
  TaskRunStatus,
} from "#protocol/api/projectTask.ts";
import { languageFrom } from "#protocol/language.ts";
import { roleAt } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import { profilesIn } from "../organizations/profiles.ts";
import type { ProjectRow } from "../projects/schema.ts";
import type { ItemRow } from "../resources/schema.ts";
import { ANY_FAILURE, RUN_FAILURES } from "./failures.ts";
import type { TaskRow, TaskRunRow } from "./schema.ts";

/** Who reads, and in which language. */
export interface Reader {
  userId: string;
  language: string;
}

export const TASK_PLACE = "project_task";

/** A run whose conversation was deleted has gone with it, whatever it was doing. */
export const statusOf = ({ status, session_id }: Pick<TaskRunRow, "status" | "session_id">): TaskRunStatus =>
  session_id === null && isActive(status) ? "cancelled" : status;

export const isActive = (status: TaskRunStatus): boolean =>
  ["preparing", "pending", "running"].includes(status);

/** Whether a run has a result. One that waited for its first message only, or was stopped before a word, has none. */
const hasWorked = ({ status, result_summary }: TaskRunRow): boolean =>
  status !== "preparing" && (status !== "cancelled" || result_summary !== "");

const isAtWork = (run: TaskRunRow | undefined): boolean => run !== undefined && isActive(statusOf(run));

/** The newest first. */
export const runsOf = ({ db }: Pick<Backend, "db">, taskIds: readonly string[]): TaskRunRow[] =>
  db.all<TaskRunRow>`SELECT * FROM project_task_runs
    WHERE task_id IN (SELECT value FROM json_each(${JSON.stringify(taskIds)})) ORDER BY id DESC`;

/** The words of a result belong to its person until they say otherwise. */
const showsResult = (task: TaskRow, userId: string): boolean =>
  task.responsible_id === userId ||
  task.work_status === "done" ||
  task.result_visibility === "project_preview";

/** So do those of a run, also once somebody else has the task. */
export const showsRun = (task: TaskRow, run: TaskRunRow, userId: string): boolean =>
  run.user_id === userId ||
  run.is_shown === 1 ||
  (run.user_id === task.responsible_id && showsResult(task, userId));

/** Tasks as this member sees them. */
export function toRecords(
  backend: Pick<Backend, "db">,
  { organization_id }: ProjectRow,
  { userId, language }: Reader,
  tasks: readonly TaskRow[],
): ProjectTaskRecord[] {
  const { db } = backend;
  const ids = tasks.map(({ id }) => id);
  const runs = Map.groupBy(runsOf(backend, ids), ({ task_id }) => task_id);
  const profiles = profilesIn(
    db,
    organization_id,
    tasks.flatMap(({ responsible_id, created_by }) => [responsible_id, created_by]),
  );
  const people = new Map(profiles.map(({ id, nickname, avatar }) => [id, { id, avatar, name: nickname }]));
  const personOf = (id: string) => people.get(id) ?? { id, avatar: "", name: "" };
  const agents = namesOf(db.all`SELECT id, name FROM agents WHERE id IN (
    SELECT value FROM json_each(${JSON.stringify(tasks.map(({ agent_id }) => agent_id))}))`);
  const workspaces = new Map(
    db.all<{ id: string; name: string; device_id: string | null }>`SELECT id, name, device_id FROM workspaces
      WHERE id IN (SELECT value FROM json_each(${JSON.stringify(tasks.map((task) => task.workspace_id))}))`.map(
      (workspace) => [workspace.id, workspace],
    ),
  );
  const comments = new Map(
    db.all<{ id: string; count: number }>`SELECT place_id AS id, count(*) AS count
      FROM comment_threads JOIN comments ON thread_id = comment_threads.id
      WHERE place_type = ${TASK_PLACE} AND place_id IN (SELECT value FROM json_each(${JSON.stringify(ids)}))
        AND deleted_at IS NULL GROUP BY place_id`.map(({ id, count }) => [id, count]),
  );

  return tasks.map((task): ProjectTaskRecord => {
    const isTheirs = task.responsible_id === userId;
    const own = runs.get(task.id) ?? [];
    const workspace = workspaces.get(task.workspace_id ?? "");
    const agent = agents.get(task.agent_id ?? "");
    const handedOver = readItems(backend, userId, JSON.parse(task.item_ids) as string[]);
    return {
      id: task.id,
      project_id: task.project_id,
      title: task.title,
      description: task.description,
      priority: task.priority,
      // its conversation may have been deleted while an agent was at work there
      work_status: task.work_status === "in_progress" && !isAtWork(own[0]) ? "todo" : task.work_status,
      assignment_status: task.assignment_status,
      rejection_reason: task.rejection_reason,
      responsible_user: personOf(task.responsible_id),
      created_by: personOf(task.created_by),
      selected_agent: agent === undefined ? null : { id: task.agent_id!, name: agent },
      project_workspace: workspace
        ? {
            id: workspace.id,
            name: workspace.name,
            ...(isTheirs && workspace.device_id && { device_id: workspace.device_id }),
          }
        : null,
      latest_run: own[0] ? runRecord(task, own[0], own.find(hasWorked) ?? own[0]) : null,
      conversations: own.map((run) => conversationOf(run, run.user_id === userId)),
      deliverables: handedOver,
      result_summary: showsResult(task, userId) ? task.result_summary : "",
      result_visibility: task.result_visibility,
      comment_count: comments.get(task.id) ?? 0,
      version: task.version,
      created_at: task.created_at,
      updated_at: task.updated_at,
      completed_at: task.completed_at,
    };
  });

  /** A result stays in sight until an agent is at work again. */
  function runRecord(task: TaskRow, run: TaskRunRow, last: TaskRunRow): TaskRunRecord {
    const isShown = showsRun(task, last, userId);
    const status = statusOf(run);
    return {
      id: run.id,
      status,
      chat_session_id: run.user_id === userId ? (run.session_id ?? "") : "",
      rerun_of_id: run.rerun_of_id,
      created_at: run.created_at,
      ended_at: run.ended_at,
      safe_failure_reason:
        status === "failed" ? (RUN_FAILURES[run.failure ?? ""] ?? ANY_FAILURE)[languageFrom(language)] : "",
      result_summary: isShown ? last.result_summary : "",
      result_items:
        isShown && last.session_id ? madeIn(backend, userId, task, last.session_id).map(asResult) : [],
    };
  }
}

function conversationOf(run: TaskRunRow, isTheirs: boolean): TaskRunConversation {
  const status = statusOf(run);
  return {
    session_id: isTheirs ? (run.session_id ?? "") : "",
    run_id: run.id,
    kind: status === "preparing" ? "preparation" : "execution",
    run_status: status,
    rerun_of_id: run.rerun_of_id,
    title: "",
    is_active: isActive(status),
    created_at: run.created_at,
  };
}

/** What a conversation has left in the project. What its person has taken elsewhere since is no result for the others. */
const madeIn = (
  backend: Pick<Backend, "db">,
  userId: string,
  { project_id }: Pick<TaskRow, "project_id">,
  sessionId: string,
) =>
  readable(
    backend,
    userId,
    backend.db.all<ItemRow>`SELECT * FROM context_items WHERE session_id = ${sessionId}
      AND place = ${project_id} ORDER BY id`,
  );

const readItems = (backend: Pick<Backend, "db">, userId: string, ids: readonly string[]) =>
  ids.length === 0
    ? []
    : readable(
        backend,
        userId,
        backend.db.all<ItemRow>`SELECT * FROM context_items
          WHERE id IN (SELECT value FROM json_each(${JSON.stringify(ids)})) ORDER BY id`,
      );

const readable = (backend: Pick<Backend, "db">, userId: string, items: readonly ItemRow[]) =>
  items
    .filter((item) => item.state !== "trashed" && roleAt(backend, userId, item) !== null)
    .map(({ id, item_type, resource_id, title, preview }): TaskDeliverable => {
      return { context_item_id: id, item_type, resource_id, title, preview };
    });

const asResult = (item: TaskDeliverable): TaskResultItem => ({
  ...item,
  id: item.context_item_id,
  resource_type: item.item_type,
});

const namesOf = (rows: unknown[]) =>
  new Map((rows as { id: string; name: string }[]).map(({ id, name }) => [id, name]));

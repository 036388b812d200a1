import type {
  CompleteProjectTaskRequest,
  ProjectTaskEventType,
  ProjectTaskInvalidatedPayload,
  ResultVisibility,
  TaskPriority,
  UpdateProjectTaskRequest,
} from "#protocol/api/projectTask.ts";
import { PROJECT_TASK_EVENT } from "#protocol/api/projectTask.ts";
import { projectTopic } from "#protocol/api/project.ts";
import { newId } from "#protocol/ids.ts";
import { readAgent } from "../agents/records.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { isoTime } from "../core/time.ts";
import { recordActivity } from "../projects/activities.ts";
import { personIn } from "../projects/people.ts";
import { isAtLeast, projectRoleOf } from "../projects/rights.ts";
import type { ProjectRow } from "../projects/schema.ts";
import type { ItemRow } from "../resources/schema.ts";
import { taskFailure } from "./failures.ts";
import { tellPerson, withdrawQuestion } from "./notices.ts";
import { isActive, runsOf, statusOf } from "./records.ts";
import type { TaskRow } from "./schema.ts";

/** How the project's feed calls what happens to a task; what is missing stands in the task's own history alone. */
const IN_FEED: Partial<Record<ProjectTaskEventType, string>> = {
  created: "task_created",
  assigned: "task_assigned",
  accepted: "task_accepted",
  rejected: "task_rejected",
  execution_configured: "task_execution_configured",
  run_started: "agent_run_started",
  run_completed: "task_review_requested",
  run_failed: "agent_run_failed",
  result_accepted: "task_completed",
};

const EVENT_OF = new Map(Object.entries(IN_FEED).map(([event, inFeed]) => [inFeed, event]));
export const eventOf = (type: string) => (EVENT_OF.get(type) ?? type) as ProjectTaskEventType;

export interface NewTask {
  title: string;
  description: string;
  priority: TaskPriority;
  responsible_user_id?: string | undefined;
}

export const findTask = ({ db }: Pick<Backend, "db">, projectId: string, id: string) =>
  db.get<TaskRow>`SELECT * FROM project_tasks WHERE id = ${id} AND project_id = ${projectId}`;

/** Creates a task, and answers its id. Run it in a transaction. */
export function createTask(backend: Backend, project: ProjectRow, by: string, request: NewTask): string {
  const { db, now } = backend;
  const [id, time] = [newId(now()), isoTime(now())];
  const { title, description, priority, responsible_user_id: responsible = by } = request;
  requireTaker(backend, project, responsible);
  const assignment = responsible === by ? "accepted" : "pending";
  db.run`INSERT INTO project_tasks (id, project_id, title, description, priority, assignment_status, responsible_id,
      created_by, created_at, updated_at)
    VALUES (${id}, ${project.id}, ${title}, ${description}, ${priority}, ${assignment}, ${responsible}, ${by},
      ${time}, ${time})`;
  const task = findTask(backend, project.id, id)!;
  note(backend, task, by, "created", {
    title,
    description,
    priority,
    responsible_user_name: personIn(backend, project, responsible).name,
    assignment_status: assignment,
    self_assigned: responsible === by,
  });
  if (responsible !== by) tellPerson(backend, project, task, "assigned", by);
  tellWindows(backend, task);
  return id;
}

export function updateTask(
  backend: Backend,
  project: ProjectRow,
  task: TaskRow,
  by: string,
  request: UpdateProjectTaskRequest,
) {
  const { responsible_user_id, agent_id, workspace_id, expected_version, ...words } = request;
  if (expected_version !== undefined && expected_version !== task.version) throw failure("VERSION_CONFLICT");
  const isReopened = request.work_status === "todo" && ["done", "cancelled"].includes(task.work_status);
  if (task.work_status === "done" && !isReopened) throw taskFailure("TASK_CLOSED");
  if (request.work_status) requireIdle(backend, task);
  const next: TaskRow = { ...task, ...withoutAbsent(words) };
  // its conclusion stays for whoever writes the next one
  if (isReopened) Object.assign(next, { completed_at: null, item_ids: "[]" });
  const isHandedOn = responsible_user_id !== undefined && responsible_user_id !== task.responsible_id;
  // whoever refused it can be asked once more
  const isAskedAgain = responsible_user_id !== undefined && task.assignment_status === "rejected";

  backend.db.transaction(() => {
    if (isHandedOn || isAskedAgain) {
      requireIdle(backend, task);
      requireTaker(backend, project, responsible_user_id);
      Object.assign(next, {
        responsible_id: responsible_user_id,
        assignment_status: responsible_user_id === by ? "accepted" : "pending",
        rejection_reason: "",
        agent_id: null,
        workspace_id: null,
        result_visibility: "private",
      } satisfies Partial<TaskRow>);
      // what nobody else may see leaves them nothing to look at
      const isBegun = ["in_progress", "in_review", "blocked"].includes(next.work_status);
      if (!passRunsOn(backend, task) && isBegun) next.work_status = "todo";
    }
    if (agent_id !== undefined || workspace_id !== undefined) {
      requireResponsible(next, by);
      Object.assign(next, configure(backend, project, next, { agent_id, workspace_id }));
    }
    save(backend, next);
    const isAsked = task.assignment_status === "pending";
    if (isAsked && (isHandedOn || next.work_status === "cancelled")) withdrawQuestion(backend, task);
    if (isReopened) note(backend, next, by, "reopened");
    else if (request.work_status === "cancelled") note(backend, next, by, "cancelled");
    if (isHandedOn || isAskedAgain) {
      const { name } = personIn(backend, project, next.responsible_id);
      note(backend, next, by, "assigned", { responsible_user_name: name });
      if (next.responsible_id !== by) tellPerson(backend, project, next, "assigned", by);
      if (isHandedOn && task.assignment_status === "accepted" && task.responsible_id !== by)
        tellPerson(backend, project, task, "passed_on", next.responsible_id);
    }
    const isConfigured = next.agent_id !== task.agent_id || next.workspace_id !== task.workspace_id;
    if (isConfigured && next.agent_id)
      note(backend, next, by, "execution_configured", namesIn(backend, next));
    if (next.title !== task.title || next.description !== task.description || next.priority !== task.priority)
      note(backend, next, by, "updated");
  });
}

export function respondToTask(
  backend: Backend,
  project: ProjectRow,
  task: TaskRow,
  by: string,
  { accept, reason }: { accept: boolean; reason: string },
) {
  requireResponsible(task, by);
  requireOpen(task);
  requireIdle(backend, task);
  const assignment = accept ? "accepted" : "rejected";
  if (task.assignment_status === assignment) return;
  const next: TaskRow = {
    ...task,
    assignment_status: assignment,
    rejection_reason: accept ? "" : reason,
  };
  backend.db.transaction(() => {
    save(backend, next);
    withdrawQuestion(backend, task);
    note(backend, next, by, assignment, { ...(reason && !accept && { reason }) });
    if (task.created_by !== by) tellPerson(backend, project, next, assignment, by);
  });
}

export function completeTask(
  backend: Backend,
  project: ProjectRow,
  task: TaskRow,
  by: string,
  { result_summary = "", item_ids = [] }: CompleteProjectTaskRequest,
) {
  requireResponsible(task, by);
  requireAccepted(task);
  requireOpen(task);
  requireIdle(backend, task);
  const ids = JSON.stringify([...new Set(item_ids)]);
  const items = backend.db.all<ItemRow>`SELECT * FROM context_items
    WHERE id IN (SELECT value FROM json_each(${ids})) AND place = ${project.id} AND state <> 'trashed'`;
  // what lies elsewhere the others couldn't open
  if (items.length !== new Set(item_ids).size) throw failure("VALIDATION_ERROR");
  const next: TaskRow = {
    ...task,
    work_status: "done",
    result_summary,
    item_ids: ids,
    completed_at: isoTime(backend.now()),
  };
  backend.db.transaction(() => {
    save(backend, next);
    // the history has it also once the task was reopened and ended otherwise
    note(backend, next, by, "result_accepted", { deliverables: items.length, result_summary });
    if (task.created_by !== by) tellPerson(backend, project, next, "completed", by);
  });
}

export function setVisibility(backend: Backend, task: TaskRow, by: string, visibility: ResultVisibility) {
  requireResponsible(task, by);
  if (task.result_visibility === visibility) return;
  backend.db.transaction(() => {
    save(backend, { ...task, result_visibility: visibility });
    const change = { result_visibility: visibility, from: task.result_visibility, to: visibility };
    note(backend, task, by, "result_visibility_changed", change);
  });
}

/**
 * Frees the tasks of somebody who left the project or only reads there now: whoever made their open ones finds them
 * refused.
 */
export function releaseTasks(backend: Backend, projectId: string, userId: string) {
  if (isAtLeast(projectRoleOf(backend, userId, projectId), "editor")) return;
  const tasks = backend.db.all<TaskRow>`SELECT * FROM project_tasks WHERE project_id = ${projectId}
    AND responsible_id = ${userId} AND assignment_status <> 'rejected' AND work_status NOT IN ('done', 'cancelled')`;
  for (const task of tasks) {
    endRuns(backend, task);
    withdrawQuestion(backend, task);
    // should they come back, their workspace is another one
    save(backend, { ...task, assignment_status: "rejected", work_status: "todo", workspace_id: null });
  }
}

/** A workspace is about to go, with the conversations in which agents worked on tasks there. */
export function leaveWorkspace(backend: Backend, workspaceId: string) {
  const tasks = backend.db.all<TaskRow>`SELECT * FROM project_tasks WHERE workspace_id = ${workspaceId}`;
  for (const task of tasks) {
    endRuns(backend, task);
    save(backend, { ...task, workspace_id: null });
  }
}

function endRuns({ db, now }: Backend, { id }: TaskRow) {
  db.run`UPDATE project_task_runs SET status = 'cancelled', ended_at = ${isoTime(now())}
    WHERE task_id = ${id} AND status IN ('preparing', 'pending', 'running')`;
}

/** Notes that somebody else gets the task. Answers whether there is a result that its person has let everybody see. */
function passRunsOn(backend: Backend, task: TaskRow): boolean {
  endRuns(backend, task);
  if (task.result_visibility === "private") return false;
  backend.db.run`UPDATE project_task_runs SET is_shown = 1
    WHERE task_id = ${task.id} AND user_id = ${task.responsible_id}`;
  return task.work_status === "in_review";
}

/** Writes it, and has the windows read it anew. */
export function save(backend: Backend, task: TaskRow) {
  const { db, now } = backend;
  db.run`UPDATE project_tasks SET title = ${task.title}, description = ${task.description},
    priority = ${task.priority}, work_status = ${task.work_status}, assignment_status = ${task.assignment_status},
    rejection_reason = ${task.rejection_reason}, responsible_id = ${task.responsible_id},
    agent_id = ${task.agent_id}, workspace_id = ${task.workspace_id}, result_summary = ${task.result_summary},
    result_visibility = ${task.result_visibility}, item_ids = ${task.item_ids},
    completed_at = ${task.completed_at}, version = version + 1, updated_at = ${isoTime(now())}
    WHERE id = ${task.id}`;
  tellWindows(backend, task);
}

/** Notes an event in the task's history, and in the project's feed where that has a sentence for it. */
export function note(
  backend: Backend,
  task: TaskRow,
  by: string,
  event: ProjectTaskEventType,
  metadata: object = {},
) {
  const inFeed = IN_FEED[event];
  recordActivity(backend, task.project_id, {
    type: inFeed ?? event,
    by,
    target: { id: task.id, name: task.title },
    metadata,
    taskId: task.id,
    isQuiet: !inFeed,
  });
}

export function requireResponsible({ responsible_id }: TaskRow, userId: string) {
  if (responsible_id !== userId) throw taskFailure("NOT_RESPONSIBLE");
}

export function requireAccepted({ assignment_status }: TaskRow) {
  if (assignment_status !== "accepted") throw taskFailure("TASK_NOT_ACCEPTED");
}

export function requireOpen({ work_status }: TaskRow) {
  if (work_status === "done" || work_status === "cancelled") throw taskFailure("TASK_CLOSED");
}

/**
 * Refuses a change while an agent works on the task. One whose conversation has no message yet keeps nobody from
 * anything.
 */
function requireIdle(backend: Backend, task: TaskRow) {
  const isAtWork = runsOf(backend, [task.id]).some((run) => {
    const status = statusOf(run);
    return isActive(status) && status !== "preparing";
  });
  if (isAtWork) throw taskFailure("TASK_RUN_ACTIVE");
}

function requireTaker(backend: Backend, project: ProjectRow, userId: string) {
  if (!isAtLeast(projectRoleOf(backend, userId, project.id), "editor")) throw failure("VALIDATION_ERROR");
}

/** Sets with which agent somebody works on a task, and where: in a workspace that they have for this project. */
function configure(
  backend: Backend,
  project: ProjectRow,
  task: TaskRow,
  { agent_id = task.agent_id, workspace_id = task.workspace_id }: Partial<TaskRow>,
): Pick<TaskRow, "agent_id" | "workspace_id"> {
  const { db } = backend;
  requireAccepted(task);
  requireIdle(backend, task);
  const agent = agent_id ? readAgent(backend, task.responsible_id, agent_id) : null;
  if (agent && (!agent.is_active || agent.organization_id !== project.organization_id))
    throw failure("NOT_FOUND");
  const isTheirs =
    !workspace_id ||
    db.get`SELECT 1 FROM workspaces
      WHERE id = ${workspace_id} AND project_id = ${project.id} AND user_id = ${task.responsible_id}`;
  if (!isTheirs) throw failure("NOT_FOUND");
  return { agent_id, workspace_id };
}

function namesIn({ db }: Backend, { agent_id, workspace_id }: TaskRow) {
  const agent = db.get<{ name: string }>`SELECT name FROM agents WHERE id = ${agent_id}`;
  const workspace = db.get<{ name: string }>`SELECT name FROM workspaces WHERE id = ${workspace_id}`;
  return { agent_name: agent?.name ?? "", workspace_name: workspace?.name ?? "" };
}

function tellWindows({ db, events }: Backend, { id, project_id }: TaskRow) {
  const { version } = db.get<{ version: number }>`SELECT version FROM project_tasks WHERE id = ${id}`!;
  const payload: ProjectTaskInvalidatedPayload = { project_id, task_id: id, version };
  db.afterCommit(() =>
    events.publish({
      type: PROJECT_TASK_EVENT.INVALIDATED,
      payload,
      audience: { topic: projectTopic(project_id) },
    }),
  );
}

const withoutAbsent = <Fields extends object>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as {
    [Name in keyof Fields]?: Exclude<Fields[Name], undefined>;
  };

/*
 * Starts an agent's run on a task and carries the later reports about it over to the task.
 * startTaskRun stores a conversation and a run that point at each other; followRuns finds the run
 * again by its conversation when a report comes in. It then updates the run, moves the task if
 * this is its latest run and the task is still open, and notes what happened.
 */
import { isActiveRun, type RunState } from "#protocol/api/chat.ts";
import type { TaskRunStatus, TaskWorkStatus } from "#protocol/api/projectTask.ts";
import { newId } from "#protocol/ids.ts";
import { insertSession } from "../chat/create.ts";
import { lastAnswerIn } from "../chat/messages.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";
import { workspaceIn } from "../projects/records.ts";
import type { ProjectRow } from "../projects/schema.ts";
import { note, requireAccepted, requireOpen, requireResponsible, save } from "./changes.ts";
import { taskFailure } from "./failures.ts";
import { isActive, runsOf, statusOf } from "./records.ts";
import type { TaskRow, TaskRunRow } from "./schema.ts";

const SUMMARY_LENGTH = 2_000;

/**
 * Makes the conversation in which an agent works on the task; the person's first message begins the work. One that still
 * waits for that message is taken again, so that a second press does no harm.
 */
export function startTaskRun(backend: Backend, project: ProjectRow, task: TaskRow, by: string) {
  const { db, now } = backend;
  requireResponsible(task, by);
  requireAccepted(task);
  requireOpen(task);
  // The task's own workspace goes first, then the one this person has in the project.
  const workspaceId = task.workspace_id ?? workspaceIn(backend, by, project.id)?.id;
  if (!task.agent_id || !workspaceId) throw taskFailure("TASK_NOT_CONFIGURED");
  const [last] = runsOf(backend, [task.id]);
  const lastStatus = last && statusOf(last);
  if (lastStatus === "preparing") return;
  if (lastStatus && isActive(lastStatus)) throw taskFailure("TASK_RUN_ACTIVE");

  // Made ahead of both rows, because the conversation holds the run's id and the run holds the
  // conversation's.
  const id = newId(now());
  db.transaction(() => {
    const sessionId = insertSession(backend, by, {
      organization_id: project.organization_id,
      workspace_id: workspaceId,
      agent_id: task.agent_id!,
      task_run: { project_id: project.id, task_id: task.id, task_run_id: id, title: task.title },
    });
    db.run`INSERT INTO project_task_runs (id, task_id, user_id, session_id, rerun_of_id, created_at)
      VALUES (${id}, ${task.id}, ${by}, ${sessionId}, ${last?.id ?? null}, ${isoTime(now())})`;
    // Keeps the workspace that was found and clears the last conclusion; work_status stays until
    // the run reports.
    save(backend, { ...task, workspace_id: workspaceId, result_summary: "" });
    note(backend, task, by, "run_prepared", { run_id: id });
  });
}

/** What the device says of the agent's run becomes the state of the task, for everybody in the project. */
export function followRuns(backend: Backend) {
  const { db, hooks, now } = backend;

  hooks.on("runChanged", ({ sessionId, run: state }) => {
    const run = db.get<TaskRunRow>`SELECT * FROM project_task_runs WHERE session_id = ${sessionId}`;
    const task = run && db.get<TaskRow>`SELECT * FROM project_tasks WHERE id = ${run.task_id}`;
    // Ordinary conversations have no run and end here.
    if (!task) return;
    // whoever no longer has the task goes on by themselves
    if (run.user_id !== task.responsible_id || task.assignment_status !== "accepted") return;
    const status = statusIn(state);
    // A repeated report, such as a second "running", writes and notes nothing.
    if (status === run.status) return;
    const hasEnded = !isActive(status);
    const answer = hasEnded ? lastAnswerIn(backend, sessionId, SUMMARY_LENGTH) : null;
    // A run can also count as failed by statusIn's last line without having reported "failed";
    // that is kept as INTERRUPTED.
    const reason = state.status === "failed" ? (state.error_class ?? null) : "INTERRUPTED";
    db.run`UPDATE project_task_runs SET status = ${status}, failure = ${status === "failed" ? reason : null},
      result_summary = coalesce(${answer}, result_summary),
      ended_at = ${hasEnded ? (state.ended_at ?? isoTime(now())) : null} WHERE id = ${run.id}`;

    // A late report about an older run still updates that run, but leaves the task's state alone.
    const isLatest = runsOf(backend, [task.id])[0]?.id === run.id;
    const isOpen = task.work_status !== "done" && task.work_status !== "cancelled";
    save(backend, isLatest && isOpen ? { ...task, work_status: WORK[status] ?? task.work_status } : task);
    const facts = { run_id: run.id };
    // The row was read before the update, so this is the previous status: a run that goes from
    // "preparing" straight to "completed" is noted as started and as completed.
    if (run.status === "preparing") note(backend, task, task.responsible_id, "run_started", facts);
    if (status === "completed") note(backend, task, task.responsible_id, "run_completed", facts);
    if (status === "failed") note(backend, task, task.responsible_id, "run_failed", facts);
  });
}

const WORK: Partial<Record<TaskRunStatus, TaskWorkStatus>> = {
  pending: "in_progress",
  running: "in_progress",
  completed: "in_review",
  failed: "blocked",
  cancelled: "todo",
};

/** A turn that ends while others wait behind it isn't the end. */
function statusIn(state: RunState): TaskRunStatus {
  // With queue_depth 1, "completed" still counts as running; with 0 it is the end.
  if (state.status === "queued") return "pending";
  if (isActiveRun(state) || state.queue_depth > 0) return "running";
  if (state.status === "completed" || state.status === "cancelled") return state.status;
  return "failed";
}

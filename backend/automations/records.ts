import { createHash } from "node:crypto";
import { isActiveRun, type RunState } from "#protocol/api/chat.ts";
import {
  TRACKER_EVENT,
  type TrackerChangedPayload,
  type TrackerRecord,
  type TrackerRun,
  type TrackerRunStatus,
  type TrackerStatus,
} from "#protocol/api/tracker.ts";
import { readSession } from "../chat/records.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { missedAt, type Trigger } from "#protocol/automations/schedule.ts";

export interface TrackerRow {
  id: string;
  organization_id: string;
  user_id: string;
  workspace_id: string | null;
  agent_id: string | null;
  name: string;
  description: string;
  status: TrackerStatus;
  trigger_type: string;
  schedule_config: string;
  instructions: string;
  next_run_at: string | null;
  missed_count: number;
  last_missed_at: string | null;
  enabled_at: string | null;
  from_session_id: string | null;
  created_at: string;
  updated_at: string;
}

export interface RunRow {
  id: string;
  tracker_id: string;
  run_index: number;
  status: TrackerRunStatus;
  due_at: string | null;
  material: string | null;
  session_id: string | null;
  agent_run_id: string | null;
  waiting_since: string | null;
  report: string | null;
  error: string | null;
  error_class: string | null;
  is_fault: number;
  created_at: string;
  started_at: string | null;
  ended_at: string | null;
}

export const triggerOf = (row: Pick<TrackerRow, "trigger_type" | "schedule_config">): Trigger => ({
  type: row.trigger_type,
  config: JSON.parse(row.schedule_config),
});

export const findTracker = ({ db }: Pick<Backend, "db">, id: string) =>
  db.get<TrackerRow>`SELECT * FROM trackers WHERE id = ${id}`;

/** An automation of this person, in an organisation to which they belong; to all others it doesn't exist. */
export function ownTracker({ db }: Pick<Backend, "db">, userId: string, id: string): TrackerRow {
  const row = db.get<TrackerRow>`SELECT trackers.* FROM trackers JOIN members USING (organization_id, user_id)
    WHERE trackers.id = ${id} AND user_id = ${userId}`;
  if (!row) throw failure("NOT_FOUND");
  return row;
}

/** An automation's run that hasn't come to an end, be it at work or still to begin. */
export const activeRun = ({ db }: Pick<Backend, "db">, trackerId: string) =>
  db.get<RunRow>`SELECT * FROM tracker_runs
    WHERE tracker_id = ${trackerId} AND status IN ('pending', 'running', 'waiting_device')`;

/** The newest first. */
export const listRuns = ({ db }: Pick<Backend, "db">, trackerId: string, limit: number) =>
  db.all<RunRow>`SELECT * FROM tracker_runs WHERE tracker_id = ${trackerId}
    ORDER BY run_index DESC LIMIT ${limit}`;

export function recordOf(backend: Pick<Backend, "db">, row: TrackerRow): TrackerRecord {
  const { db } = backend;
  const counts = db.get<{ total: number; completed: number; failed: number }>`SELECT count(*) AS total,
    count(*) FILTER (WHERE status = 'completed') AS completed, count(*) FILTER (WHERE status = 'failed') AS failed
    FROM tracker_runs WHERE tracker_id = ${row.id}`!;
  const space = db.get<{ name: string }>`SELECT name FROM workspaces WHERE id = ${row.workspace_id}`;
  const [last] = listRuns(backend, row.id, 1);
  return {
    id: row.id,
    organization_id: row.organization_id,
    space_id: row.workspace_id,
    space_name: space?.name ?? null,
    workspace_id: row.workspace_id,
    agent_id: row.agent_id,
    name: row.name,
    description: row.description,
    status: row.status,
    trigger_type: row.trigger_type,
    schedule_config: {
      ...triggerOf(row).config,
      ...(row.missed_count > 0 && {
        _missed_count: row.missed_count,
        _last_missed_at: row.last_missed_at,
      }),
    },
    instructions: row.instructions,
    skill_key: "",
    execution_type: "agent",
    total_runs: counts.total,
    success_runs: counts.completed,
    fail_runs: counts.failed,
    has_active_run: activeRun(backend, row.id) !== undefined,
    last_run: last ? runOf(backend, last) : null,
    last_run_at: last?.created_at ?? null,
    next_run_at: row.next_run_at,
    created_at: row.created_at,
    updated_at: row.updated_at,
    edition: editionOf(row),
  };
}

/** A mark that changes with anything that people write in an automation's form. */
export function editionOf(row: TrackerRow): string {
  const { name, description, instructions, agent_id, workspace_id, trigger_type, schedule_config } = row;
  const written = [name, description, instructions, agent_id, workspace_id, trigger_type, schedule_config];
  return createHash("sha256").update(JSON.stringify(written)).digest("hex");
}

export function runOf(backend: Pick<Backend, "db">, row: RunRow): TrackerRun {
  const session = row.session_id ? readSession(backend, row.session_id) : null;
  return {
    run_id: row.id,
    index: row.run_index,
    status: row.status,
    is_waiting: row.status === "running" && row.waiting_since !== null,
    is_unread: session?.has_unread_reply ?? false,
    session_id: row.session_id,
    created_at: row.created_at,
    missed_at: missedAt(row.due_at, Date.parse(row.started_at ?? row.created_at)),
    started_at: row.started_at,
    ended_at: row.ended_at,
    report: row.report,
    error: row.error,
    error_class: row.error_class,
  };
}

/** What a run's state says of the automation's run. A device that slept only takes its word back later. */
export function statusOf(run: Pick<RunState, "status">): TrackerRunStatus {
  if (isActiveRun(run)) return "running";
  return run.status === "completed" || run.status === "cancelled" ? run.status : "failed";
}

export function tellChange(
  { db, events }: Pick<Backend, "db" | "events">,
  { id, organization_id, user_id, workspace_id }: TrackerRow,
  action: TrackerChangedPayload["action"],
): void {
  const payload = { organization_id, space_id: workspace_id ?? "", tracker_id: id, action };
  db.afterCommit(() =>
    events.publish({
      type: TRACKER_EVENT.CHANGED,
      payload,
      audience: { userId: user_id },
      organizationId: organization_id,
    }),
  );
}

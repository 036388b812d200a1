import { get, post, put, remove, withQuery } from "./path.ts";

/** Automations: what an agent does by itself, at its times. */
export const TRACKER = {
  LIST: get<TrackerPage, TrackerQuery>`/tracker/events`,
  CREATE: (organizationId: string, spaceId: string) =>
    withQuery(post<TrackerRecord, TrackerRequest>`/tracker/events`, {
      organization_id: organizationId,
      space_id: spaceId,
    }),
  DETAIL: (trackerId: string) => get<TrackerRecord>`/tracker/events/${trackerId}`,
  UPDATE: (trackerId: string) => put<TrackerRecord, TrackerRequest>`/tracker/events/${trackerId}`,
  /** Ends an automation. What its runs have left stays, as an archived one. */
  DELETE: (trackerId: string) => remove`/tracker/events/${trackerId}`,
  /** Deletes what an archived automation has left: its runs with their conversations, for good. */
  DELETE_HISTORY: (trackerId: string) => remove`/tracker/events/${trackerId}/history`,
  ACTIVATE: (trackerId: string) => post<TrackerRecord>`/tracker/events/${trackerId}/activate`,
  PAUSE: (trackerId: string) => post<TrackerRecord>`/tracker/events/${trackerId}/pause`,
  RESUME: (trackerId: string) => post<TrackerRecord>`/tracker/events/${trackerId}/resume`,
  TRIGGER: (trackerId: string) =>
    post<TrackerRun, { trigger_context?: Record<string, unknown> }>`/tracker/events/${trackerId}/trigger`,
  RUNS: (trackerId: string) => get<{ runs: TrackerRun[] }>`/tracker/events/${trackerId}/runs`,
  CANCEL_RUN: (trackerId: string, runId: string) =>
    post<TrackerRun>`/tracker/events/${trackerId}/runs/${runId}/cancel`,
} as const;

/** Told to the person whose automation has changed, also for each change of one of its runs. */
export const TRACKER_EVENT = { CHANGED: "tracker_changed" } as const;

export interface TrackerChangedPayload {
  organization_id: string;
  space_id: string;
  tracker_id: string;
  action: "created" | "updated" | "deleted" | "run";
}

export type TrackerStatus = "draft" | "active" | "paused" | "disabled" | "archived";
export type TrackerRunStatus =
  | "pending"
  | "running"
  | "waiting_device"
  | "completed"
  | "failed"
  | "cancelled";

export type TrackerQuery = {
  organization_id: string;
  space_id?: string;
  page?: number;
  page_size?: number;
};

export interface TrackerPage {
  events: TrackerRecord[];
  total: number;
  page: number;
  page_size: number;
  has_more: boolean;
}

export interface TrackerRecord {
  id: string;
  organization_id: string;
  space_id: string | null;
  space_name: string | null;
  workspace_id: string | null;
  agent_id: string | null;
  name: string;
  description: string;
  status: TrackerStatus;
  trigger_type: string;
  schedule_config: Record<string, unknown>;
  instructions: string;
  skill_key: string;
  execution_type: string;
  total_runs: number;
  success_runs: number;
  fail_runs: number;
  has_active_run: boolean;
  last_run: TrackerRun | null;
  last_run_at: string | null;
  next_run_at: string | null;
  created_at: string;
  updated_at: string;
  /** The automation's version: another one whenever somebody has edited it; its runs and switches don't change it. */
  edition: string;
}

/** An automation as somebody sets or changes it. What is missing stays as it is. */
export interface TrackerRequest {
  name?: string;
  description?: string;
  trigger_type?: string;
  trigger_config?: Record<string, unknown>;
  skill_params?: { instructions: string };
  agent_id?: string;
  workspace_id?: string;
  /** The edition that the person had before them: of another one nothing is overwritten ("VERSION_CONFLICT"). */
  expected_edition?: string;
  /** Whether a new automation is switched on at once. */
  activate_on_create?: boolean;
  /** The conversation in which it was made: what comes of it is told there, too. */
  from_session_id?: string;
  intent_snapshot?: Record<string, unknown>;
}

export interface TrackerRun {
  run_id: string;
  /** Counts the runs of an automation, from 1. */
  index: number;
  status: TrackerRunStatus;
  /** Whether the run's agent can't go on without the person. */
  is_waiting: boolean;
  /** Whether the run's answer is still unread. */
  is_unread: boolean;
  session_id: string | null;
  created_at: string;
  /** The time for which the run was planned, where nobody was there to begin it then. */
  missed_at: string | null;
  started_at: string | null;
  ended_at: string | null;
  /** The end of the run's last answer. */
  report: string | null;
  /** What the run's device said, where it didn't even begin. */
  error: string | null;
  /**
   * Why its agent failed, as runs say it; "INTERRUPTED" where Norvane ended under it, "UNANSWERED" where it was cancelled
   * since nobody came.
   */
  error_class: string | null;
}

/** The order to the device on which the workspace works. The same run may be ordered again: it begins once. */
export interface AutomationOrder {
  run_id: string;
  tracker_id: string;
  organization_id: string;
  /** The conversation that was made for this run. */
  session_id: string;
  workspace_id: string;
  workspace_name: string;
  working_dir: string | null;
  agent_id: string;
  instructions: string;
  /** When the run before this one began, and since when this one has waited for Norvane. */
  last_run_at?: string;
  missed_at?: string;
  /** What whoever began the run gives along. Nobody has confirmed these words. */
  material?: Record<string, unknown>;
}

export interface AutomationStarted {
  /** The run's id, as the agent's host names it. */
  agent_run_id: string;
}

export type AutomationStop = Pick<AutomationOrder, "organization_id" | "session_id" | "run_id">;

/** What the notice "tracker_run" in the person's bell is about. */
export interface TrackerNoticeMetadata {
  about: "completed" | "failed" | "waiting" | "unanswered" | "paused";
  tracker_id: string;
  tracker_name: string;
  session_id: string | null;
}

import type { ProfileRecord } from "./organization.ts";
import type { CommentPage, CommentQuery, CommentRecord, CreateCommentRequest } from "./comment.ts";
import { get, patch, post, remove } from "./path.ts";
import type { ContextItem, ResourceType } from "./resource.ts";

/**
 * The tasks of a project: one person takes each, has an agent work on it in their own workspace, and hands over what
 * came of it. Everybody in the project sees how far it is, nobody else the words of the work.
 */
export const PROJECT_TASK = {
  /** The project's, or with `inbox` only those that wait for whoever asks. */
  LIST: (projectId: string) =>
    get<{ tasks: ProjectTaskRecord[] }, { inbox?: boolean }>`/context/projects/${projectId}/tasks`,
  CREATE: (projectId: string) =>
    post<ProjectTaskRecord, CreateProjectTaskRequest>`/context/projects/${projectId}/tasks`,
  /** Creates a whole plan of tasks: all of them or none. */
  CREATE_ALL: (projectId: string) =>
    post<
      { tasks: ProjectTaskRecord[] },
      { tasks: readonly CreateProjectTaskRequest[] }
    >`/context/projects/${projectId}/tasks/all`,
  /** A task with its conversations, which lists leave out. */
  DETAIL: (projectId: string, taskId: string) =>
    get<ProjectTaskRecord>`/context/projects/${projectId}/tasks/${taskId}`,
  UPDATE: (projectId: string, taskId: string) =>
    patch<ProjectTaskRecord, UpdateProjectTaskRequest>`/context/projects/${projectId}/tasks/${taskId}`,
  /** Takes or refuses a task; asked by the person to whom it was given. */
  RESPOND: (projectId: string, taskId: string) =>
    post<
      ProjectTaskRecord,
      { accept: boolean; reason?: string }
    >`/context/projects/${projectId}/tasks/${taskId}/respond`,
  /**
   * Begins a run; asked by the responsible person, once agent and workspace are chosen. Makes a conversation there,
   * which `latest_run.chat_session_id` names; the run begins with the first message that the window sends to it.
   */
  START_RUN: (projectId: string, taskId: string) =>
    post<ProjectTaskRecord>`/context/projects/${projectId}/tasks/${taskId}/runs`,
  COMPLETE: (projectId: string, taskId: string) =>
    post<
      ProjectTaskRecord,
      CompleteProjectTaskRequest
    >`/context/projects/${projectId}/tasks/${taskId}/complete`,
  /** Whether the others see a result before the task is completed. */
  VISIBILITY: (projectId: string, taskId: string) =>
    post<
      ProjectTaskRecord,
      { result_visibility: ResultVisibility }
    >`/context/projects/${projectId}/tasks/${taskId}/visibility`,

  COMMENTS: (projectId: string, taskId: string) =>
    get<CommentPage, CommentQuery>`/context/projects/${projectId}/tasks/${taskId}/comments`,
  COMMENT: (projectId: string, taskId: string) =>
    post<CommentRecord, CreateCommentRequest>`/context/projects/${projectId}/tasks/${taskId}/comments`,
  DELETE_COMMENT: (projectId: string, taskId: string, commentId: string) =>
    remove`/context/projects/${projectId}/tasks/${taskId}/comments/${commentId}`,
  /** The task's events from the first to the last. */
  EVENTS: (projectId: string, taskId: string) =>
    get<{ events: ProjectTaskEvent[] }>`/context/projects/${projectId}/tasks/${taskId}/events`,

  /** What runs have made, by run, newest first. */
  DELIVERABLES: (projectId: string) =>
    get<
      { deliverables: ProjectDeliverable[] },
      { limit?: number; offset?: number }
    >`/context/projects/${projectId}/deliverables`,
} as const;

export const TASK_PRIORITIES = ["low", "medium", "high", "urgent"] as const;
export type TaskPriority = (typeof TASK_PRIORITIES)[number];

/** "blocked": the last run failed. "in_review": it ended, and its person hasn't yet said that this is the result. */
const TASK_WORK_STATUSES = ["todo", "in_progress", "in_review", "blocked", "done", "cancelled"] as const;
export type TaskWorkStatus = (typeof TASK_WORK_STATUSES)[number];

export type TaskAssignmentStatus = "pending" | "accepted" | "rejected";
export type ResultVisibility = "private" | "project_preview";

/** "preparing": its conversation stands and has no message yet. The first three are active. */
const TASK_RUN_STATUSES = ["preparing", "pending", "running", "completed", "failed", "cancelled"] as const;
export type TaskRunStatus = (typeof TASK_RUN_STATUSES)[number];

export interface ProjectTaskRecord {
  id: string;
  project_id: string;
  title: string;
  description: string;
  priority: TaskPriority;
  work_status: TaskWorkStatus;
  assignment_status: TaskAssignmentStatus;
  /** Why the person refused the task. */
  rejection_reason: string;
  responsible_user: TaskPerson;
  created_by: TaskPerson;
  selected_agent: { id: string; name: string } | null;
  /** The responsible person's own. `device_id` says where a run can be started; others don't learn it. */
  project_workspace: { id: string; name: string; device_id?: string } | null;
  latest_run: TaskRunRecord | null;
  /** The conversations in which agents worked on it, the newest first; only of a single task. */
  conversations?: TaskRunConversation[];
  /** Handed over when it was completed, as far as whoever asks may read it. */
  deliverables: TaskDeliverable[];
  /** What the task's person has said about the result when completing it. */
  result_summary: string;
  result_visibility: ResultVisibility;
  comment_count: number;
  /** The task's version, which rises with each change. */
  version: number;
  created_at: string;
  updated_at: string;
  completed_at: string | null;
}

type TaskPerson = Pick<ProfileRecord, "id" | "avatar"> & { name: string };

export interface TaskRunRecord {
  id: string;
  status: TaskRunStatus;
  /** The run's conversation; empty for all but the person whose agent it is. */
  chat_session_id: string;
  rerun_of_id: string | null;
  created_at: string;
  ended_at: string | null;
  /** Why the run failed, in words for everybody; empty unless it did. */
  safe_failure_reason: string;
  /** The beginning of the agent's last answer, as Markdown. Empty for those who don't see the result yet. */
  result_summary: string;
  result_items: TaskResultItem[];
}

export interface TaskRunConversation {
  /** The conversation; empty for those who may not open it. */
  session_id: string;
  run_id: string;
  kind: "preparation" | "execution";
  run_status: TaskRunStatus;
  rerun_of_id: string | null;
  title: string;
  is_active: boolean;
  created_at: string;
}

/** `id` is the entry's own in the lists of resources. */
export interface TaskResultItem {
  id: string;
  context_item_id: string;
  resource_type: ResourceType;
  item_type: ResourceType;
  resource_id: string;
  title: string;
  preview: string;
}

export type TaskDeliverable = Omit<TaskResultItem, "id" | "resource_type">;

export interface CreateProjectTaskRequest {
  title: string;
  description?: string;
  priority?: TaskPriority;
  /** A member who may take tasks; whoever makes it unless given. Who gives it to themselves has accepted it. */
  responsible_user_id?: string;
}

export interface UpdateProjectTaskRequest {
  title?: string;
  description?: string;
  priority?: TaskPriority;
  /** Who is to answer for the task; another person is asked anew. */
  responsible_user_id?: string;
  /** Ends it or takes it up again; what runs change they say themselves. */
  work_status?: "todo" | "cancelled";
  /** The agent for the task. This and the next are the responsible person's choice alone. */
  agent_id?: string | null;
  workspace_id?: string | null;
  /** The `version` that was read; another one is refused with VERSION_CONFLICT. */
  expected_version?: number;
}

export interface CompleteProjectTaskRequest {
  result_summary?: string;
  /** Entries of resources in the project, such as `latest_run.result_items`. */
  item_ids?: readonly string[];
}

export interface ProjectTaskEvent {
  id: string;
  event_type: ProjectTaskEventType;
  actor_id: string | null;
  actor_name: string;
  payload: Record<string, unknown>;
  created_at: string;
}

export type ProjectTaskEventType =
  | "created"
  | "updated"
  | "assigned"
  | "accepted"
  | "rejected"
  | "cancelled"
  | "reopened"
  | "execution_configured"
  | "run_prepared"
  | "run_started"
  | "run_completed"
  | "run_failed"
  | "result_visibility_changed"
  | "result_accepted";

export interface ProjectDeliverable {
  task_run_id: string;
  task_id: string;
  task_title: string;
  /** The beginning of the agent's last answer; empty for those who don't see it yet. */
  summary: string;
  /** The conversation; empty for all but the person whose agent it was. */
  chat_session_id: string;
  assets: ContextItem[];
  updated_at: string;
}

/** Told on the project's topic (`projectTopic`). */
export const PROJECT_TASK_EVENT = { INVALIDATED: "project_task_invalidated" } as const;

export type ProjectTaskInvalidatedPayload = { project_id: string; task_id: string; version: number };

export type ProjectTaskErrorCode =
  /** Only the person who took the task may do this. */
  | "NOT_RESPONSIBLE"
  /** The person to whom the task was given hasn't taken it yet. */
  | "TASK_NOT_ACCEPTED"
  /** The task can't begin, as its agent or workspace is still missing. */
  | "TASK_NOT_CONFIGURED"
  /** An agent works on the task right now. */
  | "TASK_RUN_ACTIVE"
  /** The task is done or cancelled: it is taken up again first. */
  | "TASK_CLOSED";

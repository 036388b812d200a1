import type { CallElsewhere, StreamBatch } from "../agent/elsewhere.ts";
import type { AgentMode, ModelParamOverrides } from "../agent/operations.ts";
import type { StoredMessage } from "../agent/messages.ts";
import type { LeftRecord, Rewind, RewindKeep, RewindRecord, RollbackState } from "../agent/timeline.ts";
import { get, post, put, remove } from "./path.ts";

/** Conversations with agents, below the API's base. The pages send these requests themselves. */
export const CHAT = {
  SESSIONS: get<SessionList, SessionQuery>`/chat/sessions`,
  CREATE: post<ChatSession, CreateSessionRequest>`/chat/sessions`,
  /** The newest sessions of every workspace of an organisation. */
  ALL_SESSIONS: get<SessionList, SessionQuery>`/chat/sessions/all`,
  /** Begins a session; answers the same one again for the same `draft_message_id`. */
  QUICK_START: post<ChatSession, CreateSessionRequest>`/chat/sessions/quick-start`,
  /** By the host: which of these the person still has, archived ones included. */
  STANDING: post<SessionIds, SessionIds>`/chat/sessions/standing`,
  SESSION: (sessionId: string) => get<ChatSession, Shared>`/chat/sessions/${sessionId}`,
  UPDATE: (sessionId: string) => put<ChatSession, UpdateSessionRequest>`/chat/sessions/${sessionId}`,
  DELETE: (sessionId: string) => remove`/chat/sessions/${sessionId}`,
  GENERATE_TITLE: (sessionId: string) =>
    post<TitleAnswer, TitleRequest>`/chat/sessions/${sessionId}/generate-title`,
  READ: (sessionId: string) => put<ReadAnswer, ReadPosition>`/chat/sessions/${sessionId}/read`,
  MESSAGES: (sessionId: string) =>
    get<MessagePage, MessageQuery & Shared>`/chat/sessions/${sessionId}/messages`,
  /** Has the device on which the session's agent works do something. Answers as `CallsElsewhere` says for each kind. */
  REMOTE: (sessionId: string) => post<unknown, CallElsewhere & Shared>`/chat/sessions/${sessionId}/remote`,
  /** The stream of a run, sent by the host that works, for a window on another device. */
  STREAM: (sessionId: string) => post<null, StreamBatch>`/chat/sessions/${sessionId}/stream`,
  /**
   * Asked by the host before it lets an agent work: refused with "RUNS_ELSEWHERE" while another device does. One that
   * begins by itself, or with what has waited, doesn't where its workspace has gone.
   */
  CLAIM: (sessionId: string) =>
    post<null, { run_id: string; begins_itself?: boolean }>`/chat/sessions/${sessionId}/claim`,
  /** What agents have left running on the workspace's device: commands, and subagents by their names. */
  LEFT_WORK: (workspaceId: string) => get<{ names: string[] }>`/chat/left-work/${workspaceId}`,
  /** Ends what runs have left at work in a workspace. Answers when it has ended. */
  END_LEFT_WORK: (workspaceId: string) => remove<{ names: string[] }>`/chat/left-work/${workspaceId}`,
  /** Takes the session over, so that nobody works in it any more, on whichever device it was. */
  TAKE_OVER: (sessionId: string) => post<null>`/chat/sessions/${sessionId}/take-over`,
  /** By the host: stores a message under its own id, as often as needed. */
  PUT_MESSAGE: (sessionId: string, messageId: string) =>
    put<MessageChangeAnswer, StoredMessage>`/chat/sessions/${sessionId}/messages/${messageId}`,
  /** A few messages around one, as words to read. */
  CONVERSATION_SEGMENT: (sessionId: string) =>
    get<
      ConversationSegment,
      { around_message_id: string; before?: number; after?: number }
    >`/chat/sessions/${sessionId}/conversation-segment`,
  /** Where an agent's run stands in the person's conversations. */
  AGENT_RUN: (runId: string) => get<AgentRunRecord>`/chat/agent-runs/${runId}`,
  /** Deletes a message that the person took back before anything came of it; asked by the host. */
  DELETE_MESSAGE: (sessionId: string, messageId: string) =>
    remove<MessageChangeAnswer>`/chat/sessions/${sessionId}/messages/${messageId}`,
  /** By the host: how far a run is. Told again from time to time, for the answer. */
  RUN_STATE: (sessionId: string) => put<RunStateAnswer, RunState>`/chat/sessions/${sessionId}/run-state`,
  PENDING_INTERACTIONS: (sessionId: string) =>
    get<{ interactions: PendingInteraction[] }, Shared>`/chat/sessions/${sessionId}/pending-interactions`,
  CONTEXT: (sessionId: string) => get<SessionContextPayload>`/chat/sessions/${sessionId}/context`,
  PUT_CONTEXT: (sessionId: string) =>
    put<SessionContextPayload, SessionContextPayload>`/chat/sessions/${sessionId}/context`,
  CLEAR_CONTEXT: (sessionId: string) => remove`/chat/sessions/${sessionId}/context`,
  MODEL: (sessionId: string) => put<SessionModel, ChangeModelRequest>`/chat/sessions/${sessionId}/model`,
  CONTEXT_TIER: (sessionId: string) =>
    put<SessionModel, { context_tier_id: string | null }>`/chat/sessions/${sessionId}/context-tier`,
  MODEL_PARAMS: (sessionId: string) =>
    put<
      SessionModel,
      { model_param_overrides: ModelParamOverrides | null }
    >`/chat/sessions/${sessionId}/model-params`,
  /** What was taken back in a conversation, the newest first. */
  REWINDS: (sessionId: string) => get<{ rewinds: Rewind[] }>`/chat/sessions/${sessionId}/rewinds`,
  /** By the host, once the files are back: hides the messages. The same id again gives the same answer. */
  REWIND: (sessionId: string) => post<RewindAnswer, RewindRequest>`/chat/sessions/${sessionId}/rewinds`,
  /** By the host, once the files are as before the rewind; by a window where it was of records alone. */
  UNDO_REWIND: (sessionId: string, rewindId: string) =>
    remove<RewindAnswer>`/chat/sessions/${sessionId}/rewinds/${rewindId}`,
  REWIND_IMPACT: (sessionId: string) =>
    get<RewindImpact, { message_id: string; keep: RewindKeep }>`/chat/sessions/${sessionId}/rewind-impact`,
  /** Tries once more what a rewind, or its undoing, could not do with the records. */
  RETRY_RECORDS: (sessionId: string) =>
    post<RetryRecordsAnswer, RetryRecordsRequest>`/chat/sessions/${sessionId}/rollback/resources`,
  /** What agents did to records goes back; words and files stay. */
  TAKE_BACK_RECORDS: (sessionId: string) =>
    post<TakeBackAnswer, TakeBackRequest>`/chat/sessions/${sessionId}/records/take-back`,
  FORK: (sessionId: string) => post<ChatSession, ForkRequest>`/chat/sessions/${sessionId}/fork`,
  /** Makes a fork a conversation like any other from now on. */
  UNFORK: (sessionId: string) => post<ChatSession>`/chat/sessions/${sessionId}/unfork`,
} as const;

export interface RewindRequest {
  /** The id of this going back, made by the host. */
  id: string;
  target_message_id: string;
  keep: RewindKeep;
  /** The revision of the session as the person saw it. */
  revision: number;
  /** Ids of the records that stay as they are. */
  leave: string[];
  /** Whether records go back, too; otherwise the conversation alone does. */
  records_too: boolean;
  reason: string;
  /** What the host did with the files. */
  restored: number;
  left: Rewind["left"];
}

export interface RewindAnswer {
  rewind: Rewind;
  revision: number;
}

export interface RewindImpact {
  revision: number;
  /** How many messages go. */
  messages: number;
  /** The first that goes; null when there is nothing to take back. */
  first_message_id: string | null;
  /** When the earliest message to go was written. */
  since: string | null;
  /** The runs whose work goes back. */
  run_ids: string[];
  /** Whether some of it was said in another conversation, of which this is a fork: there, work stays as it is. */
  has_copied?: boolean;
  /** The records that the person may change now. */
  records: RewindRecord[];
}

export interface RetryRecordsRequest {
  /** The one in force when absent. */
  rewind_id?: string;
}

export interface RetryRecordsAnswer {
  rewind: Rewind;
  rollback_state: RollbackState | null;
}

/**
 * Which changes of files to take back: those of this message's turn, or all that a rewind took back before it was
 * undone.
 */
export type TakeBackRequest = { message_id: string } | { rewind_id: string };

export interface TakeBackAnswer {
  /** What was taken back; null where nothing could go back. */
  rewind: Rewind | null;
  /** The records that stay as they are. */
  left: LeftRecord[];
}

export interface ForkRequest {
  /** The message at the end of whose turn the new conversation leaves the old one. */
  fork_anchor_message_id?: string;
}

export type SessionQuery = {
  organization_id?: string;
  space_id?: string;
  status?: ChatSession["status"];
  limit?: number;
  /** The sessions before this one, in the list's order. */
  before?: string;
  /** Whether to list what automations have begun; lists leave it out otherwise. */
  include_tracker_runs?: boolean;
};

interface SessionIds {
  session_ids: string[];
}

/** The share by which somebody reads a session of another person. */
type Shared = { share_id?: string };

export type SessionModel = Pick<
  ChatSession,
  "current_model_id" | "context_tier_id" | "model_param_overrides"
>;

export interface ChangeModelRequest {
  model_id: string;
  context_tier_id?: string;
  /** Settings for the model. Left out, the session keeps its own. */
  model_param_overrides?: ModelParamOverrides | null;
}

export interface ReadAnswer {
  read_state: SessionReadState;
  has_unread_reply: boolean;
}

export interface MessageChangeAnswer {
  /** The revision of the session, with this change in it. */
  revision: number;
  last_message_id: string | null;
}

/** An approval or question that nobody has answered yet, as its message keeps it. */
export interface PendingInteraction {
  kind: string;
  request_key: string;
  session_id: string;
  status: string;
  payload: Record<string, unknown>;
  message_id: string;
}

export interface ChatSession {
  id: string;
  title: string;
  title_is_default: boolean;
  title_generation_status?: "pending" | "done" | "failed" | null;
  last_message_preview?: string | null;
  status: "active" | "archived";
  is_pinned: boolean;
  organization_id: string;
  /** The space that lists the session: the workspace, or the project that it belongs to. */
  space_id: string;
  /** The workspace in which the session's agent works. */
  workspace_id?: string | null;
  project_id?: string | null;
  agent_id?: string | null;
  agent_mode?: AgentMode;
  current_model_id?: string | null;
  context_tier_id?: string | null;
  model_param_overrides?: ModelParamOverrides | null;
  execution_target?: string | null;
  target_device_id?: string | null;
  run_state?: RunState | null;
  read_state?: SessionReadState | null;
  has_unread_reply?: boolean;
  message_count?: number;
  last_message_at?: string | null;
  last_message_id?: string | null;
  /** Rises with every change of its messages. */
  revision?: number;
  created_at: string;
  /** The automation that has begun the session's run. */
  tracker_run?: TrackerRunMark | null;
  /** Whether an agent answers a group of people in the session. No list has it. */
  is_of_group?: boolean;
  /**
   * The run of a project's task on which an agent works in the session. Once that has ended, the task begins the next
   * one.
   */
  task_run?: TaskRunMark | null;
  /** Set when part of the conversation was taken back, and nothing was written since. */
  rollback_state?: RollbackState | null;
  forked_from_id?: string | null;
  fork_point_message_id?: string | null;
  fork_count?: number;
  /** The conversation with another program from which the session goes on. It lies on one device alone. */
  imported_from?: ImportedFrom | null;
}

export interface ImportedFrom {
  source: string;
  source_session_id: string;
  title: string;
  device_id: string;
}

export interface TaskRunMark {
  project_id: string;
  task_id: string;
  task_run_id: string;
}

export interface TrackerRunMark {
  tracker_id: string;
  tracker_name: string;
  run_index: number;
}

export const ACTIVE_RUN_STATUSES = ["queued", "running", "cancelling", "waiting_user", "paused"] as const;
export const ENDED_RUN_STATUSES = ["completed", "failed", "cancelled", "interrupted"] as const;
export type RunStatus = (typeof ACTIVE_RUN_STATUSES)[number] | (typeof ENDED_RUN_STATUSES)[number];

/** A session's latest run, as the host that runs it reports it and every device hears it. */
export interface RunState {
  run_id: string;
  /** Counts the session's runs. */
  sequence: number;
  /** Counts the changes of the run's state. */
  revision: number;
  status: RunStatus;
  queue_depth: number;
  state_changed_at: string;
  started_at?: string | null;
  ended_at?: string | null;
  stop_reason?: string | null;
  error_class?: string | null;
  waiting_interaction_id?: string | null;
}

/**
 * Whether a conversation is missing in all lists, because its person finds it where it was begun: at an automation, or
 * in a group.
 */
export const isOfNoList = ({ tracker_run, is_of_group }: ChatSession): boolean =>
  Boolean(tracker_run || is_of_group);

export const isActiveRun = ({ status }: Pick<RunState, "status">): boolean =>
  (ACTIVE_RUN_STATUSES as readonly string[]).includes(status);

/** Whether the first tells later news. Two devices may count on from the same run: then the later word holds. */
export function isNewerRunState(state: RunState, known: RunState): boolean {
  const [next, last] =
    state.run_id === known.run_id ? [state.revision, known.revision] : [state.sequence, known.sequence];
  return next === last ? state.state_changed_at > known.state_changed_at : next > last;
}

/** What the host's report met with. */
export interface RunStateAnswer {
  /** The one that holds now; another one when the host was silent for so long that its runs were written off. */
  run_state: RunState;
  /** The session's state. An agent works only where its person sees it. */
  status: ChatSession["status"];
  /** Whether the person has gone on with the session on another device: then this run is over. */
  is_taken_over?: boolean;
}

/** Up to which run's answer the person has read, also which end of it. */
export interface ReadPosition {
  run_sequence: number;
  terminal_revision: number;
}

/**
 * How far a session has been read. It arrives from lists, single fetches and live updates in any order: positions
 * only ever move forward, whichever answer comes last. The last three are all null, or all known.
 */
export interface SessionReadState {
  last_read_run_sequence: number;
  last_read_terminal_revision: number;
  read_at: string | null;
  latest_completed_run_id: string | null;
  latest_completed_run_sequence: number | null;
  latest_completed_terminal_revision: number | null;
}

export interface SessionList {
  sessions: ChatSession[];
  tracker_run_count?: number;
  excluded_agent_mention_session_ids?: string[];
}

export interface CreateSessionRequest {
  organization_id: string;
  agent_id?: string | null;
  model_id?: string | null;
  /** The workspace of the session; a project's id stands for the person's own workspace in it. */
  workspace_id?: string | null;
  project_id?: string | null;
  target_device_id?: string | null;
  /** The id of the draft that becomes this session. */
  draft_message_id?: string;
  /** Where the conversation comes from; gives the session its name, too. */
  imported_from?: ImportedFrom;
}

export interface UpdateSessionRequest {
  title?: string;
  status?: ChatSession["status"];
  agent_id?: string;
  agent_mode?: AgentMode;
  is_pinned?: boolean;
}

/** A page of messages, oldest first. Without a place it is the newest one. */
export type MessageQuery = {
  limit?: number;
  /** The messages before this one, around it, or from this number on. */
  before?: string;
  around?: string;
  offset?: number;
};

export interface MessagePage {
  messages: StoredMessage[];
  /** Whether older messages exist. */
  has_more: boolean;
  total: number;
  /** Whether this installation offers models that cost credits, so that messages say how many. */
  show_per_message_cost?: boolean;
}

export interface ConversationSegment {
  messages: {
    id: string;
    role: string;
    content: string;
    content_truncated: boolean;
    created_at: string;
    is_anchor: boolean;
  }[];
  has_more_before: boolean;
  has_more_after: boolean;
  session_archived: boolean;
}

export interface AgentRunRecord {
  session_id: string;
  assistant_message_id: string | null;
  user_message_id: string | null;
  /** Whether the conversation went back to before this run. */
  is_reverted_out: boolean;
  revert_message_id: string | null;
  space_id: string;
  organization_id: string;
}

export interface TitleRequest {
  user_message: string;
  force?: boolean;
  modelId?: string;
}

export interface TitleAnswer {
  accepted: boolean;
  reason?: string;
}

/** Whom the person has chosen to help in a conversation. */
interface GroupRuntime {
  is_active: boolean;
  /** The members by the ids of agents, and of the workspace's own subagents. */
  roles: { template_id: string; enabled: boolean }[];
}

/** Where the person is, for the agent; each time as a whole. Keys of the open app's own stand beside these. */
export interface SessionContextPayload {
  /** Stays until it is given anew: windows tell the rest with every step of the person. */
  group_runtime?: GroupRuntime;
  current_space_id?: string | null;
  current_project_id?: string | null;
  workspace_mode?: string | null;
  current_app_type?: string | null;
  userTimeZone?: string | null;
  open_tabs?: unknown[];
  [key: string]: unknown;
}

/** What the gateway tells of sessions. */
export interface ChatGatewayEvents {
  "chat.session.run_state.updated": {
    session_id: string;
    run_state: RunState;
    /** Whether an automation has begun the run, and tells of it. */
    is_automated?: boolean;
  };
  /**
   * Messages have changed: the session has this revision from now on. A colleague may have changed the words of one
   * message.
   */
  "chat.session.messages_updated": { session_id: string; revision: number; edited_message_id?: string };
  /** Messages have gone or come back, on whichever device that was asked for. */
  "chat.session.rewound": {
    session_id: string;
    target_message_id: string;
    keep: RewindKeep;
    is_undone: boolean;
  };
  /** What the session's agent does on another device, for whoever subscribes the session. */
  "chat.session.stream": StreamBatch & { session_id: string };
  "chat.session.title_updated": { session_id: string; title: string; title_is_default: boolean };
  "chat.session.model_updated": {
    session_id: string;
    current_model_id: string | null;
    context_tier_id: string | null;
    model_param_overrides: ModelParamOverrides | null;
  };
  "chat.session.changed": { session_id: string; space_id: string; action: "created" | "updated" | "deleted" };
}

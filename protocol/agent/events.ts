import type { CompactionStats } from "./compaction.ts";
import type {
  AccessBarrierRequest,
  ApprovalRequest,
  ChoiceRequest,
  ConfirmationRequest,
  FormRequest,
  ModeSwitchRequest,
} from "./interactions.ts";
import type {
  ContentBlock,
  MessageErrorInfo,
  MessageKind,
  MessageRole,
  StoredMessage,
  TokenUsage,
} from "./messages.ts";
import type { ApprovalMode } from "./operations.ts";
import type { SubagentEvents } from "./subagents.ts";
import type { TurnSummary } from "./timeline.ts";

/** What the host's engine tells the windows that watch a session: exactly one of the four. */
export type EngineStreamMessage = { sessionId: string } & (
  | { event: AgentStreamEvent }
  /** The last word of a run. */
  | { terminal: { reason: "completed" | "errored" | "aborted"; error?: string } }
  /** The run is still at work, or waits for a person. */
  | { heartbeat: true }
  /** Events for this window were lost: it loads the session's messages anew. */
  | { control: "seq-gap" }
);

/**
 * The events that the host's engine sends, by type. The pages know further ones (see the table above), so they
 * read an incoming event as an `AgentStreamEvent` and check what they use of it.
 */
export interface EngineEvents extends SubagentEvents {
  "agent.stream.run_sync": RunSync;
  "agent.stream.user": {
    message: StoredMessage;
    message_ids: { server_id: string; client_event_id: string }[];
  };
  "agent.stream.lifecycle": {
    phase: "start" | "end" | "error" | "terminated";
    run_id: string;
    /** When it began, in milliseconds, like `ended_at`. */
    started_at?: number;
    ended_at?: number;
    duration_ms?: number;
  };
  "agent.stream.message_start": ContentEvent & {
    role: MessageRole;
    model_id?: string;
    model_name?: string;
    /** ISO 8601. */
    started_at?: string;
    agent_id?: string;
    run_id?: string;
    subagent_run_id?: string;
    message_kind?: MessageKind;
  };
  "agent.stream.content_block_start": ContentEvent & {
    index: number;
    block_id: string;
    arrival_seq: number;
    block: ContentBlock;
  };
  "agent.stream.content_block_delta": ContentEvent & { index: number; delta: BlockDelta };
  "agent.stream.content_block_stop": ContentEvent & { index: number };
  "agent.stream.message_delta": ContentEvent & {
    delta: { stop_reason?: string; stop_sequence?: string };
    usage?: TokenUsage;
  };
  "agent.stream.message_stop": ContentEvent & {
    persisted_id?: string;
    block_id_overrides?: Record<string, string>;
    error_info?: MessageErrorInfo;
  };
  "agent.stream.message_committed": {
    message_id: string;
    server_id: string;
    role: MessageRole;
    message_kind?: MessageKind;
    run_id?: string;
  };
  /** The person took a message back: it is gone, and what was answered to it. */
  "agent.stream.rollback": { message_ids: string[] };
  /** A rewind was undone: messages have come back, so the list is loaded anew. */
  "agent.stream.unrevert": { rewind_id: string };
  /** What a turn did to files is known, and kept. */
  "agent.stream.checkpoint_success": { message_id: string; diff_summary: TurnSummary };
  "agent.stream.done": RunResult;
  "agent.stream.model_retry": ModelRetry;
  "agent.stream.system_notice": ToolNotice | ToolProgressNotice;
  "agent.stream.approval_requested": ApprovalRequest;
  "agent.stream.approval_resolved": { batch_id: string };
  /** Chosen on another device: this one's windows would else set free again what was bound there. */
  "agent.stream.approval_mode": { mode: ApprovalMode };
  "agent.stream.ask_user_required": ChoiceRequest;
  "agent.stream.ask_form_required": FormRequest;
  "agent.stream.request_approval_required": ConfirmationRequest;
  "agent.stream.access_barrier_required": AccessBarrierRequest;
  "agent.stream.mode_switch_proposal": ModeSwitchRequest;
  "agent.stream.single_hitl_resolved": { request_id: string };
  "agent.stream.compaction": CompactionNotice;
  "agent.stream.capability": CapabilityNotice;
  /** A turn waits behind the one under way, or for somebody to send it. */
  "agent.stream.message_queued": { run_id: string; queue_position: number; message: StoredMessage };
  /** A waiting message won't be sent. */
  "agent.stream.message_dequeued": { run_id: string };
  "agent.stream.background_commands": BackgroundCommands;
}

export type EngineEvent = {
  [Type in keyof EngineEvents]: { type: Type; payload: EngineEvents[Type]; event_id?: string };
}[keyof EngineEvents];

/** An event as a window receives it. */
export interface AgentStreamEvent {
  type: string;
  payload: Record<string, unknown>;
  event_id?: string;
}

/** The fields of every event that builds up a message. */
export interface ContentEvent {
  message_id: string;
  /** Grows over the whole session; a page drops what is not above a message's last number. */
  _seq: number;
  trace_id: string;
  protocol_version: "v2";
  min_compatible_version: "v2";
  thread_id: string;
}

export type BlockDelta =
  | { type: "text_delta"; text: string }
  | { type: "thinking_delta"; thinking: string }
  | { type: "signature_delta"; signature: string }
  | { type: "input_json_delta"; partial_json: string }
  | { type: "citations_delta"; citation: unknown };

/** The model's service gave no whole answer, and is asked again by itself. */
export interface ModelRetry {
  run_id: string;
  /** The answer that had begun; what the next try says takes its place. */
  message_id?: string;
  /** "rate": the service has too much to do · "broke_off": its answer ended in the middle. */
  reason: "rate" | "service" | "network" | "stalled" | "broke_off";
  /** When the next try of the request comes, in milliseconds since 1970. */
  next_try_at: number;
  attempt: number;
}

/** Which run a session is at, and what waits behind it. */
export interface RunSync {
  session_id: string;
  run_id: string | null;
  status: "queued" | "running" | "completed";
  /** Grows from message to message, also over restarts of the host. */
  seq: number;
  queued_run_ids: string[];
}

export interface RunResult {
  run_id: string;
  message_id?: string;
  trace_id: string;
  usage?: TokenUsage;
  /** The run failed; the other fields say how. */
  error?: true;
  error_class?: RunErrorClass;
  error_message?: string;
  error_category?: RunErrorCategory;
  suggested_action?: string;
  error_extras?: Record<string, unknown>;
}

export type RunErrorClass =
  | "ABORT"
  | "AUTH_ERROR"
  | "NETWORK_ERROR"
  | "RATE_LIMITED"
  | "LLM_PROVIDER_ERROR"
  | "SERVER_ERROR"
  | "TOOL_ERROR"
  | "PERMISSION_DENIED"
  | "INTERNAL"
  | "LLM_ERROR"
  | "LLM_BILLING_ERROR"
  /** The organisation doesn't let the person use more now. */
  | "USAGE_LIMIT"
  | "LLM_REQUEST_FORMAT"
  | "LLM_REASONING_OUTPUT_LIMIT"
  | "LLM_OUTPUT_CONTINUATION_LIMIT"
  | "LLM_DOCUMENT_LIMIT"
  | "LLM_CAPABILITY_GATE";

export type RunErrorCategory =
  | "auth"
  | "network"
  | "timeout"
  | "stream_stalled"
  | "rate_limit"
  | "provider_overloaded"
  | "upstream_error"
  | "server_error"
  | "tool_error"
  | "permission"
  | "internal"
  | "aborted";

/** A tool call begins or ends. */
export interface ToolNotice {
  notice_type: "tool_started" | "tool_completed" | "tool_failed";
  tool_name: string;
  tool_call_id: string;
  run_id: string;
  input?: Record<string, unknown>;
  output?: unknown;
  /** Why the agent uses the tool, in its own words. */
  intent?: string;
  error_message?: string;
  error_kind?: string;
  deny_code?: string;
  duration_ms?: number;
}

/** What a running command has printed so far; every half second at most. */
export interface ToolProgressNotice {
  notice_type: "tool_progress";
  tool_name: string;
  tool_call_id: string;
  /** The last 8 kB. */
  stdout: string;
  output_bytes: number;
  truncated: boolean;
  /** When it was taken, in milliseconds. */
  captured_at: number;
  session_id?: string;
  pid?: number;
  output_file?: string;
  command?: string;
  /** Whether the tool has not begun: its folder's files are kept first, which takes a while. */
  keeps_files?: boolean;
}

/** All that goes on in the background of a conversation, each time that it changes. */
export interface BackgroundCommands {
  commands: BackgroundCommand[];
  /** The addresses where the person opens what the commands serve. */
  addresses: string[];
}

/** A command that goes on after its call was answered, until it ends or somebody ends it. */
export interface BackgroundCommand {
  /** The id under which the command is read, shown and stopped. */
  terminal_id: string;
  command: string;
}

/** What the model reads of the conversation gets shorter. */
export interface CompactionNotice {
  phase: "start" | "end";
  /** How it went. At the end, "failed" says that nothing has changed. */
  mode: string;
  stats?: CompactionStats;
  /** The summary that takes the place of older messages; its `metadata` is a `CondensedInto`. */
  message?: StoredMessage;
}

/** The run's model can't do something that the conversation needs. */
export interface CapabilityNotice {
  kind: "downgrade" | "warning";
  feature: "function_calling" | "vision" | "documents" | "context_window" | "thinking";
  /** How many the server holds, where that is too few for work with files. */
  tokens?: number;
  /** What the model gets instead. */
  fallback_to: string;
  message: string;
  /** The model's id. */
  model: string;
  model_name: string;
}

/** The thread under which a session's events and questions run. */
export const threadOf = (sessionId: string) => `chat-session-${sessionId}`;

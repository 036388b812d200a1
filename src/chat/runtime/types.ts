/**
 * What the chat's rooms hand to each other. What pages, host and backend share lies in protocol/agent and
 * protocol/api/chat.ts; this is what only the pages know.
 */
import type { DecisionReason, ApprovalScope } from "#protocol/agent/decisionReason.ts";
import type { CapabilityNotice } from "#protocol/agent/events.ts";
import type { ApprovalAction, ChoiceQuestion, RiskLevel } from "#protocol/agent/interactions.ts";
import type {
  ContentBlock,
  PartialReason,
  StoredMessage,
  ToolPresentation,
} from "#protocol/agent/messages.ts";
import type { AgentMode, Asker, ModelParamOverrides } from "#protocol/agent/operations.ts";
import type { RunState } from "#protocol/api/chat.ts";

/** A message as the window holds it. */
export interface ChatMessage extends StoredMessage {
  /** How the person's own message gets on, on its way to the agent. */
  sendStatus?: "sending" | "sent" | "failed";
  /** The blocks as streamed or converted. */
  blocks?: readonly ContentBlockEntry[];
}

/** One block of a message while it grows, and after. */
export interface ContentBlockEntry {
  /** The block's place in the message. */
  index: number;
  block_id: string;
  block: ContentBlock;
  /** Whether no more of the block will come. */
  finalized: boolean;
  /** Whether the block was cut off; the reason says why. */
  partial: boolean;
  partialReason?: PartialReason;
  /** When it began, in milliseconds; of thinking and tool calls alone. */
  startedAt?: number;
  stoppedAt?: number;
  /** A tool's arguments as far as they have come. */
  pendingInputJson?: string;
}

/** A message that is coming in. */
export interface OpenMessage {
  /** The message as it will stand on the timeline, without its blocks. */
  message: ChatMessage;
  blocks: readonly ContentBlockEntry[];
  /** What the message said before the connection to its model broke and it began anew. */
  broken?: readonly ContentBlockEntry[];
  /** The number of the last event that was seen. */
  lastSeq: number;
}

/** What is known of one tool call, from its start to its end. */
export interface ToolEvent {
  /** The tool call's id. */
  id: string;
  toolName: string;
  phase: "start" | "end" | "error";
  runId?: string;
  input?: unknown;
  /** Why the agent uses the tool, in its own words. */
  intent?: string;
  presentation?: ToolPresentation;
  output?: unknown;
  error?: string | null;
  errorKind?: string;
  startedAt?: number;
  timestamp?: number;
  durationMs?: number;
  /** How far the tool has come, only while it runs. */
  progress?: ToolProgress;
}

interface ToolProgress {
  stdout: string;
  outputBytes: number;
  truncated: boolean;
  capturedAt: number;
  sessionId?: string;
  pid?: number;
  outputFile?: string;
  command?: string;
  keepsFiles?: boolean;
}

/** What every source says of a session's run, made into one: `busy` is the only "is it running". */
export interface RunProjection {
  source: "server-event" | "server-snapshot" | "runtime-sync" | "reconcile";
  lastSyncAt: number;
  /** Whether the server's view has been seen, also when it knew of no run. */
  hasServerSnapshot: boolean;
  /** The newest that the server told. */
  authoritativeRunState: RunState | null;
  /** What this computer's engine says of the run, as long as it counts more than the server's word. */
  localStatus: "queued" | "running" | "completed" | null;
  localRunId: string | null;
  queuedRunIds: readonly string[];
  runtimeBusy: boolean | null;
  runtimeSyncSeq: number;
  busy: boolean;
}

/** How far a turn is, for labels alone. */
export interface RunPhase {
  phase: "idle" | "planning" | "tool_calls" | "done" | "error" | "cancelled";
  completedToolCalls: number;
  /** When the run began, in milliseconds. */
  startedAt: number | null;
  endedAt: number | null;
  lastError?: string;
}

/** A batch of actions that waits for the person's word. */
export interface PendingApproval {
  sessionId: string;
  batchId: string;
  actionRequests: ApprovalActionRequest[];
  message?: string;
  /** When the question runs out, in milliseconds. */
  expiresAt?: number;
  /** Why the last answer didn't arrive. */
  submitError?: string;
}

export interface ApprovalActionRequest {
  request_id: string;
  tool_call_id: string;
  tool_name: string;
  arguments: Record<string, unknown>;
  description?: string;
  lost_paths?: string[];
  opens?: string[];
  replaces?: ApprovalAction["replaces"];
  lacks?: ApprovalAction["lacks"];
  decision_reason?: DecisionReason;
  user_visible_reason?: string;
  allowed_scopes?: ApprovalScope[];
  risk_level?: RiskLevel;
  workspace_zone?: "inside" | "outside";
  /** The folder that an approval may open to the agent besides. */
  addable_folder?: string;
  asked_by?: ApprovalAction["asked_by"];
  subagent_context?: { label: string; parentToolCallId?: string };
}

/** A question of the agent that waits for its answer. */
export type PendingAskUser = PendingAskUserBase &
  (
    | { kind: "choice"; questions: ChoiceQuestion[] }
    | {
        kind: "form";
        fields: Record<string, unknown>[];
        addons?: Record<string, unknown>[];
        formMode: "fields" | "text_fallback";
      }
    | { kind: "approval"; rationale: string; riskLevel: RiskLevel; details?: unknown }
    /** The agent wants to go on in another mode. */
    | { kind: "mode_switch"; targetMode: AgentMode; fromMode: AgentMode; reason: string }
  );

interface PendingAskUserBase {
  sessionId: string;
  interruptId: string;
  toolCallId: string;
  /** "soft": sending a new message instead skips the question. */
  blockingPolicy: string;
  title?: string;
  message?: string;
  submitLabel?: string;
  declineLabel?: string;
  expiresAt?: number;
  accessBarrierMeta?: AccessBarrier;
  /** Why the last answer didn't arrive. */
  submitError?: string;
}

/** Where on the web an agent could not go on. */
export interface AccessBarrier {
  url?: string;
  tabId?: string;
  domain: string;
  kind: string;
}

/** Something that the session's model can't do. */
export interface CapabilityBanner extends CapabilityNotice {
  /** Whether the person has read the notice: it stays away until another model is chosen. */
  isDismissed?: boolean;
}

/** A file or picture that goes with the next message. */
export interface ChatAttachment {
  id: string;
  /** The bytes to upload; absent when they are stored already, and this window never had them. */
  file?: File;
  filename: string;
  mimeType: string;
  size: number;
  type?: "image" | "video" | "file" | (string & {});
  status: "pending" | "uploading" | "ready" | "error";
  /** How much of the file is uploaded, from 0 to 1. */
  uploadProgress?: number;
  error?: string;
  fileId?: string;
  remoteUrl?: string;
}

/** Something of the workbench that the person points the agent to. */
export interface ComposerContextRef {
  id: string;
  type: string;
  resourceId: string;
  label: string;
  spaceId?: string;
  spaceName?: string;
  tabType?: string;
  preview?: string;
  meta?: Record<string, unknown>;
}

/** A message that another one answers, and how it begins. */
export interface ReplyTarget {
  messageId: string;
  preview: string;
}

/** Where a turn is run: by this computer's engine, by another device, or nowhere. */
export type SendRoute = "runtime" | "gateway" | "unavailable";

/** What goes to an agent in one piece, from a person or in their name. */
export interface Turn {
  message: string;
  attachments?: readonly ChatAttachment[];
  contextBlocks?: readonly ContentBlock[];
  /** The id of a message that is sent once more: whoever has it already doesn't get it twice. */
  existingClientMessageId?: string;
  replyTo?: ReplyTarget;
  /** What the bubble shows in place of the message. */
  displayMessage?: string;
  triggeredBy?: string;
  /** The one whose words these are, where they aren't the person's. */
  asker?: Asker;
  /** The conversation goes on in this mode once the agent has the message. */
  agentMode?: AgentMode;
  /** The id of the message in whose place this one goes. */
  rewrites?: string;
}

/** What stopped a message was told to the person; it is still its sender's. */
export type SendResult = { accepted: true } | { accepted: false; reason: string };

/** A message that waits behind the running turn. */
export interface HostPendingSend {
  runId: string;
  sessionId: string;
  userMessage: ChatMessage;
}

/** The new task of a space, before its first message makes a session of it. */
export interface DraftMessage {
  draftMessageId: string;
  draftScopeKey: string;
  agentId?: string;
  mode?: AgentMode;
  modelId?: string;
  contextTierId?: string;
  modelParamOverrides?: ModelParamOverrides;
  /** The draft's version, which rises with every change. */
  revision: number;
  organizationId?: string;
  executionWorkspaceId?: string;
  projectId?: string;
}

import type { Asker } from "./operations.ts";
import type { TurnSummary } from "./timeline.ts";

/**
 * A message of a chat session, as the pages, the host's engine and the backend all hold it. Field names are the
 * backend's, so that a stored message, one that is being streamed and one that was just typed have one shape.
 *
 * Whoever makes a message makes its id (a UUID), and every side keeps it: nothing is renamed later.
 */
export interface StoredMessage {
  id: string;
  role: MessageRole;
  /** ISO 8601. */
  created_at: string;
  /** The plain text; empty while an answer's blocks are still streaming. */
  content?: string;
  content_blocks_json?: ContentBlock[];
  attachments_json?: MessageAttachment[];
  /** The kind of the message; absent means "llm". */
  message_kind?: MessageKind;
  intent?: string;
  model_id?: string;
  agent_id?: string;
  agent_name?: string;
  agent_avatar?: string;
  /** Who wrote a message of role "user". */
  sender_user_id?: string;
  sender_display_name?: string;
  agent_run_id?: string;
  /** The subagent in whose own transcript the message stands, if it does. */
  subagent_run_id?: string;
  stop_reason?: string;
  error_code?: string;
  error_info_json?: MessageErrorInfo;
  usage_json?: TokenUsage;
  text_summary?: string;
  client_event_id?: string;
  checkpoint_hash?: string;
  checkpoint_record?: Record<string, unknown>;
  /** What the turn did to files; on its last answer, if it changed some. */
  diff_summary?: TurnSummary;
  reply_to_message_id?: string;
  reply_to_preview?: string;
  metadata?: MessageMetadata;
}

export type MessageRole = "user" | "assistant" | "system";

export type MessageKind =
  | "llm"
  /** The answer of a tool, drawn as a small message of its own. */
  | "tool_artifact"
  /** Stands for the error that ended a run. */
  | "error_envelope"
  /** The stored fact of an approval or a question; `metadata.hitl` says which. */
  | "hitl_interaction"
  /** What older context was condensed to; `metadata.compacted_up_to_message_id` says how far. */
  | "compaction_summary";

/** A block of a message. The named types have the fields that all sides read; others pass through untouched. */
export type ContentBlock =
  | TextBlock
  | ThinkingBlock
  | ToolUseBlock
  | ToolResultBlock
  | RichContentBlock
  | OtherBlock;

interface NamedBlocks {
  text: TextBlock;
  thinking: ThinkingBlock;
  tool_use: ToolUseBlock;
  tool_result: ToolResultBlock;
  norvane_rich_content: RichContentBlock;
}

/** Narrows to one of the named types. The compiler can't by itself, because a block may have any other type, too. */
export const isBlock = <Type extends keyof NamedBlocks>(
  block: ContentBlock,
  type: Type,
): block is NamedBlocks[Type] => block.type === type;

interface BlockBase {
  block_id?: string;
  /** Orders the blocks of a turn across its messages by when they arrived: milliseconds × 1000 + a counter. */
  arrival_seq?: number;
  /** What the model's service wants to see again with the block, such as a signature. Only host and backend hold it. */
  provider_metadata?: Record<string, unknown>;
}

export interface TextBlock extends BlockBase {
  type: "text";
  text: string;
}

export interface ThinkingBlock extends BlockBase {
  type: "thinking";
  thinking: string;
  signature?: string;
}

export interface ToolUseBlock extends BlockBase {
  type: "tool_use";
  id: string;
  name: string;
  input: Record<string, unknown>;
  /** The model's arguments could not be read, or were cut off: `input` holds what there is of them, for people. */
  input_parse_error?: string;
}

export interface ToolResultBlock extends BlockBase {
  type: "tool_result";
  tool_use_id: string;
  /** The result's envelope as JSON text. */
  content: string;
  is_error: boolean;
  presentation?: ToolPresentation;
  /** What the model is told: in few words, once the result is old or where people are shown far more. */
  model_text?: string;
}

/** Tells a tool's card more than the model is told. */
export interface ToolPresentation {
  kind: string;
  data: Record<string, unknown>;
}

export interface RichContentBlock extends BlockBase {
  type: "norvane_rich_content";
  kind: string;
  summary: string;
  group_id?: string;
  payload: Record<string, unknown>;
}

/** Pictures, files, references to context, presets, and whatever a newer version adds. */
export interface OtherBlock extends BlockBase {
  type: OtherBlockType;
  [field: string]: unknown;
}

type OtherBlockType =
  | "redacted_thinking"
  | "server_tool_use"
  | "mcp_tool_use"
  | "image"
  | "document"
  | "file"
  | "video"
  | "source_ref"
  | "conversation_reference"
  | "composer_preset"
  | "norvane_composer_preset"
  | (string & {});

export interface MessageAttachment {
  /** The kind of the file: "image", "video" or "file". */
  type: string;
  filename: string;
  mime_type: string;
  size: number;
  file_id?: string;
  url?: string;
  preview_url?: string;
}

export interface MessageErrorInfo {
  error_class?: string;
  error_message?: string;
  category?: string;
  suggested_action?: string;
  partial_reason?: PartialReason;
  aborted?: boolean;
  error_extras?: Record<string, unknown>;
}

/**
 * Why a run failed, where its class says too little or the host has put it into words itself. Stands in `error_extras` as
 * `reason`; the windows have their own words for each, in the person's language.
 */
export type RunErrorReason =
  | "broke_off"
  /** The run ended because this computer was offline, or the backend away. */
  | "no_connection"
  | "no_answer"
  | "too_long"
  | "withheld"
  | "model_gone"
  | "no_model"
  | "disk_full"
  | "many_steps"
  | "many_credits"
  /** The agent did the same again and again, to no avail. */
  | "stuck"
  /** The person has used up their budget in the organisation. */
  | "monthly_limit"
  | "daily_limit"
  | "no_credits"
  /** The organisation has switched models off. */
  | "service_off";

/** Why a block or a message was cut off. */
export type PartialReason =
  /** The person or the system stopped the run. */
  | "aborted"
  /** The stream broke or ended in an error. */
  | "stream_interrupted"
  /** The message stopped while the block was still open, and nothing else is known. */
  | "message_stop_fallback";

/** The tokens of a call or a turn; `last_…` are those of its last model call alone. */
export interface TokenUsage {
  input_tokens?: number;
  output_tokens?: number;
  cache_read_input_tokens?: number;
  cache_creation_input_tokens?: number;
  reasoning_tokens?: number;
  last_input_tokens?: number;
  last_cache_read_input_tokens?: number;
  last_cache_creation_input_tokens?: number;
  cost_usd?: number;
}

/** Free keys; those that more than one side reads are named here. */
interface MessageMetadata {
  client_message_id?: string;
  /** The id of the other copy, when two copies of a message were merged. */
  message_id?: string;
  triggered_by?: string;
  /** The one whose words these are, where the person hasn't written them. */
  asker?: Asker;
  source?: string;
  raw_text?: string;
  hitl?: StoredInteraction;
  kind?: string;
  system_fact?: string;
  compacted_up_to_message_id?: string;
  aborted?: boolean;
  /** Nobody has asked for it just now: `tracker_run` says what came of an automation that was made here. */
  proactive_report?: boolean;
  tracker_run?: BroughtReport;
  [key: string]: unknown;
}

/** A report that an agent brings by itself, from a conversation of its own. */
export interface BroughtReport {
  tracker_id: string;
  tracker_name: string;
  session_id: string | null;
  has_failed: boolean;
}

/** The report in a message; nothing for what was said in the conversation itself. */
export const reportIn = ({ metadata }: Pick<StoredMessage, "metadata">): BroughtReport | undefined =>
  metadata?.proactive_report ? metadata.tracker_run : undefined;

/** Whether a message only has the agent go on with what it was asked before. */
export const goesOn = (triggeredBy: string | undefined): boolean =>
  triggeredBy === "push-notification" || triggeredBy === CONTINUATION;

/**
 * Stands among the messages, though nobody has said it: it tells the agent something, or has it go on. People neither find
 * it nor read it as anybody's words.
 */
export const isNobodysWord = ({ role, metadata = {} }: Pick<StoredMessage, "role" | "metadata">): boolean =>
  role !== "assistant" &&
  (goesOn(metadata.triggered_by) ||
    metadata.source === "skill_invoke" ||
    metadata["share_briefing"] === true ||
    metadata["share_contract"] === true);

/** Whether somebody asks the agent for something in a message. */
export const isQuestion = (message: Pick<StoredMessage, "role" | "metadata">): boolean =>
  message.role === "user" && !isNobodysWord(message);

/** What triggers a run that goes on with the answer before it. */
export const CONTINUATION = "continuation";

/**
 * The runs that people see as one answer with this one: after a failure, or at its limit, an agent goes on in a run of
 * its own.
 */
export function runsOfTurn(
  messages: readonly Pick<StoredMessage, "agent_run_id" | "metadata">[],
  runId: string,
): ReadonlySet<string> {
  const turns = new Map<string, Set<string>>();
  let last: Set<string> | undefined;
  for (const { agent_run_id: run, metadata } of messages) {
    if (!run) continue;
    const isGoingOn = metadata?.triggered_by === CONTINUATION;
    last = turns.get(run) ?? (isGoingOn && last ? last : new Set());
    turns.set(run, last.add(run));
  }
  return turns.get(runId) ?? new Set([runId]);
}

/** An approval or a question as its message keeps it, so that a reload shows it again. */
export interface StoredInteraction {
  kind: "tool_approval" | "ask_user" | "ask_form" | "request_approval" | (string & {});
  request_key: string;
  status: "pending" | "resolved" | "expired" | "cancelled" | (string & {});
  payload: Record<string, unknown>;
  /** When it runs out, in milliseconds. */
  expires_at?: number;
}

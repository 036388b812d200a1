import { SHARED_MATERIAL } from "#protocol/agent/sharedTask.ts";
import type { AgentStreamEvent, EngineStreamMessage } from "#protocol/agent/events.ts";
import {
  type ContentBlock,
  isBlock,
  isNobodysWord,
  type MessageAttachment,
  type MessageErrorInfo,
  type OtherBlock,
  type RunErrorReason,
  type StoredMessage,
} from "#protocol/agent/messages.ts";

/**
 * What colleagues see of somebody's task: what was said, and the names of the agent's steps. Paths, commands, what steps
 * found, thoughts, what only the model reads and what asks for leave stay with the task's owner. Whatever isn't named
 * here is left out, also what later versions add.
 */
export function forGuests(message: StoredMessage): StoredMessage | null {
  const { role, message_kind: kind = "llm", metadata = {}, error_info_json: error } = message;
  const question = metadata.hitl && QUESTIONS.includes(metadata.hitl.kind) ? metadata.hitl : undefined;
  const isHidden = role === "system" || isNobodysWord(message);
  if (kind === "hitl_interaction" ? !question : isHidden || !SHOWN_KINDS.includes(kind)) return null;
  const stored = message.content_blocks_json;
  const spoken = new Set(
    stored?.flatMap((block) => (isBlock(block, "tool_use") && SPOKEN.includes(block.name) ? [block.id] : [])),
  );
  const blocks = stored?.flatMap((block) => shownBlock(block, spoken) ?? []);
  return {
    ...pick(message, MESSAGE_FIELDS),
    id: message.id,
    role,
    created_at: message.created_at,
    ...(blocks && { content_blocks_json: blocks }),
    ...(message.attachments_json && { attachments_json: message.attachments_json.map(shownAttachment) }),
    ...(error && { error_info_json: shownError(error) }),
    metadata: {
      ...pick(metadata, ["client_message_id", "asker", "aborted", "triggered_by", "edited_at"]),
      ...(question && { hitl: question }),
    },
  };
}

/** The same of what is told while the agent works. */
export function toldToGuests(message: EngineStreamMessage): EngineStreamMessage | null {
  const { sessionId } = message;
  if ("terminal" in message) return { sessionId, terminal: { reason: message.terminal.reason } };
  if (!("event" in message)) return message;
  const { type, event_id } = message.event;
  const payload = shownPayload(message.event);
  return payload && { sessionId, event: { type, payload, ...(event_id && { event_id }) } };
}

/** What of a failure concerns the agent's work, and not its owner's models, disk or credits. */
function shownError(error: MessageErrorInfo): MessageErrorInfo {
  const reason = error.error_extras?.["reason"] as RunErrorReason | undefined;
  return {
    ...pick(error, ["error_class", "category", "aborted", "partial_reason"]),
    ...(reason && TOLD_REASONS.includes(reason) && { error_extras: { reason } }),
  };
}

const TOLD_REASONS: RunErrorReason[] = ["stuck", "no_answer", "too_long", "withheld", "broke_off"];

const SHOWN_KINDS = ["llm", "error_envelope"];
const QUESTIONS = ["ask_user", "ask_form"];
/** Calls that are words for people, with their answers. */
const SPOKEN = ["propose_plan", "show_widget", "todo", "ask_user", "ask_form"];

/** What the agent hands over: names that lead nowhere without a right of their own. */
const RESULTS = ["file", "resource_ref"];
const SUCCEEDED = JSON.stringify({ success: true, data: {} });
const FAILED = JSON.stringify({ success: false });

const MESSAGE_FIELDS = [
  "content",
  "message_kind",
  "agent_id",
  "agent_name",
  "agent_avatar",
  "sender_user_id",
  "sender_display_name",
  "agent_run_id",
  "stop_reason",
  "error_code",
  "reply_to_message_id",
  "reply_to_preview",
  "client_event_id",
] as const satisfies (keyof StoredMessage)[];

function shownBlock(block: ContentBlock, spoken?: ReadonlySet<string>): ContentBlock | null {
  const place = pick(block, ["block_id", "arrival_seq"]);
  if (isBlock(block, "text")) return { ...place, type: "text", text: block.text };
  if (isBlock(block, "tool_use")) {
    const { id, name, input } = block;
    return { ...place, type: "tool_use", id, name, input: SPOKEN.includes(name) ? input : {} };
  }
  if (block.type === SHARED_MATERIAL) return pick(block as OtherBlock, ["type", "label", "href"]);
  if (isBlock(block, "norvane_rich_content") && RESULTS.includes(block.kind)) return block;
  if (!isBlock(block, "tool_result")) return null;
  const { tool_use_id, is_error, content, presentation } = block;
  return spoken?.has(tool_use_id)
    ? { ...place, type: "tool_result", tool_use_id, is_error, content, ...(presentation && { presentation }) }
    : { ...place, type: "tool_result", tool_use_id, is_error, content: is_error ? FAILED : SUCCEEDED };
}

/** An attachment for colleagues: files are read by way of the task, not by their addresses. */
const shownAttachment = ({ type, filename, mime_type, size, file_id }: MessageAttachment) => ({
  type,
  filename,
  mime_type,
  size,
  ...(file_id && { file_id }),
});

type Payload = Record<string, unknown>;

/** How much colleagues are told of an event, by its type. */
const EVENTS: Partial<Record<string, (payload: Payload) => Payload | null>> = {
  "agent.stream.lifecycle": whole,
  "agent.stream.message_start": whole,
  "agent.stream.content_block_stop": whole,
  "agent.stream.message_committed": whole,
  "agent.stream.rollback": whole,
  "agent.stream.unrevert": whole,
  "agent.stream.message_dequeued": whole,
  "agent.stream.single_hitl_resolved": whole,
  "agent.stream.ask_user_required": whole,
  "agent.stream.ask_form_required": whole,
  "agent.stream.user": withMessage,
  "agent.stream.message_queued": withMessage,
  "agent.stream.content_block_start"({ block, ...payload }) {
    const shown = shownBlock(block as ContentBlock);
    // it says that the agent thinks, and not what
    return { ...payload, block: shown ?? { type: "thinking", thinking: "" } };
  },
  "agent.stream.content_block_delta": (payload) =>
    (payload["delta"] as { type: string }).type === "text_delta" ? payload : null,
  "agent.stream.message_delta": (payload) => ({ ...payload, usage: undefined }),
  "agent.stream.message_stop": ({ error_info, ...payload }) => ({
    ...payload,
    ...(error_info !== undefined && { error_info: shownError(error_info as MessageErrorInfo) }),
  }),
  "agent.stream.done": (payload) =>
    pick(payload, ["run_id", "message_id", "trace_id", "error", "error_class", "error_category"]),
};

const shownPayload = ({ type, payload }: AgentStreamEvent) => EVENTS[type]?.(payload) ?? null;

function whole(payload: Payload) {
  return payload;
}

function withMessage({ message, ...payload }: Payload) {
  const shown = forGuests(message as StoredMessage);
  return shown && { ...payload, message: shown };
}

function pick<Value extends object, Name extends keyof Value>(
  value: Value,
  names: readonly Name[],
): Pick<Value, Name> {
  return Object.fromEntries(
    names.filter((name) => value[name] !== undefined).map((name) => [name, value[name]]),
  ) as Pick<Value, Name>;
}

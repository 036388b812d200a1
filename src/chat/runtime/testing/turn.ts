/*
 * Builds the events of one agent run step by step and, from the same calls, the messages that
 * would be stored. A script calls the public generators: `begin`, then for each message
 * `startMessage`, its blocks and `endMessage`, and last `end`; `abort` can take over at any pause
 * and close what is open. Blocks of every kind go through `grow`, which changes the stored message
 * before it yields, so `retell` can repeat the present state to a late window. Two fields hold
 * that state, the open message and the unanswered request, and one clock numbers the events.
 */
import type {
  AgentStreamEvent,
  BlockDelta,
  ContentEvent,
  EngineEvent,
  EngineEvents,
  RunResult,
  EngineStreamMessage,
  ToolNotice,
} from "#protocol/agent/events.ts";
import { threadOf } from "#protocol/agent/events.ts";
import type { ApprovalDecision, ChoiceQuestion } from "#protocol/agent/interactions.ts";
import type {
  ContentBlock,
  MessageErrorInfo,
  StoredMessage,
  TextBlock,
  ThinkingBlock,
  TokenUsage,
  ToolUseBlock,
} from "#protocol/agent/messages.ts";

/** What a person answered to the request that a script has just told. */
export interface PersonsAnswer {
  decisions?: ApprovalDecision[];
  payload?: Record<string, unknown>;
  dismissed?: string;
}

/** What a tool answers: its data, or what went wrong. */
export interface ToolOutput {
  success: boolean;
  /**
   * Takes the tool's own fields, such as `data` or `error`; they all go into the result's text.
   */
  [field: string]: unknown;
}

/** A turn, message by message. After a request it goes on with the person's answer. */
export type TurnScript = Generator<EngineStreamMessage, void, PersonsAnswer | undefined>;

export interface TurnStart {
  sessionId: string;
  runId: string;
  /** The person's message. */
  user: StoredMessage;
  /** Numbers and times grow from here; a session's next turn starts where the last one ended. */
  clock?: number;
  /**
   * A function, because the queue changes while the turn is told.
   */
  queuedRunIds?: () => string[];
}

/**
 * In milliseconds, and fixed, so the same calls give the same times and numbers on every run.
 */
export const FIRST_MOMENT = Date.parse("2026-01-01T00:00:00Z");

/**
 * Tells a turn as the host's engine does: the same events, in the same order, with growing numbers. It also keeps
 * the messages as they would be stored.
 */
export class Turn {
  /**
   * Holds the open message from its start on, and not just finished ones. If it is empty, the turn
   * hasn't begun.
   */
  readonly stored: StoredMessage[] = [];
  readonly start: TurnStart;
  clock: number;
  /**
   * The same object as the last one in `stored`, so a change to it shows there at once. Undefined
   * between messages; the steps that add to a message need it set.
   */
  private open: StoredMessage | undefined;
  /**
   * Kept whole, so that it can be told again to a late window and closed by `abort`.
   */
  private request: EngineStreamMessage | undefined;

  constructor(start: TurnStart) {
    this.start = start;
    this.clock = start.clock ?? FIRST_MOMENT;
  }

  *begin(): TurnScript {
    const { user, runId } = this.start;
    // Stored before the first event: `abort` and the engine's `watchSession` take a filled
    // `stored` as the sign that the turn has begun.
    this.stored.push(user);
    yield this.runSync("running");
    const ids = [{ server_id: user.id, client_event_id: user.id }];
    yield this.event("agent.stream.user", { message: user, message_ids: ids });
    yield this.event("agent.stream.lifecycle", { phase: "start", run_id: runId, started_at: this.now() });
  }

  *startMessage(): TurnScript {
    // The person's message is stored already, so the first answer of run `r1` is `r1-a1` and the
    // second `r1-a2`.
    const id = `${this.start.runId}-a${this.stored.length}`;
    const created_at = new Date(this.now()).toISOString();
    this.open = {
      id,
      role: "assistant",
      created_at,
      content_blocks_json: [],
      agent_run_id: this.start.runId,
    };
    this.stored.push(this.open);
    yield this.messageStart();
  }

  *think(...pieces: string[]): TurnScript {
    yield* this.grow({ type: "thinking", thinking: "" }, pieces, (thinking) => ({
      type: "thinking_delta",
      thinking,
    }));
  }

  *say(...pieces: string[]): TurnScript {
    yield* this.grow({ type: "text", text: "" }, pieces, (text) => ({ type: "text_delta", text }));
  }

  /**
   * The block's id is the call's id. `toolUse` finds the call by it, and `abort` looks for the
   * matching `-result`.
   */
  *call(id: string, name: string, input: Record<string, unknown>): TurnScript {
    const json = JSON.stringify(input);
    // Splits the input so that it arrives in two pieces: `{"path":"old.txt"}` has 18 characters
    // and is cut after 9, into `{"path":"` and `old.txt"}`. Neither half can be parsed alone.
    const middle = Math.ceil(json.length / 2);
    yield* this.grow(
      { type: "tool_use", id, name, input: {}, block_id: id },
      [json.slice(0, middle), json.slice(middle)],
      (partial_json) => ({ type: "input_json_delta", partial_json }),
    );
  }

  *stopReason(stop_reason: string, usage: TokenUsage): TurnScript {
    // Changes the stored message itself, so this must come before `endMessage`.
    Object.assign(this.open!, { stop_reason, usage_json: usage });
    yield this.event("agent.stream.message_delta", { ...this.content(), delta: { stop_reason }, usage });
  }

  /** Runs a tool, between the notices of its start and its end. */
  *runTool(id: string, output: ToolOutput): TurnScript {
    // Needs the message with the call to be open still, and the call told to its end, for its
    // input is filled in last.
    const { name: tool_name, input } = this.toolUse(id);
    const notice = { tool_name, tool_call_id: id, run_id: this.start.runId };
    yield this.event("agent.stream.system_notice", { ...notice, notice_type: "tool_started", input });
    const end: ToolNotice = output.success
      ? { ...notice, notice_type: "tool_completed", output, duration_ms: 4 }
      : { ...notice, notice_type: "tool_failed", output, error_message: errorOf(output), duration_ms: 4 };
    yield this.event("agent.stream.system_notice", end);
    yield* this.result(id, output);
  }

  *result(id: string, output: ToolOutput): TurnScript {
    const content = JSON.stringify(output);
    // A result has no pieces: its content stands whole in the block's start, and no deltas follow.
    yield* this.grow(
      {
        type: "tool_result",
        tool_use_id: id,
        content,
        is_error: !output.success,
        block_id: `${id}-result`,
      },
      [],
    );
  }

  *askApproval(callId: string): Generator<EngineStreamMessage, boolean, PersonsAnswer | undefined> {
    const { name, input } = this.toolUse(callId);
    const batch_id = `${callId}-batch`;
    const answer = yield* this.ask("agent.stream.approval_requested", {
      batch_id,
      message_id: `${callId}-approval`,
      interaction_type: "review",
      blocking_policy: "hard",
      runtime_mode: "interactive",
      interrupted_at: Math.floor(this.now() / 1000),
      action_requests: [
        {
          request_id: `${callId}-request`,
          tool_call_id: callId,
          tool_name: name,
          tool_input: input,
          decision_reason: { type: "destructive_in_workspace_ask", path: String(input.path) },
          risk_level: "review",
          workspace_zone: "inside",
          allowed_scopes: ["once", "thread"],
        },
      ],
    });
    // Told before the script learns the decision, so the request is closed before the tool runs or
    // is refused.
    yield this.answered();
    // One decision other than `approve` refuses the whole batch. An answer without decisions, or
    // with an empty list, counts as allowed.
    return answer?.decisions?.every(({ outcome }) => outcome === "approve") ?? true;
  }

  *askQuestion(
    callId: string,
    questions: ChoiceQuestion[],
  ): Generator<EngineStreamMessage, PersonsAnswer | undefined, PersonsAnswer | undefined> {
    const request_id = `${callId}-question`;
    const answer = yield* this.ask("agent.stream.ask_user_required", {
      request_id,
      interrupt_id: request_id,
      tool_call_id: callId,
      message_id: `${callId}-asked`,
      blocking_policy: "soft",
      questions,
    });
    yield this.answered();
    return answer;
  }

  *endMessage(error_info?: MessageErrorInfo): TurnScript {
    const message = this.open!;
    const { id } = message;
    if (error_info) message.error_info_json = error_info;
    // `content` reads the open message's id, so this is made before `open` is cleared.
    yield this.event("agent.stream.message_stop", { ...this.content(), persisted_id: id, error_info });
    this.open = undefined;
    yield this.event("agent.stream.message_committed", {
      message_id: id,
      server_id: id,
      role: "assistant",
      message_kind: "llm",
      run_id: this.start.runId,
    });
  }

  *end(failure?: Partial<RunResult>, isWithdrawn = false): TurnScript {
    const { runId: run_id } = this.start;
    // The class of the error alone tells a stop from a failure: with `ABORT` the phase is
    // `terminated` and the reason `aborted`, with anything else `error` and `errored`.
    const isAbort = failure?.error_class === "ABORT";
    // Names the last stored message, so it must come before a withdrawal empties the list, and
    // something must have been stored.
    yield this.event("agent.stream.done", {
      run_id,
      message_id: this.stored.at(-1)!.id,
      trace_id: this.traceId,
      usage: { input_tokens: 1900, output_tokens: 38, last_input_tokens: 1000 },
      ...failure,
    });
    if (isWithdrawn) {
      // Empties the array in place, the person's message included, so a transcript that reads this
      // turn finds nothing of it.
      const message_ids = this.stored.splice(0).map(({ id }) => id);
      yield this.event("agent.stream.rollback", { message_ids });
    }
    yield this.event("agent.stream.lifecycle", {
      phase: !failure ? "end" : isAbort ? "terminated" : "error",
      run_id,
      ended_at: this.now(),
      duration_ms: 11_990,
    });
    // At this moment the engine still has this run at the head of its queue, so the ids are those
    // of the runs behind it.
    yield this.runSync(this.queuedRunIds.length > 0 ? "queued" : "completed");
    const reason = !failure ? "completed" : isAbort ? "aborted" : "errored";
    yield {
      sessionId: this.start.sessionId,
      terminal: { reason, ...(reason === "errored" && { error: failure?.error_message }) },
    };
  }

  /** Whatever stands open ends as it does when the person stops the run. */
  *abort(isWithdrawn = false): TurnScript {
    // The request is closed first, before the call it belongs to gets a failed result.
    if (this.request) yield this.answered();
    // A run stopped before its first step still tells its beginning; `end` needs a stored message
    // to name.
    if (this.stored.length === 0) yield* this.begin();
    if (this.open) {
      const blocks = this.open.content_blocks_json!;
      // Calls that have a result are left alone: with `c1` and `c1-result` nothing is added. The
      // loop also meets the results it appends to this array, but passes them over by their type.
      const ids = new Set(blocks.map(({ block_id }) => block_id));
      for (const { type, block_id: id } of blocks)
        if (type === "tool_use" && !ids.has(`${id}-result`))
          yield* this.result(id!, failed("stopped by the user"));
      yield* this.endMessage({ partial_reason: "aborted", aborted: true });
    }
    yield* this.end({ error: true, error_class: "ABORT", error_category: "aborted" }, isWithdrawn);
  }

  /** Tells a window that comes late where the run is, the open message from its start, and what waits. */
  *retell(): TurnScript {
    yield this.runSync("running");
    if (this.open) {
      yield this.messageStart();
      // Each block comes with what it has so far in its start, without deltas. The stored message
      // isn't changed, though the clock moves on.
      for (const [index, block] of this.open.content_blocks_json!.entries())
        yield* this.block(index, block, []);
    }
    // Last, so that the window already knows the tool call that the request is about.
    if (this.request) yield this.request;
  }

  private *grow(block: ContentBlock, pieces: string[], deltaOf?: (piece: string) => BlockDelta): TurnScript {
    const blocks = this.open!.content_blocks_json!;
    const index = blocks.length;
    // Stored before it is told, so a stop or a late window finds it. A block without its own id
    // gets one from message and place, such as `r1-a1-0`.
    blocks.push({
      ...block,
      block_id: block.block_id ?? `${this.open!.id}-${index}`,
      arrival_seq: this.now() * 1000,
    });
    yield* this.block(
      index,
      blocks[index]!,
      pieces.map((piece) => deltaOf!(piece)),
      (delta) => {
        // Replaces the block with a longer copy, which is why it is read from the array again
        // below.
        blocks[index] = withDelta(blocks[index]!, delta);
      },
    );
    const grown = blocks[index]!;
    // The input can be parsed only now that its pieces are complete; until then the stored call
    // has an empty one.
    if (grown.type === "tool_use")
      blocks[index] = { ...(grown as ToolUseBlock), input: JSON.parse(pieces.join("")) };
  }

  private *block(
    index: number,
    block: ContentBlock,
    deltas: BlockDelta[],
    onDelta?: (delta: BlockDelta) => void,
  ): TurnScript {
    // The id and the number travel beside the block in the event, not inside it.
    const { block_id, arrival_seq, ...bare } = block;
    yield this.event("agent.stream.content_block_start", {
      ...this.content(),
      index,
      block_id: block_id!,
      arrival_seq: arrival_seq!,
      block: bare as ContentBlock,
    });
    for (const delta of deltas) {
      // Applied before the event goes out. A window that comes after "Hello! " gets that text in
      // the block's start, and the next delta continues it without a gap or a repeat.
      onDelta?.(delta);
      yield this.event("agent.stream.content_block_delta", { ...this.content(), index, delta });
    }
    yield this.event("agent.stream.content_block_stop", { ...this.content(), index });
  }

  private *ask<Type extends keyof EngineEvents>(
    type: Type,
    payload: EngineEvents[Type],
  ): Generator<EngineStreamMessage, PersonsAnswer | undefined, PersonsAnswer | undefined> {
    // Kept before it is yielded, because the script rests at that yield until `next` brings the
    // answer, and a stop may come instead.
    this.request = this.event(type, payload);
    return yield this.request;
  }

  /**
   * Must be called once per request, while it is still kept. A `batch_id` in the payload marks an
   * approval; a question is closed by its `request_id`.
   */
  private answered(): EngineStreamMessage {
    const { payload } = (this.request as { event: AgentStreamEvent }).event;
    this.request = undefined;
    return payload.batch_id
      ? this.event("agent.stream.approval_resolved", { batch_id: String(payload.batch_id) })
      : this.event("agent.stream.single_hitl_resolved", { request_id: String(payload.request_id) });
  }

  /**
   * Serves the first telling and `retell` alike; the start time is the message's own, so it stays
   * the same when told again.
   */
  private messageStart(): EngineStreamMessage {
    return this.event("agent.stream.message_start", {
      ...this.content(),
      role: "assistant",
      model_id: "m1",
      model_name: "Model",
      started_at: this.open!.created_at,
      agent_id: "g1",
      run_id: this.start.runId,
      message_kind: "llm",
    });
  }

  /**
   * The round trip through JSON also makes a copy, so later changes to a stored message don't
   * reach events already told. Fields that are undefined vanish, such as `error_info` on a message
   * that ended well.
   */
  event<Type extends keyof EngineEvents>(type: Type, payload: EngineEvents[Type]): EngineStreamMessage {
    // as it arrives after its way through the bridge
    const event = JSON.parse(JSON.stringify({ type, payload })) as EngineEvent;
    return { sessionId: this.start.sessionId, event } as EngineStreamMessage;
  }

  runSync(status: "running" | "queued" | "completed"): EngineStreamMessage {
    return this.event("agent.stream.run_sync", {
      session_id: this.start.sessionId,
      run_id: this.start.runId,
      status,
      seq: this.now(),
      queued_run_ids: this.queuedRunIds,
    });
  }

  /**
   * The fields shared by the events about a message's content. It needs an open message, and each
   * call takes a new number.
   */
  private content(): ContentEvent {
    return {
      message_id: this.open!.id,
      _seq: this.now() * 1000,
      trace_id: this.traceId,
      protocol_version: "v2",
      min_compatible_version: "v2",
      thread_id: threadOf(this.start.sessionId),
    };
  }

  /**
   * Looks in the open message alone; a call from an earlier message isn't found.
   */
  private toolUse(id: string): ToolUseBlock {
    return this.open!.content_blocks_json!.find((block) => block.block_id === id) as ToolUseBlock;
  }

  private get queuedRunIds(): string[] {
    return this.start.queuedRunIds?.() ?? [];
  }

  private get traceId(): string {
    return `${this.start.runId}-trace`;
  }

  /**
   * Moves on by one millisecond with each call, whatever time really passes, so no two calls on a
   * turn give the same number while its clock isn't set anew.
   */
  private now(): number {
    return ++this.clock;
  }
}

export const failed = (message: string) => ({
  success: false,
  error: { message, code: "internal_error" },
  error_kind: "internal_error",
});

/**
 * Reads the text from the shape that `failed` gives; an output without an `error` has none, and
 * the field drops out of the event.
 */
const errorOf = (output: ToolOutput) => (output as Partial<ReturnType<typeof failed>>).error?.message;

function withDelta(block: ContentBlock, delta: BlockDelta): ContentBlock {
  if (delta.type === "text_delta") {
    const { text } = block as TextBlock;
    return { ...(block as TextBlock), text: text + delta.text };
  }
  if (delta.type === "thinking_delta") {
    const { thinking } = block as ThinkingBlock;
    return { ...(block as ThinkingBlock), thinking: thinking + delta.thinking };
  }
  // Pieces of a tool's input change nothing here, as `grow` sets the input once it is whole.
  return block;
}

import { randomUUID } from "node:crypto";
import type { EngineEvent } from "#protocol/agent/events.ts";
import {
  type ApprovalAction,
  type ApprovalDecision,
  type ApprovalRequest,
  type InteractionOutcome,
  MAX_REASON_LENGTH,
} from "#protocol/agent/interactions.ts";
import type { StoredInteraction, StoredMessage } from "#protocol/agent/messages.ts";
import type { AgentMode } from "#protocol/agent/operations.ts";
import { createQueues } from "../../core/queue.ts";
import { lineageOf, rootOf } from "../lineage.ts";
import type { Answer, Interaction, RunRef } from "../contracts.ts";

/** An approval or question as windows show it, and as its message keeps it. */
interface OpenInteraction {
  key: string;
  /** Whether sending a new message passes over the question. */
  isSoft: boolean;
  actions?: ApprovalAction[];
  /** The mode in which the agent wants to go on. */
  mode?: AgentMode;
  event: EngineEvent;
  stored: StoredMessage;
  settle(answer: Answer): void;
}

interface Surroundings {
  emit(event: EngineEvent): void;
  keep(message: StoredMessage): Promise<void>;
  /** The run waits for the person, or goes on. */
  onWaiting(key: string | null): void;
}

/** How many answered questions are known: late answers to older ones count as unknown. */
const MAX_HANDLED = 200;

/** A session's approvals and questions: one is open at a time, and the first answer to it counts. */
export function createInteractionLine({ emit, keep, onWaiting }: Surroundings) {
  const inLine = createQueues();
  const handled = new Set<string>();
  let open: OpenInteraction | undefined;

  return {
    ask: (run: RunRef, interaction: Interaction, signal: AbortSignal): Promise<Answer> =>
      inLine("", () => askNow(run, interaction, signal)),

    /** Actions without a decision are rejected; an action's first decision counts. */
    decide(batchId: string, decisions: readonly ApprovalDecision[]): InteractionOutcome {
      const actions = open?.key === batchId && open.actions;
      if (!actions) return missing(batchId);
      const complete = actions.map((action) => decisionOn(action, decisions));
      return settle({ kind: "decisions", decisions: complete });
    },

    answer(key: string, payload: Record<string, unknown>): InteractionOutcome {
      if (open?.key !== key || open.actions) return missing(key);
      return settle(payload.skipped ? SKIPPED : { kind: "answer", payload });
    },

    /** The mode to which a yes to this proposal switches. */
    proposedMode: (key: string) => (open?.key === key && !handled.has(key) ? open.mode : undefined),

    dismiss(key: string, reason: string): InteractionOutcome {
      if (open?.key !== key) return missing(key);
      return settle({ kind: "dismissed", reason: reason.slice(0, MAX_REASON_LENGTH) });
    },

    /** Drops what the agent wanted to be allowed. Its questions stay. */
    dismissWishes: (reason: string) => (open?.actions || open?.mode) && settle({ kind: "dismissed", reason }),

    /** The person may send a message instead of answering. */
    canPassOver: () => open?.isSoft === true && !handled.has(open.key),
    passOver: () => open?.isSoft && settle(PASSED_OVER),

    retell: (tell: (event: EngineEvent) => void) => open && tell(open.event),
  };

  async function askNow(run: RunRef, interaction: Interaction, signal: AbortSignal): Promise<Answer> {
    if (signal.aborted) return STOPPED;
    const { promise, resolve } = Promise.withResolvers<Answer>();
    const asked = { ...describe(run, interaction), settle: resolve };
    const stop = () => resolve(STOPPED);
    signal.addEventListener("abort", stop, { once: true });
    open = asked;
    try {
      await keep(asked.stored);
      if (!handled.has(asked.key)) emit(asked.event);
      onWaiting(asked.key);
      const answer = await promise;
      remember(asked.key);
      open = undefined;
      emit(resolvedEvent(asked));
      onWaiting(null);
      const status = answer.kind === "dismissed" ? "cancelled" : "resolved";
      await keep(withStatus(asked.stored, status, answer));
      return answer;
    } finally {
      signal.removeEventListener("abort", stop);
    }
  }

  function settle(answer: Answer): InteractionOutcome {
    if (!open || handled.has(open.key)) return "already_handled";
    remember(open.key);
    open.settle(answer);
    return "resolved";
  }

  function missing(key: string): InteractionOutcome {
    return handled.has(key) ? "already_handled" : "not_found";
  }

  function remember(key: string) {
    handled.add(key);
    const [oldest] = handled;
    if (handled.size > MAX_HANDLED && oldest !== undefined) handled.delete(oldest);
  }
}

const SKIPPED: Answer = { kind: "answer", payload: { skipped: true } };
/** How a question ends that the person has passed over by a new message. */
const PASSED_OVER: Answer = { kind: "answer", payload: { skipped: true, passed_over: true } };
const STOPPED: Answer = { kind: "dismissed", reason: "The run was stopped." };

/** Marks an open question of a run that has ended, so that nobody is asked to answer it. */
export function expired(message: StoredMessage): StoredMessage | null {
  return message.metadata?.hitl?.status === "pending" ? withStatus(message, "expired") : null;
}

function decisionOn(action: ApprovalAction, decisions: readonly ApprovalDecision[]): ApprovalDecision {
  const given = decisions.find(({ requestId }) => requestId === action.request_id);
  const scope = given?.scope && action.allowed_scopes.includes(given.scope) ? given.scope : "once";
  if (given?.outcome !== "approve")
    return {
      requestId: action.request_id,
      outcome: "reject",
      scope,
      ...(given?.reason && { reason: String(given.reason).slice(0, MAX_REASON_LENGTH) }),
    };
  const { request_id: requestId } = action;
  return { requestId, outcome: "approve", scope, ...(given.addFolder === true && { addFolder: true }) };
}

function describe(run: RunRef, interaction: Interaction): Omit<OpenInteraction, "settle"> {
  if (interaction.kind === "approval") {
    const { messageId } = interaction;
    const actions = interaction.actions.map((action) => ({ ...action, ...askerOf(run) }));
    const request: ApprovalRequest = {
      batch_id: randomUUID(),
      message_id: messageId,
      interaction_type: "review",
      blocking_policy: "hard",
      runtime_mode: "interactive",
      interrupted_at: Math.floor(Date.now() / 1000),
      action_requests: actions,
    };
    return {
      key: request.batch_id,
      isSoft: false,
      actions,
      event: { type: "agent.stream.approval_requested", payload: request },
      stored: messageOf(run, messageId, "tool_approval", request.batch_id, { ...request }),
    };
  }
  if (interaction.kind === "barrier") {
    const { request, messageId } = interaction;
    const { request_id: key } = request;
    return {
      key,
      isSoft: false,
      event: { type: "agent.stream.access_barrier_required", payload: request },
      stored: messageOf(run, messageId, "access_barrier", key, { ...request }),
    };
  }
  const { request } = interaction;
  const key = request.request_id;
  const asked = { key, isSoft: request.blocking_policy === "soft" };
  const stored = (kind: string) => messageOf(run, request.message_id, kind, key, { ...request });
  switch (interaction.kind) {
    case "choice":
      return {
        ...asked,
        event: { type: "agent.stream.ask_user_required", payload: interaction.request },
        stored: stored("ask_user"),
      };
    case "form":
      return {
        ...asked,
        event: { type: "agent.stream.ask_form_required", payload: interaction.request },
        stored: stored("ask_form"),
      };
    case "confirmation":
      return {
        ...asked,
        event: { type: "agent.stream.request_approval_required", payload: interaction.request },
        stored: stored("request_approval"),
      };
    case "mode_switch":
      return {
        ...asked,
        mode: interaction.request.target_mode_id,
        event: { type: "agent.stream.mode_switch_proposal", payload: interaction.request },
        stored: stored("mode_switch"),
      };
  }
}

/** Who asks, with the call of the conversation itself from which the subagent comes: there people find it. */
function askerOf(run: RunRef): Pick<ApprovalAction, "subagent_context"> {
  const callId = lineageOf(run).findLast(({ child }) => child)?.child?.callId;
  return run.child && callId
    ? { subagent_context: { label: run.child.label, parent_tool_call_id: callId } }
    : {};
}

function messageOf(
  run: RunRef,
  id: string,
  kind: string,
  request_key: string,
  payload: StoredInteraction["payload"],
): StoredMessage {
  return {
    id,
    role: "assistant",
    created_at: new Date().toISOString(),
    content: "",
    message_kind: "hitl_interaction",
    agent_run_id: rootOf(run).runId,
    metadata: { hitl: { kind, request_key, status: "pending", payload } },
  };
}

/** Sets a question's status. What the person said stays readable beside what they were asked. */
function withStatus(message: StoredMessage, status: string, answer?: Answer): StoredMessage {
  const hitl = message.metadata?.hitl;
  if (!hitl) return message;
  const payload = answer ? { ...hitl.payload, answer } : hitl.payload;
  return { ...message, metadata: { ...message.metadata, hitl: { ...hitl, status, payload } } };
}

function resolvedEvent({ key, actions }: OpenInteraction): EngineEvent {
  return actions
    ? { type: "agent.stream.approval_resolved", payload: { batch_id: key } }
    : { type: "agent.stream.single_hitl_resolved", payload: { request_id: key } };
}

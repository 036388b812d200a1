import type { ApprovalDecision } from "#protocol/agent/interactions.ts";
import type {
  AbortAnswer,
  AgentRunOperations,
  InteractionAnswer,
  RunOptions,
  StartRunAnswer,
} from "#protocol/agent/operations.ts";
import type { AgentEngineOperations } from "#protocol/host/agentEngine.ts";
import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";
import { resolveRunLocation } from "#src/spaces/runLocation.ts";
import { addStreamingSession } from "./runState.ts";
import { tellHostHowToThink } from "./sessionModel.ts";
import { attachMainStream, whenWatched } from "./sessionStreams.ts";
import type { SendRoute } from "./types.ts";

/**
 * Everything that a window does with one session's runs goes through its controller. A refusal is an answer with
 * `success: false`; a host that can't be reached rejects.
 */
export interface SessionController {
  /** Where the next turn runs. */
  resolveSendRoute(where: Parameters<typeof resolveRunLocation>[0]): SendRoute;
  /** Hears the session first, so that nothing of the answer is missed. */
  startRun(request: RuntimeDispatchRequest): Promise<StartRunAnswer>;
  /** Where the person is: known to the next turn. */
  pushContext(context: Record<string, unknown>): void;
  answerAskUser(interruptId: string, payload: Record<string, unknown>): Promise<InteractionAnswer>;
  /** Answers the agent's proposal to go on in another mode. */
  executeModeSwitch(proposalId: string, outcome: "approved" | "cancelled"): Promise<InteractionAnswer>;
  submitApprovals(batchId: string, decisions: ApprovalDecision[]): Promise<InteractionAnswer>;
  /** The agent goes on without an answer. */
  cancelHitlInteraction(request: {
    kind: "ask" | "approval";
    requestKey: string;
    reason: string;
  }): Promise<InteractionAnswer>;
  /** A summary takes the place of older messages, for the agent alone. */
  compact(
    request: Omit<Parameters<AgentRunOperations["compactSession"]>[0], "sessionId">,
  ): ReturnType<AgentRunOperations["compactSession"]>;
  retryTool(toolName: string, input: Record<string, unknown>): ReturnType<AgentRunOperations["retryTool"]>;
  cancelActiveRun(options?: { withdraw?: boolean }): Promise<AbortAnswer>;
}

export interface RuntimeDispatchRequest {
  message: string;
  options: RunOptions;
}

const log = createLogger("SessionController");

export const getSessionController = (sessionId: string): SessionController => ({
  resolveSendRoute(where) {
    if (!norvane()?.agentEngine?.startRun) return "unavailable";
    // while nobody knows which device this is, the host sees to it that agents reach only folders chosen here
    return resolveRunLocation(where) === "remote" ? "gateway" : "runtime";
  },

  async startRun({ message, options }) {
    // the run then keeps the stream by itself, whatever is on screen
    const detach = attachMainStream(sessionId);
    try {
      await Promise.all([whenWatched(sessionId), tellHostHowToThink(sessionId)]);
      const answer = await engine().startRun({ sessionId, message, options });
      if (answer.success && answer.runDisposition === "started") addStreamingSession(sessionId, answer.runId);
      return answer;
    } finally {
      detach();
    }
  },

  pushContext(context) {
    engine()
      .setSessionContext({ sessionId, context })
      .catch((error) => log.warn("the agent doesn't know where the person is:", error));
  },

  answerAskUser: async (interruptId, payload) =>
    engine().answerInteraction({ sessionId, interruptId, payload }),
  executeModeSwitch: async (proposalId, outcome) =>
    engine().executeModeSwitch({ sessionId, proposalId, outcome }),
  submitApprovals: async (batchId, decisions) => engine().resolveApproval({ sessionId, batchId, decisions }),
  cancelHitlInteraction: async (request) => engine().cancelInteraction({ sessionId, ...request }),

  compact: async (request) => engine().compactSession({ sessionId, ...request }),
  retryTool: async (toolName, input) => engine().retryTool({ sessionId, toolName, input }),
  cancelActiveRun: async (options) => engine().abortRun(sessionId, options),
});

function engine(): AgentEngineOperations {
  const operations = norvane()?.agentEngine;
  if (!operations?.startRun) throw new Error("This window has no agent engine.");
  return operations as AgentEngineOperations;
}

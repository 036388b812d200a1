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
import { registerResetAction } from "#src/services/resets.ts";
import { whenArrived } from "#src/spaces/runHere.ts";
import { resolveRunLocation } from "#src/spaces/runLocation.ts";
import { askAgent, askElsewhere, worksElsewhere } from "./elsewhere.ts";
import { addStreamingSession } from "./runState.ts";
import { hydrateSessionCodeRoots } from "./sessionCodeRoots.ts";
import { syncModelParamOverridesToHost } from "./sessionModel.ts";
import { attachMainStream, hearWhatCame, waitForWatchConfirm } from "./sessionStreams.ts";
import type { SendRoute } from "./types.ts";
import { writeInSharedTask } from "./sharedTaskWords.ts";
import { guestShareOf } from "./sharedSessionAccess.ts";
import { useChatStore } from "./useChatStore.ts";

/**
 * Everything that a window does with one session's runs goes through its controller, on whichever of the person's
 * devices they are. A refusal is an answer with `success: false`; a host that can't be reached rejects.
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
  cancelActiveRun(options?: { withdraw?: boolean; entirely?: boolean }): Promise<AbortAnswer>;
  /** Has a waiting turn go now. */
  promoteRun(runId: string): ReturnType<AgentRunOperations["promoteRun"]>;
  cancelQueuedRun(runId: string): ReturnType<AgentRunOperations["cancelQueuedRun"]>;
}

export interface RuntimeDispatchRequest {
  message: string;
  options: RunOptions;
}

const log = createLogger("SessionController");
/** Where the person was last, by session. */
const places = new Map<string, Record<string, unknown>>();
registerResetAction("session-places", "reset", () => places.clear());

export const getSessionController = (sessionId: string): SessionController => {
  return {
    resolveSendRoute(where) {
      if (!norvane()?.agentEngine?.startRun) return "unavailable";
      // while nobody knows which device this is, the host sees to it that agents reach only folders chosen here
      return resolveRunLocation(where) === "remote" ? "gateway" : "runtime";
    },

    async startRun({ message, options }) {
      if (guestShareOf(sessionId)) return writeInSharedTask(sessionId, message, options.clientMessageId);
      const session = useChatStore.getState().getSessionById(sessionId);
      const where = {
        targetDeviceId: session?.target_device_id,
        spaceId: session?.workspace_id ?? session?.space_id,
      };
      if (where.spaceId) await whenArrived(where.spaceId);
      if (this.resolveSendRoute(where) === "gateway")
        return askElsewhere(sessionId, "start", { message, options: toElsewhere(sessionId, options) });
      // the run then keeps the stream by itself, whatever is on screen
      const detach = attachMainStream(sessionId);
      try {
        await Promise.all([
          waitForWatchConfirm(sessionId),
          syncModelParamOverridesToHost(sessionId),
          // whoever sends it hears when the agent no longer works where it did
          hydrateSessionCodeRoots([sessionId]),
        ]);
        const answer = await engine().startRun({ sessionId, message, options });
        if (answer.success && answer.runDisposition === "started")
          addStreamingSession(sessionId, answer.runId);
        return answer;
      } finally {
        detach();
      }
    },

    pushContext(context) {
      places.set(sessionId, context);
      engine()
        .setSessionContext({ sessionId, context })
        .catch((error) => log.warn("the agent doesn't know where the person is:", error));
    },

    answerAskUser: (interruptId, payload) =>
      askAgent(sessionId, "answerInteraction", { interruptId, payload }),
    executeModeSwitch: (proposalId, outcome) =>
      askAgent(sessionId, "executeModeSwitch", { proposalId, outcome }),
    submitApprovals: (batchId, decisions) => askAgent(sessionId, "resolveApproval", { batchId, decisions }),
    cancelHitlInteraction: (request) => askAgent(sessionId, "cancelInteraction", request),

    async compact(request) {
      if (worksElsewhere(sessionId)) return { success: false, code: "STILL_RUNNING" };
      const answer = await engine().compactSession({ sessionId, ...request });
      // that it has ended would otherwise wipe away why it failed
      hearWhatCame();
      return answer;
    },
    retryTool: async (toolName, input) => engine().retryTool({ sessionId, toolName, input }),
    async cancelActiveRun(options = {}) {
      const answer = await engine().abortRun(sessionId, options);
      if (answer.localHit || !worksElsewhere(sessionId)) return answer;
      const { localHit: remoteAccepted } = await askElsewhere(sessionId, "abort", options);
      return { localHit: false, remoteRequested: true, remoteAccepted, remotePublished: true };
    },
    promoteRun: (runId) => askAgent(sessionId, "promoteRun", { runId }),
    cancelQueuedRun: (runId) => askAgent(sessionId, "cancelQueuedRun", { runId }),
  };
};

/**
 * The options of a run on another computer. This one's engine knows where the person is; another one hears it with
 * their message. A model of this computer answers nobody there.
 */
function toElsewhere(sessionId: string, options: RunOptions): RunOptions {
  const { subagentModelId: _, ...others } = options;
  const appContext = places.get(sessionId);
  return appContext ? { ...others, appContext } : others;
}

function engine(): AgentEngineOperations {
  const operations = norvane()?.agentEngine;
  if (!operations?.startRun) throw new Error("This window has no agent engine.");
  return operations as AgentEngineOperations;
}

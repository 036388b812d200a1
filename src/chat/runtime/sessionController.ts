import type { ApprovalDecision } from "#protocol/agent/interactions.ts";
import type {
  AbortAnswer,
  InteractionAnswer,
  RunOptions,
  StartRunAnswer,
} from "#protocol/agent/operations.ts";
import type { SendRoute } from "./types.ts";

/** Everything that a window does with one session's runs goes through its controller. */
export interface SessionController {
  /** Where the next turn runs. */
  resolveSendRoute(where: {
    spaceId: string | null;
    executionTarget?: string | null;
    targetDeviceId?: string | null;
    agentConfig?: Record<string, unknown> | null;
  }): SendRoute;
  startRun(request: RuntimeDispatchRequest): Promise<StartRunAnswer>;
  /** Where the person is: known to the next turn. */
  pushContext(context: Record<string, unknown>): void;
  answerAskUser(interruptId: string, payload: Record<string, unknown>): Promise<InteractionAnswer>;
  submitApprovals(batchId: string, decisions: ApprovalDecision[]): Promise<InteractionAnswer>;
  /** The agent goes on without an answer. */
  cancelHitlInteraction(request: {
    kind: "ask" | "approval";
    requestKey: string;
    reason: string;
  }): Promise<InteractionAnswer>;
  /** Raises the tool's failure. */
  retryTool(toolName: string, input: Record<string, unknown>): Promise<{ result: unknown }>;
  cancelActiveRun(options?: { withdraw?: boolean }): Promise<AbortAnswer>;
}

/** `deps` stay in the window, `options` go to the host. */
export interface RuntimeDispatchRequest {
  message: string;
  deps: StreamDeps;
  options: RunOptions;
}

/** What the handling of a session's stream needs to know of it, asked at the moment of use. */
export interface StreamDeps {
  sessionId: string;
  getContext(): { spaceId?: string; spaceName?: string; sessionTitle?: string };
  onLifecycleEnd?(): void;
}

import type { EngineStreamMessage } from "./events.ts";
import type {
  AbortAnswer,
  AgentRunOperations,
  InteractionAnswer,
  StartRunAnswer,
  StartRunRequest,
} from "./operations.ts";

type Request<Name extends keyof AgentRunOperations> = Omit<
  Extract<Parameters<AgentRunOperations[Name]>[0], object>,
  "sessionId"
>;
type Answer<Name extends keyof AgentRunOperations> = Awaited<ReturnType<AgentRunOperations[Name]>>;

/**
 * What people do from one of their devices with an agent that works on another. It is a window's call, and less of it:
 * the agent's own device takes no leave from afar, and frees nobody.
 */
export interface CallsElsewhere {
  start: {
    /** A colleague in a shared task points to its materials by their ids. */
    input: Omit<StartRunRequest, "sessionId"> & { references?: readonly string[] };
    answer: StartRunAnswer;
  };
  abort: { input: { withdraw?: boolean; entirely?: boolean }; answer: AbortAnswer };
  promote: { input: Request<"promoteRun">; answer: Answer<"promoteRun"> };
  cancel_queued: { input: Request<"cancelQueuedRun">; answer: Answer<"cancelQueuedRun"> };
  decide: { input: Request<"resolveApproval">; answer: Answer<"resolveApproval"> };
  answer: { input: Request<"answerInteraction">; answer: Answer<"answerInteraction"> };
  dismiss: { input: Request<"cancelInteraction">; answer: Answer<"cancelInteraction"> };
  switch_mode: {
    input: { proposalId: string; outcome: "approved" | "cancelled" };
    answer: InteractionAnswer;
  };
  /**
   * The window is told all that is open, and what follows, for as long as it asks again from time to time. The host may
   * have forgotten it by then.
   */
  watch: { input: { watcher: string; isRenewal: boolean }; answer: { isHeard: boolean } };
  unwatch: { input: { watcher: string }; answer: null };
}

export type CallElsewhere = {
  [Kind in keyof CallsElsewhere]: { kind: Kind; input: CallsElsewhere[Kind]["input"] };
}[keyof CallsElsewhere];

/** A window's word counts for so long. It asks again three times meanwhile. */
export const WATCH_LASTS_MS = 60_000;

/** What such a window is told, in the order of `number`, which begins at 1. */
export interface StreamBatch {
  watcher: string;
  number: number;
  messages: EngineStreamMessage[];
}

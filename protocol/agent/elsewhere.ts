import type { AgentEngineOperations } from "../host/agentEngine.ts";
import type { EngineStreamMessage } from "./events.ts";
import type { AbortAnswer, StartRunAnswer, StartRunRequest } from "./operations.ts";

/**
 * What becomes of an operation of the engine when its conversation belongs to another of the person's devices.
 *
 * - `call`: it is passed on to that device, by this name. What is "of" a run, a question or a subagent, whoever has that
 *   knows: this computer is asked first. What is "of" the conversation, the device with its files does.
 * - "there": only that device can do it. Other windows offer no button for it.
 * - "here": it concerns this computer, or is the same on all of them.
 */
export const WHEN_ELSEWHERE = {
  startRun: { call: "start", of: "conversation" },
  abortRun: { call: "abort", of: "run" },
  promoteRun: { call: "promote", of: "run" },
  cancelQueuedRun: { call: "cancel_queued", of: "run" },
  cancelSubagent: { call: "cancel_subagent", of: "run" },
  resolveApproval: { call: "decide", of: "run" },
  answerInteraction: { call: "answer", of: "run" },
  cancelInteraction: { call: "dismiss", of: "run" },
  executeModeSwitch: { call: "switch_mode", of: "run" },
  notifyModeSwitched: { call: "choose_mode", of: "conversation" },
  notifyApprovalModeChanged: { call: "choose_approval", of: "conversation" },
  readSubagentSession: { call: "read_subagent", of: "conversation" },
  readTurnChanges: { call: "read_turn_changes", of: "conversation" },
  previewRewind: { call: "preview_rewind", of: "conversation" },
  readFileChange: { call: "read_file_change", of: "conversation" },
  rewindSession: { call: "rewind", of: "conversation" },
  undoRewind: { call: "undo_rewind", of: "conversation" },
  forkLocalSession: { call: "fork", of: "conversation" },
  retryTool: "there",
  readMadePicture: "there",
  readModelRequests: "there",
  prewarmRuntime: "here",
  // what happens elsewhere is heard by the calls "watch" and "unwatch"
  watchSession: "here",
  unwatchSession: "here",
  onStreamEvent: "here",
  getState: "here",
  readTranscript: "here",
  compactSession: "here",
  // both go along with each message
  setSessionModelParamOverrides: "here",
  setSessionContext: "here",
  followFolder: "here",
  initCapabilityIdentity: "here",
  upsertHostTurnState: "here",
  invalidateAgentConfigCache: "here",
  confirmAutomation: "here",
  isAutomationConfirmed: "here",
  resetAccountSync: "here",
} as const satisfies Record<
  keyof AgentEngineOperations,
  "here" | "there" | { call: string; of: "run" | "conversation" }
>;

type Table = typeof WHEN_ELSEWHERE;
export type PassedOn = {
  [Name in keyof Table]: Table[Name] extends object ? Name : never;
}[keyof Table];

export type RequestElsewhere<Name extends PassedOn> = Omit<
  Extract<Parameters<AgentEngineOperations[Name]>[0], object>,
  "sessionId" | "organizationId"
>;
export type AnswerElsewhere<Name extends PassedOn> = Awaited<ReturnType<AgentEngineOperations[Name]>>;

type PassedCalls = {
  [Name in PassedOn as Table[Name]["call"]]: { input: RequestElsewhere<Name>; answer: AnswerElsewhere<Name> };
};

/**
 * What people do from one of their devices with an agent that works on another. It is a window's call, and less of it:
 * the agent's own device takes no leave from afar, and frees nobody.
 */
export interface CallsElsewhere extends Omit<PassedCalls, "start" | "abort"> {
  start: {
    /** A colleague in a shared task points to its materials by their ids. */
    input: Omit<StartRunRequest, "sessionId"> & { references?: readonly string[] };
    answer: StartRunAnswer;
  };
  abort: { input: { withdraw?: boolean; entirely?: boolean }; answer: AbortAnswer };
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

export const CALLS_ELSEWHERE = [
  ...Object.values(WHEN_ELSEWHERE).flatMap((row) => (typeof row === "object" ? row.call : [])),
  "watch",
  "unwatch",
] as const;

/** Which operation of the device's own engine a call has done. */
export const operationOf = (kind: string): PassedOn | undefined =>
  (Object.keys(WHEN_ELSEWHERE) as PassedOn[]).find((name) => WHEN_ELSEWHERE[name].call === kind);

/**
 * The code with which a host refuses what concerns a run or subagent that it doesn't know: another device may have it.
 * Of a question it says "not_found".
 */
export const NOT_MINE = "NOT_MINE";

/** A window's word counts for so long. It asks again three times meanwhile. */
export const WATCH_LASTS_MS = 60_000;

/** What such a window is told, in the order of `number`, which begins at 1. */
export interface StreamBatch {
  watcher: string;
  number: number;
  messages: EngineStreamMessage[];
}

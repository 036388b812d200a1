import type { EngineStreamMessage } from "./events.ts";
import type { ApprovalDecision, InteractionOutcome } from "./interactions.ts";
import type { ContentBlock, MessageAttachment, StoredMessage } from "./messages.ts";
import type { ToolErrorKind } from "./toolResults.ts";

/** Always ask, run what stays in the workspace, or run everything. From strict to free. */
export const APPROVAL_MODES = ["always_ask", "auto", "full_access"] as const;
export type ApprovalMode = (typeof APPROVAL_MODES)[number];

/** What an agent may do at all: answer and read, work, plan, or lead a group. */
export const AGENT_MODES = ["ask", "agent", "plan", "group"] as const;
export type AgentMode = (typeof AGENT_MODES)[number];

/** The modes, from what changes nothing to what may do all. */
const BY_FREEDOM: readonly AgentMode[] = ["ask", "plan", "agent", "group"];

export const isFreerMode = (mode: AgentMode, other: AgentMode): boolean =>
  BY_FREEDOM.indexOf(mode) > BY_FREEDOM.indexOf(other);

type Outcome = { success: boolean; error?: string };

/**
 * How the pages run agents on this computer. A refusal is an answer with `success: false`, never a rejection, but for
 * `NOT_MINE`: what this computer doesn't know is neither done nor gone.
 */
export interface AgentRunOperations {
  /** Somebody writes the first message of a new task: what every run needs is made ready meanwhile. */
  prewarmRuntime(): Promise<Outcome>;
  /**
   * Starts a turn, or puts it into the session's queue. The same `clientMessageId` again gives the first answer,
   * never a second run. Answers once the person's message is safely on disk.
   */
  startRun(request: StartRunRequest): Promise<StartRunAnswer>;
  /**
   * Has this window hear the session's events from now on. May be asked again at any time. Answers how freely its agent
   * works, as far as the host knows: that of an automation nobody has chosen in a window.
   */
  watchSession(
    sessionId: string,
    access?: { shareId?: string },
  ): Promise<Outcome & { approvalMode?: ApprovalMode }>;
  unwatchSession(sessionId: string): Promise<Outcome>;
  onStreamEvent(listener: (message: EngineStreamMessage) => void): () => void;
  /** The state of one session (`sessionId: ""` in the answer: this host doesn't run it), or of all that are busy. */
  getState(request?: { sessionId?: string }): Promise<EngineState>;
  /**
   * Answers when the run has ended. `withdraw` also takes the person's message back; `entirely` lets nothing go on
   * here: commands in the background end, and what waits stays until it is sent.
   */
  abortRun(sessionId: string, options?: { withdraw?: boolean; entirely?: boolean }): Promise<AbortAnswer>;
  /** Sends a waiting turn now: the run that is at work is stopped. */
  promoteRun(request: { sessionId: string; runId: string }): Promise<PromoteAnswer>;
  cancelQueuedRun(request: {
    sessionId: string;
    runId: string;
  }): Promise<{ cancelled: boolean; error?: string; queuedRunIds: string[] }>;
  resolveApproval(answer: {
    sessionId: string;
    batchId: string;
    decisions: ApprovalDecision[];
  }): Promise<InteractionAnswer>;
  answerInteraction(answer: {
    sessionId: string;
    interruptId: string;
    payload: Record<string, unknown>;
  }): Promise<InteractionAnswer>;
  /** The agent is told that the person didn't answer, and why; its run goes on. */
  cancelInteraction(request: {
    sessionId: string;
    kind: "ask" | "approval";
    requestKey: string;
    reason: string;
  }): Promise<InteractionAnswer>;
  /** Holds from the next decision on. `applied` is false when a limit of the workspace or organisation forbids it. */
  notifyApprovalModeChanged(change: {
    sessionId: string;
    approvalMode: string;
  }): Promise<Outcome & { applied?: boolean }>;
  notifyModeSwitched(change: {
    sessionId: string;
    organizationId: string;
    toMode: string;
    fromMode?: string;
  }): Promise<Outcome>;
  /**
   * Has the model read a summary in the place of older messages, whose words stay for people. Answers when it is there.
   * The codes "STILL_RUNNING" and "NOTHING_TO_CONDENSE" say why not.
   */
  compactSession(request: {
    sessionId: string;
    organizationId: string;
    /** What the summary shall keep above all. */
    focus?: string;
    /** The model that writes the summary; without one that of the last run. */
    modelId?: string;
  }): Promise<Outcome & { code?: string }>;
  setSessionModelParamOverrides(sessionId: string, overrides: ModelParamOverrides | null): Promise<Outcome>;
  /** Where the person is: space, open tabs, time zone. The next turn tells the agent. */
  setSessionContext(request: { sessionId: string; context: Record<string, unknown> }): Promise<Outcome>;
  /** The messages as this computer keeps them: for opening a session offline, and after a lost stream. */
  readTranscript(request: {
    sessionId: string;
    organizationId: string;
    /** How many of the newest messages to read. */
    limit?: number;
    /** Whether what was taken back on another device is missing: the server is asked first. */
    isLevel?: boolean;
  }): Promise<{ exists: boolean; messages: StoredMessage[]; hasEarlier?: boolean }>;
  retryTool(request: {
    sessionId: string;
    toolName: string;
    input: Record<string, unknown>;
  }): Promise<{ success: boolean; result?: unknown; error?: string; error_kind?: ToolErrorKind }>;
}

export interface StartRunRequest {
  sessionId: string;
  /** The text for the agent. */
  message: string;
  options: RunOptions;
  /** Whether the message has waited on another device, and waits on until somebody sends it. */
  isHeld?: boolean;
}

/** Who gets the agent's answer besides its person, and mostly has asked for it. */
export interface Asker {
  /** Missing for a program. The agent's own person, where others read along. */
  userId?: string;
  name: string;
  /** From where they ask: a small program of the person's, a group, or a task that was shared with them. */
  place: "nimlet" | "group" | "share";
  /** The group, in which everybody reads the answer. */
  group?: { id: string; name: string };
  /** Whether they came after the agent: its person hasn't agreed yet that it reads for them. */
  isNew?: boolean;
}

/** What the page knows of a turn. Rights and modes in here can only narrow what the host allows by itself. */
export interface RunOptions {
  clientMessageId: string;
  organizationId: string;
  organizationName?: string;
  /** Where the run works. */
  spaceId?: string;
  spaceName?: string;
  workspaceId?: string;
  /** The folder in which the agent works. This only names it: it counts when the person chose it on this computer. */
  workingDir?: string;
  agentId?: string;
  modelId?: string;
  /** A model of this computer, where the person has chosen it for whoever works for their agents. */
  subagentModelId?: string;
  agentMode?: AgentMode;
  approvalMode?: ApprovalMode;
  attachments?: MessageAttachment[];
  appContext?: Record<string, unknown>;
  /** What the bubble shows when that differs from the message. */
  displayMessage?: string;
  triggeredBy?: string;
  /** Whether nobody sits before the conversation who could answer a question. */
  isUnattended?: boolean;
  /** Who asks, where it isn't the person. This only narrows what the agent may do and know. */
  asker?: Asker;
  /** Whether the asker has a window in which they could begin a task themselves. */
  maySuggestTask?: boolean;
  replyTo?: { messageId: string; preview: string };
  contextBlocks?: ContentBlock[];
  userMessageBlocks?: ContentBlock[];
  modelContextWindow?: number;
  /** Whether the person has sent it from another of their devices: then nothing runs with full access. */
  isFromElsewhere?: boolean;
}

export type StartRunAnswer =
  | { success: true; runDisposition: "started"; runId: string }
  /** `queuePosition` is 1 for the next in line. */
  | { success: true; runDisposition: "queued"; runId: string; queuePosition: number }
  | { success: false; error: string; code?: string };

export interface EngineState {
  sessionId?: string;
  busy: boolean;
  queuedRunIds?: string[];
  /** The latest run of one session that has begun here, whether or not it goes on. */
  lastRunId?: string;
  busySessions?: { sessionId: string; queuedRunIds: string[] }[];
}

export interface AbortAnswer {
  /** Whether a run of this host was stopped. */
  localHit: boolean;
  remoteRequested: boolean;
  remoteAccepted: boolean;
  remotePublished: boolean;
}

interface PromoteAnswer {
  promoted: boolean;
  error?: string;
  abortedActive: boolean;
  abortedRunId?: string;
  queuedRunIds: string[];
}

export interface InteractionAnswer extends Outcome {
  status: InteractionOutcome;
}

export interface ModelChoices {
  reasoning_effort?: string;
  thinking_mode?: string;
  /** How carefully the model works: one of `PERFORMANCE_PROFILES`. */
  performance_profile?: string;
}

export interface ModelParamOverrides extends ModelChoices {
  /** What the person last chose for each model of the session. */
  by_model?: Readonly<Record<string, ModelChoices>>;
}

/** What an agent may touch in a workspace, as this computer knows it. */
export interface WorkspaceSnapshot {
  root: string | null;
  allowedPaths: string[];
  /** The freest mode that the workspace's owner allows. */
  ceiling: ApprovalMode;
}

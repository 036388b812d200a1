import { setTimeout as sleep } from "node:timers/promises";
import type {
  CapabilityNotice,
  CompactionNotice,
  ModelRetry,
  ToolNotice,
  ToolProgressNotice,
} from "#protocol/agent/events.ts";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import type { AgentMode } from "#protocol/agent/operations.ts";
import type { RunStatus } from "#protocol/api/chat.ts";
import { messageOf } from "../../core/failure.ts";
import type { Log } from "../../core/log.ts";
import type {
  ChildRef,
  Prompt,
  RunRef,
  RunReport,
  SessionRef,
  ToolRunner,
  Transcript,
  Transcripts,
  TurnFiles,
} from "../contracts.ts";
import type { OpenModel } from "../models/models.ts";
import { SYNC_PATIENCE_MS } from "./constants.ts";
import type { Draft } from "./draft.ts";
import type { Journal, RunRecord } from "./journal.ts";
import type { PartialKeeper } from "./partial.ts";
import { questionOf } from "./question.ts";
import { runRefOf } from "./runRef.ts";
import type { RunLimits } from "./limits.ts";
import { endOf, performRun, resultOf, type RunEnd } from "./run.ts";
import type { SessionTeller, WatchedStream } from "./stream.ts";

/** What every run of the engine needs. */
export interface RunServices {
  log: Log;
  transcripts: Transcripts;
  tools: ToolRunner;
  openModel(run: RunRef): Promise<OpenModel>;
  /** What the model is told besides the message, in front of it. */
  contextOf(run: RunRef, message: string): Promise<string>;
  readPrompt(reading: PromptReading): Promise<Omit<Prompt, "tools">>;
  /** Called when it is kept what a run did to files, as its last answer says. */
  filesKept(run: RunRef, turn: TurnWords, files: TurnFiles): Promise<void>;
  /** How freely the agent may work, before it does. */
  readLimits(run: RunRef): Promise<unknown>;
  limitsOf(run: RunRef): RunLimits;
}

export interface TurnWords {
  question: string | undefined;
  answerId: string;
}

interface PromptReading {
  run: RunRef;
  model: OpenModel;
  /** The tools that the model is offered with the prompt. */
  tools: Prompt["tools"];
  transcript: Transcript;
  /** Whether the service has just said that the conversation is too long. */
  isTooLong: boolean;
  /** Set when the person wants the conversation condensed now. */
  asked?: { focus: string };
  tell(notice: CompactionNotice): void;
}

interface TurnSurroundings {
  session: SessionRef;
  agentMode: AgentMode;
  /** The subagent whose turn this is. */
  child?: ChildRef;
  services: RunServices;
  openTranscript(): Promise<Transcript>;
  journal: Pick<Journal, "change">;
  stream: WatchedStream;
  partial: PartialKeeper;
  /** Messages that the agent has to read with its next step. */
  takeNews(): StoredMessage[];
  queueDepth(): number;
  /** What the last run left behind is in order. */
  isTidy: Promise<unknown>;
}

export type Turn = ReturnType<typeof createTurn>;

/** One run from the person's message to its end, as the windows, the backend and the journal hear of it. */
export function createTurn(record: RunRecord, around: TurnSurroundings) {
  const { services, journal, stream, partial } = around;
  const { log, tools } = services;
  const { runId } = record;
  const startedAt = Date.now();
  const stop = new AbortController();
  const run = runRefOf(around.session, record, around.agentMode, stop.signal, around.child);
  /** What was told of the calls under way. */
  const calls = new Map<string, (ToolNotice | ToolProgressNotice)[]>();
  /** What the model can't do; known with its first prompt. */
  let shortcomings: CapabilityNotice[] | undefined;
  let asked: { model: OpenModel; messages: Prompt["messages"] } | undefined;
  let retry: ModelRetry | undefined;
  let transcript: Transcript | undefined;
  let draft: Draft | undefined;
  let waitingFor: string | null = null;
  let isWithdrawn = false;
  let isSuperseded = false;

  return {
    run,
    stop: (reason: Error) => stop.abort(reason),
    /** Has the run's message taken back with its end. */
    withdraw: () => void (isWithdrawn = true),
    /** A new message waits: the model isn't asked again. */
    supersede: () => void (isSuperseded = true),
    draft: () => draft,
    report: reportProgress,

    /** Tells that an approval or a question holds the turn up, or no longer does. */
    waitFor(key: string | null) {
      waitingFor = key;
      reportProgress();
    },

    noteCall(notice: ToolNotice | ToolProgressNotice) {
      const { tool_call_id: id, notice_type: type } = notice;
      if (type === "tool_started") calls.set(id, [notice]);
      else if (type === "tool_progress") calls.set(id, [...(calls.get(id) ?? []).slice(0, 1), notice]);
      else calls.delete(id);
    },

    /** Tells a window that comes late how the turn stands. */
    retell(tell: SessionTeller) {
      draft?.retell((part) => tell.part(run.traceId, part));
      for (const notice of [...calls.values()].flat())
        tell.event({ type: "agent.stream.system_notice", payload: notice });
      for (const payload of shortcomings ?? []) tell.event({ type: "agent.stream.capability", payload });
      if (retry && retry.next_try_at > Date.now())
        tell.event({ type: "agent.stream.model_retry", payload: retry });
    },

    async perform(): Promise<RunEnd> {
      const end = await work().catch((error: unknown) => {
        log.write("warn", "agents", `a run could not begin: ${messageOf(error)}`, { run: runId });
        const failed = endOf(error, run.signal);
        stream.emit({ type: "agent.stream.done", payload: resultOf(run, failed) });
        return failed;
      });
      follow(undefined);
      if (isWithdrawn) await noting("a message can't be taken back", takeBack());
      if (!run.signal.aborted)
        await Promise.race([transcript?.synced(), sleep(SYNC_PATIENCE_MS, undefined, { ref: false })]);
      tellEnd(end);
      await noting("the journal can't be written", journal.change({ runId, state: end.state }));
      return end;
    },
  };

  async function work(): Promise<RunEnd> {
    let opening: Promise<OpenModel> | undefined = services.openModel(run);
    // whoever waits for it hears of its failure
    opening.catch(() => undefined);
    const [context, opened] = await Promise.all([
      services.contextOf(run, record.message),
      around.openTranscript(),
      journal.change({ runId, state: "running" }),
    ]);
    transcript = opened;
    const question = questionOf(run, record.message, context);
    await opened.put(question);
    const { id } = question;
    stream.emit({
      type: "agent.stream.user",
      payload: { message: question, message_ids: [{ server_id: id, client_event_id: id }] },
    });
    stream.emit({
      type: "agent.stream.lifecycle",
      payload: { phase: "start", run_id: runId, started_at: startedAt },
    });
    reportProgress();
    const end = await performRun(run, {
      stream,
      transcript: opened,
      tools,
      log,
      async openModel() {
        const first = opening;
        opening = undefined;
        return first ?? services.openModel(run);
      },
      async readPrompt(found, offered, isTooLong) {
        for (const message of around.takeNews()) await opened.put(message);
        const tell = (payload: CompactionNotice) => stream.emit({ type: "agent.stream.compaction", payload });
        const reading = { run, model: found, tools: offered, transcript: opened, isTooLong, tell };
        const prompt = await services.readPrompt(reading);
        if (!shortcomings) await tellShortcomings(found, prompt.messages);
        asked = { model: found, messages: prompt.messages };
        return prompt;
      },
      limits: () => services.limitsOf(run),
      isReady: Promise.all([around.isTidy, services.readLimits(run)]),
      isSuperseded: () => isSuperseded,
      tellRetry(payload) {
        retry = payload;
        stream.emit({ type: "agent.stream.model_retry", payload });
      },
      onDraft: follow,
    });
    // some wishes a service refuses only once it is asked for an answer
    if (asked) await noting("a model's limits are unknown", tellShortcomings(asked.model, asked.messages));
    return end;
  }

  async function tellShortcomings(model: OpenModel, messages: Prompt["messages"]) {
    const told = shortcomings?.map(({ feature }) => feature) ?? [];
    const found = await model.shortcomings(messages);
    shortcomings = found.map((one) => ({ ...one, model: model.id, model_name: model.name }));
    for (const payload of shortcomings)
      if (!told.includes(payload.feature)) stream.emit({ type: "agent.stream.capability", payload });
  }

  function follow(next: Draft | undefined) {
    draft = next;
    partial.follow(next);
  }

  function tellEnd(end: RunEnd) {
    const endedAt = Date.now();
    stream.emit({
      type: "agent.stream.lifecycle",
      payload: {
        phase: PHASES[end.state],
        run_id: runId,
        started_at: startedAt,
        ended_at: endedAt,
        duration_ms: endedAt - startedAt,
      },
    });
    report(end.state, {
      ended_at: new Date(endedAt).toISOString(),
      error_class: end.state === "failed" ? end.error.info.error_class : null,
    });
  }

  function reportProgress() {
    report(waitingFor ? "waiting_user" : "running", { waiting_interaction_id: waitingFor });
  }

  function report(status: RunStatus, more: Partial<RunReport>) {
    transcript?.reportRun({
      run_id: runId,
      status,
      queue_depth: around.queueDepth(),
      started_at: new Date(startedAt).toISOString(),
      ...more,
    });
  }

  /** Takes the message back, unless the agent has already done something for it. */
  async function takeBack() {
    const all = (await transcript?.read()) ?? [];
    const ofRun = all.filter((message) => message.agent_run_id === runId);
    const hasActed = ofRun.some(({ content_blocks_json: blocks }) =>
      blocks?.some(({ type }) => type === "tool_use"),
    );
    if (hasActed) return;
    for (const { id } of ofRun) await transcript?.remove(id);
    const message_ids = ofRun.map(({ id }) => id);
    stream.emit({ type: "agent.stream.rollback", payload: { message_ids } });
  }

  async function noting(what: string, task: Promise<unknown>) {
    await task.catch((error) => log.write("error", "agents", `${what}: ${messageOf(error)}`, { run: runId }));
  }
}

const PHASES = {
  completed: "end",
  failed: "error",
  cancelled: "terminated",
  interrupted: "terminated",
} as const;

import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import type { CompactionNotice, RunSync, ToolNotice, ToolProgressNotice } from "#protocol/agent/events.ts";
import { type ContentBlock, isBlock, type StoredMessage } from "#protocol/agent/messages.ts";
import {
  AGENT_MODES,
  type RunOptions,
  type StartRunAnswer,
  type StartRunRequest,
} from "#protocol/agent/operations.ts";
import type { RunStatus } from "#protocol/api/chat.ts";
import type { ConnectedPages, Page } from "../../bridge/connectedPages.ts";
import { messageOf } from "../../core/failure.ts";
import type { Log } from "../../core/log.ts";
import type {
  FinishedCall,
  Prompt,
  RunRef,
  RunReport,
  SessionRef,
  ToolRunner,
  Transcript,
  Transcripts,
} from "../contracts.ts";
import type { OpenModel } from "../models/models.ts";
import { sessionFolder } from "../sessionFolder.ts";
import { nextNumber } from "./clock.ts";
import { ABORT_PATIENCE_MS, SYNC_PATIENCE_MS } from "./constants.ts";
import type { Draft } from "./draft.ts";
import { createInteractionLine } from "./interactions.ts";
import { openJournal, type RunRecord } from "./journal.ts";
import { createPartialKeeper } from "./partial.ts";
import { questionOf } from "./question.ts";
import { recoverRuns } from "./recovery.ts";
import { endOf, NORVANE_ENDS, performRun, resultOf, type RunEnd } from "./run.ts";
import { createStream } from "./stream.ts";

export interface SessionSurroundings {
  /** The folder below which each account has its own. */
  accounts: string;
  pages: Pick<ConnectedPages, "emitTo">;
  log: Log;
  transcripts: Transcripts;
  tools: ToolRunner;
  openModel(run: RunRef): Promise<OpenModel>;
  /** What the model is told besides the message, in front of it. */
  contextOf(run: RunRef): Promise<string>;
  readPrompt(reading: PromptReading): Promise<Omit<Prompt, "tools">>;
  /** How freely the agent may work, before it does. */
  readLimits(): Promise<void>;
  maxSteps(run: RunRef): number;
}

export interface PromptReading {
  run: RunRef;
  model: OpenModel;
  transcript: Transcript;
  /** The service has just said so. */
  isTooLong: boolean;
  tell(notice: CompactionNotice): void;
}

interface ActiveRun {
  run: RunRef;
  record: RunRecord;
  startedAt: number;
  stop: AbortController;
  ended: Promise<void>;
  isWithdrawn: boolean;
  isSuperseded: boolean;
  /** The approval or question that holds it up. */
  waitingFor: string | null;
  draft?: Draft | undefined;
  /** What was told of the calls under way. */
  calls: Map<string, (ToolNotice | ToolProgressNotice)[]>;
}

export type Session = Awaited<ReturnType<typeof openSession>>;

/** One conversation: its run under way, those that wait behind it, and the windows that watch. */
export async function openSession(ref: SessionRef, around: SessionSurroundings) {
  const { log, tools } = around;
  const journal = await openJournal(around.accounts, ref);
  await recoverRuns(around.accounts, ref, { journal, transcripts: around.transcripts });
  const stream = createStream(ref.sessionId, around.pages, retell);
  const partial = createPartialKeeper(sessionFolder(around.accounts, ref));
  const line = createInteractionLine({
    emit: stream.emit,
    keep: (message) => noting("a question can't be kept", transcript?.put(message)),
    onWaiting(key) {
      if (!active) return;
      active.waitingFor = key;
      reportProgress(active);
    },
  });
  const starting = new Map<string, Promise<StartRunAnswer>>();
  let transcript: Transcript | undefined;
  let active: ActiveRun | undefined;
  let waiting = journal.runs().filter(({ state }) => state === "queued");
  /** They wait until somebody sends them, as what an earlier start of the host left. */
  const held = new Set(waiting.map(({ runId }) => runId));
  /** What the agent has to hear of with its next step. */
  let news: { text: string; options: RunOptions }[] = [];
  /** The person stopped the last run: the agent doesn't go on by itself. */
  let wasStopped = false;
  /** The last run's traces are being put in order. */
  let tidying: Promise<unknown> = Promise.resolve();

  return {
    ref,
    line,
    watch: (page: Page) => stream.watch(page),
    unwatch: (page: Page) => stream.unwatch(page),
    state: () => ({ busy: active !== undefined, queuedRunIds: queuedRunIds() }),

    /** The same message again gets the first answer. */
    start(request: StartRunRequest): Promise<StartRunAnswer> {
      const id = request.options.clientMessageId;
      const known = journal.runs().find(({ options }) => options.clientMessageId === id);
      if (known) return Promise.resolve(answerOf(known));
      const started = starting.get(id) ?? start(request).finally(() => starting.delete(id));
      starting.set(id, started);
      return started;
    },

    /** False when nothing was under way. Answers when it has ended. */
    async abort({ withdraw = false } = {}): Promise<boolean> {
      if (!active) return false;
      active.isWithdrawn = withdraw;
      await stop(active);
      return true;
    },

    async promote(runId: string) {
      const record = waiting.find((run) => run.runId === runId);
      const running = active;
      if (!record) return { promoted: false, error: "This message no longer waits.", abortedActive: false };
      held.delete(runId);
      waiting = [record, ...waiting.filter((run) => run !== record)];
      if (!running) next();
      else await stop(running);
      return {
        promoted: true,
        abortedActive: running !== undefined,
        ...(running && { abortedRunId: running.run.runId }),
      };
    },

    async cancelQueued(runId: string): Promise<boolean> {
      if (!waiting.some((run) => run.runId === runId)) return false;
      waiting = waiting.filter((run) => run.runId !== runId);
      stream.emit({ type: "agent.stream.message_dequeued", payload: { run_id: runId } });
      queueChanged();
      await noting("the journal can't be written", journal.change({ runId, state: "cancelled" }));
      await settleWhenIdle();
      return true;
    },

    /** What the agent may do at all, from its next step on. What it asked for under the old mode is dropped. */
    switchMode(mode: string): boolean {
      const next = AGENT_MODES.find((known) => known === mode);
      if (!next) return false;
      if (active) active.run.agentMode = next;
      line.dismissOpen("The person has changed what you may do.");
      return true;
    },

    /** The start, progress or end of a call. */
    notify(run: RunRef, notice: ToolNotice | ToolProgressNotice) {
      if (active?.run === run) noteCall(active.calls, notice);
      stream.emit({ type: "agent.stream.system_notice", payload: notice });
    },

    /** A command that went on by itself has ended: its answer is told anew, and the agent goes on with it. */
    async commandEnded(run: RunRef, { call, block, message }: FinishedCall & { message: string }) {
      await noting("a command's end can't be kept", replaceResult(run, call.id, block));
      news.push({ text: message, options: run.options });
      if (!active && !wasStopped) await tellNews();
    },

    /** Somebody else works here now, or Norvane ends: what waits stays until it is sent. */
    async pause(reason?: Error) {
      for (const { runId } of waiting) held.add(runId);
      if (active) await stop(active, reason);
    },

    async close() {
      await this.pause(NORVANE_ENDS);
      stream.close();
    },
  };

  async function start({ message, options }: StartRunRequest): Promise<StartRunAnswer> {
    const isNext = !active || line.canPassOver();
    const record: RunRecord = {
      runId: randomUUID(),
      createdAt: new Date().toISOString(),
      message,
      options,
      state: "queued",
      queuePosition: isNext ? 0 : queuedRunIds().length + 1,
    };
    await journal.add(record);
    waiting = isNext ? [record, ...waiting] : [...waiting, record];
    if (isNext && active) {
      active.isSuperseded = true;
      line.passOver();
    }
    if (!active) next();
    else {
      if (!isNext) stream.emit(queuedEvent(record, waiting.length));
      queueChanged();
    }
    return answerOf(record);
  }

  /** Begins what waits first, unless it waits for somebody to send it. */
  function next() {
    const record = nextInLine();
    if (active || !record) return;
    waiting = waiting.filter((run) => run !== record);
    const stop = new AbortController();
    const { runId, options } = record;
    const run: RunRef = {
      session: ref,
      runId,
      messageId: options.clientMessageId,
      traceId: randomUUID(),
      options,
      agentMode: options.agentMode ?? "agent",
      signal: stop.signal,
    };
    const begun: ActiveRun = {
      run,
      record,
      stop,
      startedAt: Date.now(),
      calls: new Map(),
      ended: Promise.resolve(),
      isWithdrawn: false,
      isSuperseded: false,
      waitingFor: null,
    };
    active = begun;
    begun.ended = noting("a run ended badly", perform(begun));
  }

  async function perform(current: ActiveRun) {
    const { run, startedAt } = current;
    const { runId } = run;
    stream.keepAlive(true);
    tellRunSync();

    const end = await work(current).catch((error: unknown): RunEnd => {
      const failed = endOf(error, run.signal);
      log.write("warn", "agents", `a run could not begin: ${messageOf(error)}`, { run: runId });
      stream.emit({ type: "agent.stream.done", payload: resultOf(run, failed) });
      return failed;
    });
    current.draft = undefined;
    partial.follow(undefined);
    tidying = noting("a run's traces can't be kept", tools.endRun(run));
    if (current.isWithdrawn) await noting("a message can't be taken back", withdraw(run));
    if (!run.signal.aborted)
      await Promise.race([transcript?.synced(), sleep(SYNC_PATIENCE_MS, undefined, { ref: false })]);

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
    await noting("the journal can't be written", journal.change({ runId, state: end.state }));
    report(current, end.state, {
      ended_at: new Date(endedAt).toISOString(),
      error_class: end.state === "failed" ? (end.error.info.error_class ?? null) : null,
    });

    // nobody may see the session idle before its last word
    active = undefined;
    stream.keepAlive(false);
    tellRunSync(runId);
    stream.end(
      end.state === "failed"
        ? { reason: "errored", error: end.error.message }
        : { reason: end.state === "completed" ? "completed" : "aborted" },
    );
    wasStopped = end.state === "cancelled";
    next();
    if (!active && !wasStopped) await tellNews();
    await settleWhenIdle();
  }

  /** Begins a run of the agent's own with what it has to hear of. */
  async function tellNews() {
    const [first] = news.splice(0, 1);
    if (!first) return;
    await noting(
      "the agent can't be told of a command's end",
      start({
        sessionId: ref.sessionId,
        message: first.text,
        options: { ...withoutMessage(first.options), clientMessageId: randomUUID(), triggeredBy: NEWS },
      }),
    );
  }

  async function replaceResult(run: RunRef, callId: string, block: ContentBlock) {
    if (active?.draft?.replaceResult(callId, block)) return;
    const kept = transcript ?? (await around.transcripts.open(ref));
    for (const message of (await kept.read()).toReversed()) {
      const blocks = message.content_blocks_json ?? [];
      const index = blocks.findIndex((one) => isBlock(one, "tool_result") && one.tool_use_id === callId);
      if (index < 0) continue;
      const { block_id = `${callId}-result`, arrival_seq = nextNumber() } = blocks[index]!;
      await kept.put({
        ...message,
        content_blocks_json: blocks.with(index, { ...block, block_id, arrival_seq }),
      });
      const payload = { message_id: message.id, index, block_id, arrival_seq, block };
      stream.part(run.traceId, { type: "agent.stream.content_block_start", payload });
      return;
    }
  }

  async function work(current: ActiveRun): Promise<RunEnd> {
    const { run, record } = current;
    const model = around.openModel(run);
    // whoever waits for it hears of its failure
    model.catch(() => undefined);
    const context = around.contextOf(run);
    [transcript] = await Promise.all([
      around.transcripts.open(ref),
      journal.change({ runId: run.runId, state: "running" }),
    ]);
    const question = questionOf(run, record.message, await context);
    await transcript.put(question);
    const { id } = question;
    stream.emit({
      type: "agent.stream.user",
      payload: { message: question, message_ids: [{ server_id: id, client_event_id: id }] },
    });
    stream.emit({
      type: "agent.stream.lifecycle",
      payload: { phase: "start", run_id: run.runId, started_at: current.startedAt },
    });
    reportProgress(current);
    const opened = transcript;
    return performRun(run, {
      stream,
      transcript,
      tools,
      log,
      openModel: () => model,
      async readPrompt(found, isTooLong) {
        for (const { text } of news.splice(0)) await opened.put(newsMessage(text));
        return around.readPrompt({
          run,
          model: found,
          transcript: opened,
          isTooLong,
          tell: (payload) => stream.emit({ type: "agent.stream.compaction", payload }),
        });
      },
      maxSteps: around.maxSteps(run),
      isReady: Promise.all([tidying, around.readLimits()]),
      isSuperseded: () => current.isSuperseded,
      onDraft(draft) {
        current.draft = draft;
        partial.follow(draft);
      },
    });
  }

  /** Takes the person's message back, unless the agent has already done something for it. */
  async function withdraw({ runId, messageId }: RunRef) {
    const all = (await transcript?.read()) ?? [];
    const ofRun = all.filter((message) => message.agent_run_id === runId);
    const hasActed = ofRun.some(({ content_blocks_json: blocks }) =>
      blocks?.some(({ type }) => type === "tool_use"),
    );
    if (hasActed) return;
    for (const id of [...ofRun.map((message) => message.id), messageId]) await transcript?.remove(id);
  }

  /** For a window that comes late: what is open at this moment. */
  function retell(tell: Parameters<Parameters<typeof createStream>[2]>[0]) {
    if (active || waiting.length > 0)
      tell.event({ type: "agent.stream.run_sync", payload: runSync(active?.run.runId) });
    for (const [index, record] of waiting.entries()) tell.event(queuedEvent(record, index + 1));
    const { run, draft, calls } = active ?? {};
    if (run) draft?.retell((part) => tell.part(run.traceId, part));
    for (const notice of [...(calls?.values() ?? [])].flat())
      tell.event({ type: "agent.stream.system_notice", payload: notice });
    line.retell(tell.event);
  }

  async function stop({ stop, ended }: ActiveRun, reason = new Error("The run was stopped.")) {
    stop.abort(reason);
    await Promise.race([ended, sleep(ABORT_PATIENCE_MS, undefined, { ref: false })]);
  }

  function nextInLine() {
    return waiting.find(({ runId }) => !held.has(runId));
  }

  function queuedRunIds() {
    return waiting.map(({ runId }) => runId);
  }

  function queueChanged() {
    tellRunSync(active?.run.runId);
    if (active) reportProgress(active);
  }

  /** `runId` is the one that has just ended, or is under way. */
  function runSync(runId: string | null = null): RunSync {
    const following = nextInLine();
    return {
      session_id: ref.sessionId,
      run_id: active?.run.runId ?? following?.runId ?? runId,
      status: active ? "running" : following ? "queued" : "completed",
      seq: nextNumber(),
      queued_run_ids: queuedRunIds(),
    };
  }

  function tellRunSync(runId?: string) {
    stream.emit({ type: "agent.stream.run_sync", payload: runSync(runId) });
  }

  function reportProgress(current: ActiveRun) {
    const { waitingFor } = current;
    report(current, waitingFor ? "waiting_user" : "running", { waiting_interaction_id: waitingFor });
  }

  function report({ run, startedAt }: ActiveRun, status: RunStatus, more: Partial<RunReport>) {
    transcript?.reportRun({
      run_id: run.runId,
      status,
      queue_depth: waiting.length,
      started_at: new Date(startedAt).toISOString(),
      ...more,
    });
  }

  async function settleWhenIdle() {
    if (!active && waiting.length === 0) await noting("the journal can't be closed", journal.settled());
  }

  async function noting(what: string, task: Promise<unknown> | undefined) {
    await task?.catch((error) =>
      log.write("error", "agents", `${what}: ${messageOf(error)}`, { session: ref.sessionId }),
    );
  }
}

/** So the windows know what no person has written. */
const NEWS = "push-notification";

const OF_ONE_MESSAGE = new Set([
  "attachments",
  "contextBlocks",
  "displayMessage",
  "replyTo",
  "skillSlashInvoke",
  "userMessageBlocks",
]);

/** Model, place and rights of a run, for one that follows from it. */
const withoutMessage = (options: RunOptions): RunOptions =>
  Object.fromEntries(Object.entries(options).filter(([name]) => !OF_ONE_MESSAGE.has(name))) as never;

const newsMessage = (text: string): StoredMessage => ({
  id: randomUUID(),
  role: "user",
  created_at: new Date().toISOString(),
  content: text,
  metadata: { triggered_by: NEWS },
});

const PHASES = {
  completed: "end",
  failed: "error",
  cancelled: "terminated",
  interrupted: "terminated",
} as const;

function answerOf({ runId, queuePosition }: RunRecord): StartRunAnswer {
  return queuePosition > 0
    ? { success: true, runDisposition: "queued", runId, queuePosition }
    : { success: true, runDisposition: "started", runId };
}

function queuedEvent(record: RunRecord, position: number) {
  const { runId, message, options } = record;
  const { clientMessageId: id, displayMessage: content = message, attachments, userMessageBlocks } = options;
  return {
    type: "agent.stream.message_queued" as const,
    payload: {
      run_id: runId,
      queue_position: position,
      message: {
        id,
        role: "user" as const,
        created_at: record.createdAt,
        content,
        client_event_id: id,
        ...(attachments && { attachments_json: attachments }),
        ...(userMessageBlocks && { content_blocks_json: userMessageBlocks }),
      },
    },
  };
}

function noteCall(calls: ActiveRun["calls"], notice: ToolNotice | ToolProgressNotice) {
  const { tool_call_id: id, notice_type: type } = notice;
  if (type === "tool_started") calls.set(id, [notice]);
  else if (type === "tool_progress") calls.set(id, [...(calls.get(id) ?? []).slice(0, 1), notice]);
  else calls.delete(id);
}

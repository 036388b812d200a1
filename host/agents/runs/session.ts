import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import type {
  BackgroundCommands,
  CompactionNotice,
  EngineEvent,
  RunSync,
  ToolNotice,
  ToolProgressNotice,
} from "#protocol/agent/events.ts";
import type { InteractionOutcome } from "#protocol/agent/interactions.ts";
import { isQuestion, type StoredMessage } from "#protocol/agent/messages.ts";
import {
  AGENT_MODES,
  type AgentMode,
  isFreerMode,
  type StartRunAnswer,
  type StartRunRequest,
} from "#protocol/agent/operations.ts";
import { type ToolResult, toolFailure } from "#protocol/agent/toolResults.ts";
import type { ConnectedPages, Page } from "../../bridge/connectedPages.ts";
import { HostFailure, messageOf } from "../../core/failure.ts";
import { createQueues } from "../../core/queue.ts";
import type { FinishedCall, Interaction, RunRef, SessionRef, Transcript } from "../contracts.ts";
import { sessionFolder } from "../sessionFolder.ts";
import { nextNumber } from "./clock.ts";
import { ABORT_PATIENCE_MS } from "./constants.ts";
import { type ChildrenSurroundings, openChildren } from "./children.ts";
import { commandsLeft } from "./commandsLeft.ts";
import { createInteractionLine } from "./interactions.ts";
import { openJournal, type RunRecord, type RunRecordState } from "./journal.ts";
import { type News, newsMessage, newsRequest, replaceResult } from "./news.ts";
import { modeOfRun } from "./mode.ts";
import { createPartialKeeper } from "./partial.ts";
import {
  addFirst,
  addLast,
  hold,
  nextOf,
  positionOf,
  promote,
  type Queue,
  queueAfterRestart,
  type Waiting,
  withoutRun,
} from "./queue.ts";
import { recoverRuns } from "./recovery.ts";
import type { RunEnd } from "./run.ts";
import { NORVANE_ENDS } from "../tools/failure.ts";
import { NEWS } from "../models/contextBlock.ts";
import { runRefOf } from "./runRef.ts";
import { createStream, type SessionTeller } from "./stream.ts";
import { createTurn, type RunServices, type Turn } from "./turn.ts";

export interface SessionSurroundings
  extends RunServices, Pick<ChildrenSurroundings, "openStream" | "chooseWorker"> {
  /** The folder below which each account has its own. */
  accounts: string;
  pages: Pick<ConnectedPages, "emitTo">;
  /**
   * Fails while an agent works in the conversation on another device, and for one that begins by itself where its
   * workspace has gone.
   */
  claim(runId: string, beginsItself: boolean): Promise<void>;
  /** Has the device of its workspace take over a message that waits here. Answers the id of its run there. */
  passOn(waiting: Waiting): Promise<string>;
}

export type Session = Awaited<ReturnType<typeof openSession>>;

/** One conversation: its run under way, those that wait behind it, and the windows that watch. */
export async function openSession(ref: SessionRef, around: SessionSurroundings) {
  const { accounts, log, tools, transcripts } = around;
  const journal = await openJournal(accounts, ref);
  await recoverRuns(accounts, ref, { journal, transcripts, tools });
  const stream = createStream(ref.sessionId, around.pages, retell);
  const partial = createPartialKeeper(sessionFolder(accounts, ref));
  const line = createInteractionLine({
    emit: stream.emit,
    keep: (message) => noting("a question can't be kept", keep(message)),
    onWaiting: (key) => active?.turn.waitFor(key),
  });
  const answers = new Map<string, Promise<StartRunAnswer>>();
  const inTurn = createQueues();
  let transcript: Transcript | undefined;
  let active: { turn: Turn; ended: Promise<void> } | undefined;
  let queue = queueAfterRestart(journal.runs());
  /** What the agent has to hear of with its next step. */
  const news: News[] = [];
  /** Whether the person has stopped the agent, which then doesn't go on by itself. */
  let wasStopped = false;
  /** Whether the conversation itself is being changed. */
  let isResting = false;
  /** What condenses the conversation by the person's wish; what they send meanwhile waits. */
  let condensing: { stop: AbortController; ended: Promise<void> } | undefined;
  /** What goes on in the background; missing until there was something. */
  let background: BackgroundCommands | undefined;
  /** What the last run left behind is being put in order. */
  let tidying: Promise<unknown> = Promise.resolve();
  const children = await openChildren({
    ...around,
    session: ref,
    services: around,
    stream,
    hasEnded: workEnded,
    tell: hearNews,
  });
  await noting("subagents can't be put in order", children.recover(openTranscript));

  return {
    ref,
    line,
    children,
    ask: (run: RunRef, interaction: Interaction, signal: AbortSignal) =>
      children.whileAsking(run, () => line.ask(run, interaction, signal)),
    watch: (page: Page) => stream.watch(page),
    unwatch: (page: Page) => stream.unwatch(page),
    state() {
      const last = journal.runs().findLast(({ state }) => state !== "queued");
      return {
        busy: active !== undefined,
        hasSubagents: children.isAtWork(),
        queuedRunIds: queuedRunIds(),
        ...(last && { lastRunId: last.runId }),
      };
    },

    /** What goes on by itself in the conversation, by its names for people. */
    leftWork: () => [...(background?.commands ?? []).map(({ command }) => command), ...children.atWork()],

    /** Whether nobody has worked in the conversation on this computer. */
    isNew: () => journal.runs().length === 0,

    /** Whether there was a run, whatever has become of it. */
    hasRun: (runId: string) => journal.runs().some((run) => run.runId === runId),

    /** Whether the agent could do more in this mode than now. */
    wouldFree: (mode: AgentMode) => isFreerMode(mode, journal.agentMode()),

    /** Starts a run; the same message again gets the first answer. */
    start(request: Omit<StartRunRequest, "sessionId">): Promise<StartRunAnswer> {
      const id = request.options.clientMessageId;
      const answer = answers.get(id) ?? inTurn("start", () => start(request));
      answers.set(id, answer);
      // what could not be kept may be sent again
      answer.catch(() => answers.delete(id));
      return answer;
    },

    /** Stops the run. False when nothing was under way. Answers when it has ended. */
    async abort({ withdraw = false, entirely = false } = {}): Promise<boolean> {
      const wasActive = active !== undefined || children.isAtWork();
      if (entirely) {
        const waiting = queue;
        await this.pause();
        await tools.endSession(ref);
        await followWorkspace(waiting);
        return wasActive;
      }
      if (!active) return false;
      if (withdraw) active.turn.withdraw();
      await stopActive();
      return true;
    },

    async promote(runId: string) {
      const waiting = queue[positionOf(queue, runId) - 1];
      if (!waiting) return { promoted: false, error: "This message no longer waits.", abortedActive: false };
      if (!active) {
        // its workspace may have gone to another device, which was away until now
        await followWorkspace([{ ...waiting, isHeld: false }]);
        if (positionOf(queue, runId) === 0) return { promoted: true, abortedActive: false };
        await around.claim(runId, true);
      }
      queue = promote(queue, runId);
      const running = active?.turn.run.runId;
      if (running) await stopActive();
      else next();
      return {
        promoted: true,
        abortedActive: running !== undefined,
        ...(running && { abortedRunId: running }),
      };
    },

    async cancelQueued(runId: string): Promise<boolean> {
      if (positionOf(queue, runId) === 0) return false;
      await dequeue(runId);
      await settleWhenIdle();
      return true;
    },

    /** Follows the conversation's workspace, which may have gone to another device: then what waits goes there, too. */
    async followWorkspace() {
      if (active) return;
      await followWorkspace(queue);
      await settleWhenIdle();
    },

    /** Changes what the agent may do at all, from its next step on. What it asked for under the old mode is dropped. */
    switchMode(mode: string): boolean {
      const next = AGENT_MODES.find((known) => known === mode);
      if (!next) return false;
      void noting("the agent's mode can't be kept", journal.switchMode(next));
      if (active) active.turn.run.agentMode = next;
      children.switchMode(next);
      line.dismissWishes("The person has changed what you may do.");
      // behind the wish that was open, others wait their turn
      tools.modeChanged(ref);
      return true;
    },

    /** The person's word on the mode that the agent has proposed. */
    settleProposal(proposalId: string, isApproved: boolean): InteractionOutcome {
      const mode = line.proposedMode(proposalId);
      const outcome = line.answer(proposalId, { approved: isApproved });
      if (isApproved && mode) this.switchMode(mode);
      return outcome;
    },

    /** The start, progress or end of a call. */
    notify(run: RunRef, notice: ToolNotice | ToolProgressNotice) {
      if (run.child) return children.notify(run, notice);
      if (active?.turn.run === run) active.turn.noteCall(notice);
      stream.emit({ type: "agent.stream.system_notice", payload: notice });
    },

    commandsChanged(next: BackgroundCommands) {
      background = next;
      tellBackground(stream);
    },
    commandEnded: (run: RunRef, ended: FinishedCall & { message: string }) =>
      run.child ? children.commandEnded(run, ended) : workEnded(run, ended),

    /** Has only a summary read from now on of what was said. Answers once it is stored. */
    async condense(focus: string, modelId?: string): Promise<void> {
      if (active || isResting || condensing)
        throw new HostFailure("STILL_RUNNING", "The agent is at work. Wait until it has finished.");
      const stop = new AbortController();
      const work = condenseNow({ focus, modelId, signal: stop.signal }).finally(() => {
        condensing = undefined;
        next();
      });
      condensing = { stop, ended: work.catch(() => undefined) };
      await work;
    },

    /** Stops, as somebody else works here now, or Norvane ends: what waits stays until it is sent. */
    async pause(reason?: Error) {
      queue = hold(queue);
      condensing?.stop.abort(reason);
      await Promise.all([active && stopActive(reason), children.stopAll(reason), condensing?.ended]);
    },

    /** Nothing begins here while `work` goes on, and what ran has ended with all that it left behind. */
    atRest<Result>(work: () => Promise<Result>): Promise<Result> {
      return inTurn("start", async () => {
        isResting = true;
        try {
          await this.abort({ entirely: true });
          if (active) throw new HostFailure("STILL_RUNNING", "The agent could not be stopped. Try again.");
          news.length = 0;
          await tidying;
          transcript = undefined;
          return await work();
        } finally {
          isResting = false;
          next();
        }
      });
    },
    emit: stream.emit,

    /** Makes one call again, as the last run would: it is judged, and asked about, like any other. */
    async retryTool(name: string, input: Record<string, unknown>): Promise<ToolResult> {
      // what runs in the background may be ended at any moment
      if (active && name !== "stop_terminal")
        return toolFailure("host_unsupported", "The agent is at work. Wait until it has finished.");
      const last = journal.runs().at(-1);
      if (!last) return toolFailure("resource_not_found", "No agent has worked here on this computer.");
      const run = runRefOf(ref, { ...last, runId: randomUUID() }, journal.agentMode());
      const call = { id: randomUUID(), name, input };
      let result: ToolResult = toolFailure("internal_error", "The tool gave no answer.");
      for await (const finished of tools.runAll([call], run)) result = finished.result;
      await noting("what a call left behind can't be kept", keepFiles(run));
      return result;
    },

    async close() {
      await this.pause(NORVANE_ENDS);
      await Promise.race([tidying, sleep(ABORT_PATIENCE_MS, undefined, { ref: false })]);
      await tools.endSession(ref);
      stream.close();
    },
  };

  async function start({
    message,
    options,
    isHeld = false,
  }: Omit<StartRunRequest, "sessionId">): Promise<StartRunAnswer> {
    const earlier = journal
      .runs()
      .find((run) => run.options.clientMessageId === options.clientMessageId && run.state !== "passed_on");
    if (earlier) return answerOf(earlier);
    const createdAt = new Date().toISOString();
    const record: RunRecord = { runId: randomUUID(), createdAt, message, options, state: "queued" };
    if (!active && !isHeld) await around.claim(record.runId, options.triggeredBy === NEWS);
    await journal.add(record);
    if (!isHeld && ((!active && !condensing) || line.canPassOver())) {
      queue = addFirst(queue, record);
      if (active) goOnWithout(active.turn);
      else next();
      return { success: true, runDisposition: "started", runId: record.runId };
    }
    queue = addLast(queue, record, isHeld);
    stream.emit(queuedEvent(record, queue.length));
    queueChanged();
    return answerOf(record);
  }

  function answerOf(record: RunRecord): StartRunAnswer {
    const { runId } = record;
    const queuePosition = positionOf(queue, runId);
    return queuePosition > 0
      ? { success: true, runDisposition: "queued", runId, queuePosition }
      : { success: true, runDisposition: "started", runId };
  }

  /** The new message stands for the answer to the question that holds up this one. */
  function goOnWithout(turn: Turn) {
    turn.supersede();
    line.passOver();
    queueChanged();
  }

  /** Begins what waits first, unless it waits for somebody to send it. */
  function next() {
    const record = nextOf(queue);
    if (active || isResting || condensing || !record) return;
    queue = withoutRun(queue, record.runId);
    const turn = createTurn(record, {
      session: ref,
      agentMode: modeOfRun(record, journal.agentMode()),
      services: around,
      openTranscript,
      journal,
      stream,
      partial,
      takeNews: () => news.splice(0).map(newsMessage),
      queueDepth: () => queue.length,
      isTidy: tidying,
    });
    active = { turn, ended: Promise.resolve() };
    stream.keepAlive(true);
    tellRunSync();
    active.ended = turn.perform().then((end) => finish(turn, end));
  }

  async function followWorkspace(waiting: Queue) {
    const [first] = waiting;
    if (!first || isResting || (await mayBegin(first.record.runId))) return;
    try {
      // there nobody begins while the last run seems to go on here
      await transcript?.synced();
      for (const one of waiting) {
        const { runId, options } = one.record;
        if (positionOf(queue, runId) === 0) continue;
        // a group hears the answer from here alone: there it has ended, and somebody may ask anew
        if (!options.asker?.group && (await around.passOn(one)) === runId)
          throw new Error("Another device works in it, though the workspace is here.");
        answers.delete(options.clientMessageId);
        await dequeue(runId, "passed_on");
      }
    } catch (error) {
      queue = hold(queue);
      log.write("warn", "agents", `messages wait where their workspace was: ${messageOf(error)}`, {
        session: ref.sessionId,
      });
    }
  }

  function mayBegin(runId: string): Promise<boolean> {
    return around.claim(runId, true).then(
      () => true,
      () => false,
    );
  }

  async function dequeue(runId: string, state: RunRecordState = "cancelled") {
    queue = withoutRun(queue, runId);
    stream.emit({ type: "agent.stream.message_dequeued", payload: { run_id: runId } });
    queueChanged();
    await noting("the journal can't be written", journal.change({ runId, state }));
  }

  async function condenseNow({
    focus,
    modelId,
    signal,
  }: {
    focus: string;
    modelId?: string | undefined;
    signal: AbortSignal;
  }) {
    const { organizationId } = ref;
    const last = journal.runs().at(-1)?.options ?? { clientMessageId: randomUUID(), organizationId };
    const options = { ...last, ...(modelId && { modelId }) };
    const run = runRefOf(ref, { runId: randomUUID(), options }, journal.agentMode(), signal);
    const [model, opened] = await Promise.all([around.openModel(run), openTranscript()]);
    const tell = (payload: CompactionNotice) => stream.emit({ type: "agent.stream.compaction", payload });
    await around.readPrompt({
      run,
      model,
      tools: [],
      transcript: opened,
      isTooLong: false,
      asked: { focus },
      tell,
    });
    transcript = undefined;
  }

  async function finish({ run }: Turn, end: RunEnd) {
    tidying = noting("what a run left behind can't be kept", keepFiles(run));
    // nobody may see the session idle before its last word
    active = undefined;
    stream.keepAlive(false);
    tellRunSync(run.runId);
    stream.end(
      end.state === "failed"
        ? { reason: "errored", error: end.error.message }
        : { reason: end.state === "completed" ? "completed" : "aborted" },
    );
    wasStopped = end.state === "cancelled";
    await followWorkspace(queue.filter(({ isHeld }) => !isHeld));
    next();
    await tellNews();
    // a long conversation weighs too much to be held for ever
    if (!active) transcript = undefined;
    await settleWhenIdle();
  }

  /** Has the run's last answer say what it did to files. */
  async function keepFiles(run: RunRef) {
    const files = await tools.endRun(run);
    if (!files) return;
    const opened = transcript ?? (await transcripts.open(ref));
    const messages = await opened.read();
    const answer = messages.findLast(
      ({ role, message_kind: kind = "llm", agent_run_id: id }) =>
        role === "assistant" && kind === "llm" && id === run.runId,
    );
    if (!answer) return;
    const { summary: diff_summary, checkpointHash: checkpoint_hash } = files;
    await opened.put({ ...answer, diff_summary, ...(checkpoint_hash && { checkpoint_hash }) });
    stream.emit({
      type: "agent.stream.checkpoint_success",
      payload: { message_id: answer.id, diff_summary },
    });
    // of a run that goes on, the one before it
    const question = messages.slice(0, messages.indexOf(answer)).findLast(isQuestion)?.content;
    await around.filesKept(run, { question, answerId: answer.id }, files);
  }

  /** What went on by itself has ended: its answer is told anew, and the agent goes on with it. */
  async function hasEndedLater(run: RunRef, { call, block, message }: FinishedCall & { message: string }) {
    if (!active?.turn.draft()?.replaceResult(call.id, block)) {
      const part = await replaceResult(await openTranscript(), call.id, block);
      if (part) stream.part(run.traceId, part);
    }
    if (!message) return settleWhenIdle();
    await hearNews({ text: message, options: run.options });
  }

  /** A subagent or command in the background. */
  async function workEnded(run: RunRef, ended: FinishedCall & { message: string }) {
    await hasEndedLater(run, ended);
    // the turn that started it may have ended without what it did to files
    if (active?.turn.run !== run)
      tidying = noting("what work in the background left behind can't be kept", keepFiles(run));
  }

  async function hearNews(one: News) {
    news.push(one);
    await tellNews();
  }

  /** Begins a run of the agent's own, when nothing else is under way in which it would hear of them. */
  async function tellNews() {
    if (active || wasStopped) return;
    const [first] = news.splice(0, 1);
    if (!first) return;
    const started = start(newsRequest(first));
    await noting("the agent can't be told of a command's end", started);
  }

  async function stopActive(reason = new Error("The run was stopped.")) {
    active?.turn.stop(reason);
    await Promise.race([active?.ended, sleep(ABORT_PATIENCE_MS, undefined, { ref: false })]);
  }

  /** Tells a window that comes late what is open at this moment. */
  function retell(tell: SessionTeller) {
    if (active || queue.length > 0) tell.event({ type: "agent.stream.run_sync", payload: runSync() });
    for (const [index, { record }] of queue.entries()) tell.event(queuedEvent(record, index + 1));
    active?.turn.retell(tell);
    children.retell(tell);
    tellBackground({ emit: tell.event });
    if (condensing)
      tell.event({ type: "agent.stream.compaction", payload: { phase: "start", mode: "manual" } });
    line.retell(tell.event);
  }

  function tellBackground({ emit }: { emit(event: EngineEvent): void }) {
    if (background) emit({ type: "agent.stream.background_commands", payload: background });
  }

  function queueChanged() {
    if (!active) return;
    tellRunSync();
    active.turn.report();
  }

  function tellRunSync(ended?: string) {
    stream.emit({ type: "agent.stream.run_sync", payload: runSync(ended) });
  }

  function runSync(ended: string | null = null): RunSync {
    const following = nextOf(queue);
    return {
      session_id: ref.sessionId,
      run_id: active?.turn.run.runId ?? following?.runId ?? ended,
      status: active ? "running" : following ? "queued" : "completed",
      seq: nextNumber(),
      queued_run_ids: queuedRunIds(),
    };
  }

  function queuedRunIds() {
    return queue.map(({ record }) => record.runId);
  }

  async function keep(message: StoredMessage) {
    await (transcript ?? (await openTranscript())).put(message);
  }

  async function openTranscript() {
    transcript = await transcripts.open(ref);
    return transcript;
  }

  async function settleWhenIdle() {
    if (!active && queue.length === 0) await noting("the journal can't be closed", settle());
  }

  /** A command in the background is unfinished, too: should a crash take it along, the next start says so. */
  async function settle() {
    const messages = await transcripts.readLocal(ref);
    if (commandsLeft(messages ?? []).length === 0 && !active && !children.isAtWork()) await journal.settled();
  }

  async function noting(what: string, task: Promise<unknown>) {
    await task.catch((error) => {
      // its person has deleted the conversation while the agent was at work: nothing is left to put in order
      if (error instanceof HostFailure && error.code === "SESSION_GONE") return;
      log.write("error", "agents", `${what}: ${messageOf(error)}`, { session: ref.sessionId });
    });
  }
}

function queuedEvent({ runId, createdAt, message, options }: RunRecord, position: number): EngineEvent {
  const { clientMessageId: id, displayMessage: content = message, attachments } = options;
  const { userMessageBlocks, replyTo } = options;
  return {
    type: "agent.stream.message_queued",
    payload: {
      run_id: runId,
      queue_position: position,
      message: {
        id,
        role: "user",
        created_at: createdAt,
        content,
        client_event_id: id,
        ...(attachments && { attachments_json: attachments }),
        ...(userMessageBlocks && { content_blocks_json: userMessageBlocks }),
        ...(replyTo && { reply_to_message_id: replyTo.messageId, reply_to_preview: replyTo.preview }),
      },
    },
  };
}

/*
 * Runs the subagents of one conversation, from the queue to the report that their parent gets.
 * `start` and `goOn` both lead to `begin`, which stores a record and sets `perform` going without
 * waiting for it. `perform` waits for a place, has the turns done, keeps the end and then tells of
 * it. `works` holds the subagents at work and `records` also those that have ended; an id leaves
 * `works` only after its end is in `records`, so lookups can fall back from one to the other.
 * Stops travel down from parent to subagent, while news that a subagent no longer takes travels
 * up.
 */
import { shorten } from "#protocol/shorten.ts";
import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { readBy } from "#protocol/agent/size.ts";
import type { EngineEvent, ToolNotice, ToolProgressNotice } from "#protocol/agent/events.ts";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import type { AgentMode, RunOptions } from "#protocol/agent/operations.ts";
import {
  hasSubagentEnded,
  type SubagentEnd,
  type SubagentRun,
  subagentSessionId,
} from "#protocol/agent/subagents.ts";
import { whenAborted } from "../../core/abort.ts";
import { messageOf } from "../../core/failure.ts";
import { createQueues } from "../../core/queue.ts";
import type {
  FinishedCall,
  RunRef,
  SessionRef,
  SubagentReport,
  SubagentRole,
  Subagents,
  SubagentTask,
  ToolJob,
  Transcript,
} from "../contracts.ts";
import { lineageOf, rootOf } from "../lineage.ts";
import { modeOfRole } from "../roles.ts";
import { answerAbout } from "../tools/agent.ts";
import { NORVANE_ENDS, ToolFailure } from "../tools/failure.ts";
import { taskNotification } from "../tools/notification.ts";
import { finish } from "../tools/result.ts";
import { answerOf, deliverablesOf, summaryOf } from "./childAnswer.ts";
import {
  endedEvent,
  endReason,
  progressEvent,
  queuedEvent,
  runSync,
  startedEvent,
  type ToldWork,
} from "./childEvents.ts";
import { type ChildRecord, openChildRecords } from "./childRecords.ts";
import { ABORT_PATIENCE_MS, MAX_SUBAGENTS, SUBAGENT_LIMITS, SUBAGENT_PROGRESS_MS } from "./constants.ts";
import { isCutShort, LAST_WORDS, wantsMore, withoutCalls } from "./lastWords.ts";
import { lastingOptions, type News, newsMessage, replaceResult } from "./news.ts";
import { createPartialKeeper } from "./partial.ts";
import { createPlaces } from "./places.ts";
import { mendRun } from "./recovery.ts";
import type { RunEnd } from "./run.ts";
import { runRefOf } from "./runRef.ts";
import type { MessagePart, Retelling, SessionTeller, WatchedStream } from "./stream.ts";
import { createTurn, type RunServices, type Turn } from "./turn.ts";
import { createWorkingTime } from "./workingTime.ts";

export interface ChildrenSurroundings {
  /** The folder below which each account has its own. */
  accounts: string;
  session: SessionRef;
  services: RunServices;
  /** The stream of the conversation. */
  stream: WatchedStream;
  /** Opens the stream for the windows that show a subagent, also for those that have asked before it began. */
  openStream(name: string, retell: Retelling): WatchedStream;
  /** Which model and which agent do a task. Fails in words for whoever hands it out. */
  chooseWorker(run: RunRef, wishes: Pick<SubagentTask, "model" | "role">): Promise<Worker>;
  /** Tells that a subagent in the background has ended, perhaps long after the run that started it. */
  hasEnded(run: RunRef, ended: FinishedCall & { message: string }): Promise<void>;
  /** Tells that something ended which a subagent had left running. */
  tell(news: News): Promise<void>;
}

export interface Worker extends Pick<RunOptions, "modelId" | "agentId"> {
  modelName: string;
  /** The name of somebody whom the workspace's owner has described, or of another agent. */
  roleName?: string;
  role?: SubagentRole | undefined;
}

/** A subagent at work. */
interface Work extends ToldWork {
  /**
   * Ends the wait for a place as well as the turn at hand. It follows the parent's signal, and its
   * reason decides how the end is recorded.
   */
  stop: AbortController;
  stream: WatchedStream;
  transcript: Transcript;
  turn?: Turn;
  /** What the subagent has to hear of with its next step. */
  news: News[];
  /**
   * The ids of the messages seen so far. Their number is the count of steps, so several parts of
   * one message count once.
   */
  answers: Set<string>;
  /** The tokens of the subagent's last request. */
  read: number;
  /**
   * Missing until the first turn begins, since waiting in the queue is not working time.
   */
  time?: ReturnType<typeof createWorkingTime>;
  /** Whether the subagent has used up what it may, and only says what it has found. */
  isOver: boolean;
  /** How many calls wait for the subagent's end, and so hear of it. */
  awaited: number;
  /** How many of the subagent's calls wait for its own subagents. */
  waiting: number;
  /**
   * Settles when `perform` is through with everything, the telling included. It doesn't reject for
   * a failed subagent: `begin` catches and logs the error.
   */
  ended: Promise<void>;
  progress?: NodeJS.Timeout | undefined;
}

/** The subagents of one conversation: runs like any other, each with messages, a stream and a stop of its own. */
export async function openChildren(around: ChildrenSurroundings) {
  const { session, services } = around;
  const { tools, log } = services;
  const records = await openChildRecords(around.accounts, session);
  const works = new Map<string, Work>();
  const places = createPlaces();
  const inTurn = createQueues();

  const subagents: Subagents = {
    // in the order of the calls, as people read them
    start: (task, job) => inTurn("start", () => start(task, job)),

    async goOn(id, prompt, { run, callId }) {
      // The former parent is taken out, as another run may be the one that goes on with the
      // subagent. For the conversation's own agent the key has to stay away, or the subagent would
      // still be listed below its old parent.
      const { parentId: _parentId, ...known } = find(id, run);
      if (works.has(id)) throw new ToolFailure("host_unsupported", "It is still at work. Wait for it first.");
      // The marks of the former end go, and the counts start again at 0. The id stays, and with it
      // the folder of the transcript, so the subagent still knows what was said.
      const { ended_at: _, summary: __, killed_reason: ___, ...last } = known.run;
      await begin(
        {
          ...known,
          ...(run.child && { parentId: run.child.id }),
          run: { ...last, status: "queued", started_at: Date.now(), tokens: 0, steps: 0 },
          task: prompt,
          callId,
          rootRunId: rootOf(run).runId,
          isBackground: false,
        },
        run,
      );
    },

    async wait(ids, { run, signal }) {
      // Looks up every id before anything changes: an unknown one throws while the run still has
      // its place and no count has been raised.
      const found = ids.map((id) => find(id, run));
      // Those that have ended already have no work to wait for and are just reported below.
      const open = ids.flatMap((id) => works.get(id) ?? []);
      const stopped = whenAborted(signal);
      // A subagent that kept its place while waiting could block the very subagents it waits for,
      // once the places are taken.
      const isBack = await leaveMeanwhile(run);
      // `perform` calls `tellLater` before `ended` settles, so the raised count is still there
      // when it decides whether to send a message. A wait that its signal breaks off lowers the
      // count earlier, and a background subagent that ends after that is announced.
      for (const work of open) work.awaited++;
      // what the run has started ends with it, and says how
      await Promise.all(
        open.map(({ ended, parent }) => (parent === run ? ended : Promise.race([ended, stopped]))),
      );
      for (const work of open) work.awaited--;
      await isBack();
      // Reports come in the order of the ids asked for. One still at work, after a wait that was
      // broken off, has an empty answer.
      return Promise.all(found.map(({ run: { subagentRunId } }) => report(subagentRunId)));
    },

    // Doesn't wait: a subagent that is still at work is reported with its present counts and an
    // empty answer.
    look: (ids, run) => Promise.all(ids.map((id) => report(find(id, run).run.subagentRunId))),
  };

  return {
    ...subagents,
    isAtWork: () => works.size > 0,
    atWork: () => [...works.values()].map(({ record }) => record.run.label),
    /** Whether there is a subagent, whatever has become of it. */
    has: (id: string) => records.get(id) !== undefined,

    /** Tells a window that comes late how the subagents stand. */
    retell: (tell: SessionTeller) => retellChildrenOf(undefined, tell),

    /** What a subagent has said and done. Nothing when it has never worked here. */
    async read(id: string): Promise<{ record: ChildRecord; messages: StoredMessage[] } | null> {
      const record = records.get(id);
      return record ? { record, messages: await (await transcriptOf(id)).read() } : null;
    },

    messages: async ({ child }: RunRef): Promise<readonly StoredMessage[]> =>
      child ? (await transcriptOf(child.id)).read() : [],

    notify(run: RunRef, notice: ToolNotice | ToolProgressNotice) {
      const work = works.get(run.child?.id ?? "");
      if (!work) return;
      // A notice can come from an earlier turn of the same subagent. It must not get into the
      // draft of the present one, but the windows see it all the same.
      if (work.turn?.run === run) work.turn.noteCall(notice);
      work.stream.emit({ type: "agent.stream.system_notice", payload: notice });
      if (notice.notice_type !== "tool_started") return;
      work.latest = { tool: notice.tool_name, subject: subjectOf(notice.input ?? {}) };
      tellProgress(work);
    },

    /** A command of a subagent that went on by itself has ended. */
    async commandEnded(run: RunRef, { call, block, message }: FinishedCall & { message: string }) {
      const id = run.child!.id;
      const work = works.get(id);
      // The call may still be in the draft of the turn at hand, so that is tried first. Otherwise
      // the stored message is changed, and the changed part goes to the windows if the subagent is
      // at work.
      if (!work?.turn?.draft()?.replaceResult(call.id, block)) {
        const part = await replaceResult(await transcriptOf(id), call.id, block);
        if (part) work?.stream.part(run.traceId, part);
      }
      if (message) await hearNews(run, { text: message, options: run.options });
    },

    /** The person takes their time, which isn't the subagent's. */
    async whileAsking<Answer>(run: RunRef, ask: () => Promise<Answer>): Promise<Answer> {
      const work = works.get(run.child?.id ?? "");
      if (!work) return ask();
      // whoever has started it waits as well, and stands where people look
      const held = lineageOf(run).flatMap(({ child }) => works.get(child?.id ?? "") ?? []);
      // Counts rather than a flag, because questions can overlap: with two open, `asking` is 2,
      // and the first answer leaves 1, so `is_asking` stays true. `held` is fixed beforehand, so
      // the same works are lowered that were raised, even if one has left `works` by then.
      const tellAsking = (change: 1 | -1) => {
        for (const each of held) {
          each.asking += change;
          emitToParent(each, progressEvent(each));
        }
      };
      work.time?.pause();
      tellAsking(1);
      // Also when asking fails, the clock has to go on and the counts have to fall again.
      return ask().finally(() => {
        work.time?.goOn();
        tellAsking(-1);
      });
    },

    switchMode(mode: AgentMode) {
      for (const { parent, turn } of works.values()) {
        parent.agentMode = mode;
        if (turn) turn.run.agentMode = modeOfRole(mode, turn.run.child?.role);
      }
    },

    /** Stops a subagent. False when it wasn't at work. */
    async cancel(id: string): Promise<boolean> {
      const work = works.get(id);
      work?.stop.abort(new Error("The subagent was stopped."));
      // Waits for the end, but not for longer than the patience allows. True therefore means that
      // the subagent was at work, not that it is through.
      await withPatience(work?.ended);
      return work !== undefined;
    },

    async stopAll(reason = new Error("The run was stopped.")) {
      // A copy, since works leave the map as they end. All are stopped before any is waited for,
      // so the patience is spent once and not once for each.
      const all = [...works.values()];
      for (const { stop } of all) stop.abort(reason);
      await withPatience(Promise.all(all.map(({ ended }) => ended)));
    },

    /** Says in the place of their answers what became of those that the last start of the host has left at work. */
    async recover(openTranscript: () => Promise<Transcript>) {
      // Taken once, before the second loop gives these records an end. The first loop mends the
      // transcripts of all of them, so that a parent which is a subagent itself is mended before
      // its child's answer is put into it.
      const left = records.left();
      for (const { run, options, task } of left) {
        const { subagentRunId: id } = run;
        const record = { runId: id, createdAt: "", message: task, options, state: "running" as const };
        const own = { transcript: await records.openTranscript(id), folder: records.folderOf(id) };
        await mendRun(runRefOf(session, record, "agent"), record, { ...own, tools });
      }
      for (const record of left) {
        // With this reason the record gets "app_exit" as its `killed_reason`. It must be stored
        // before `report` is called below, which gives an empty answer for a run without an end.
        await records.put(ended(record, "cancelled", "", NORVANE_ENDS));
        const { parentId, callId, run } = record;
        const parent = await (parentId ? records.openTranscript(parentId) : openTranscript());
        const { block } = finish(callOf(callId), answerAbout([await report(run.subagentRunId)]));
        await replaceResult(parent, callId, block);
      }
    },
  };

  async function start(
    { prompt, label, model, role: wish, isBackground: isWished }: SubagentTask,
    { run, callId }: Pick<ToolJob, "run" | "callId">,
  ): ReturnType<Subagents["start"]> {
    const root = rootOf(run);
    // Counts ended subagents as well, and those that subagents have started, since they share the
    // root run. The new record is stored only some awaits later; the queue around `start` keeps
    // two calls from both taking the last free number. One that goes on counts for the request
    // that last set it to work.
    if (records.all().filter(({ rootRunId }) => rootRunId === root.runId).length >= MAX_SUBAGENTS)
      throw new ToolFailure(
        "rate_limited",
        `There were ${MAX_SUBAGENTS} subagents for this request, as many as there may be. Do the rest yourself.`,
      );
    // Fails before there is a record, so a refused wish leaves nothing behind. What remains in
    // `chosen` are the ids of model and agent, which are spread last into the options and so
    // replace the parent's.
    const { modelName, roleName, role, ...chosen } = await around.chooseWorker(run, { model, role: wish });
    // An explicit false wins over a role that works in the background; the role decides only where
    // nothing was wished.
    const isBackground = isWished ?? role?.mode === "background";
    const id = randomUUID();
    const record: ChildRecord = {
      run: {
        subagentRunId: id,
        label,
        ...(roleName && { role: roleName }),
        status: "queued",
        model: modelName,
        started_at: Date.now(),
        tokens: 0,
        steps: 0,
      },
      task: prompt,
      options: { ...lastingOptions(run.options), triggeredBy: undefined, ...chosen },
      callId,
      ...(run.child && { parentId: run.child.id }),
      rootRunId: root.runId,
      isBackground,
      ...(role && { role }),
    };
    // Returns when the record is stored and the work is listed, long before the task is done.
    await begin(record, run);
    return { id, isBackground };
  }

  // Finds subagents that have ended, too. The subagent itself and the one that started it get the
  // same refusal as an unknown id.
  function find(id: string, run: RunRef): ChildRecord {
    const record = records.get(id);
    // nobody waits for themselves
    if (!record || id === run.child?.id || id === run.child?.parent.child?.id)
      throw new ToolFailure("resource_not_found", `There is no subagent "${id}" here.`);
    return record;
  }

  async function begin(record: ChildRecord, parent: RunRef) {
    const id = record.run.subagentRunId;
    // Stored before any work begins, so that `recover` finds the subagent if the host ends in the
    // middle.
    await records.put(record);
    const work: Work = {
      record,
      parent,
      stop: new AbortController(),
      transcript: await records.openTranscript(id),
      stream: around.openStream(subagentSessionId(id), (tell) => retellWork(id, tell)),
      news: [],
      latest: { tool: "", subject: "" },
      answers: new Set(),
      read: 0,
      isOver: false,
      awaited: 0,
      waiting: 0,
      asking: 0,
      ended: Promise.resolve(),
    };
    // Listed before `perform` runs, because the windows, the notices and the subagent's own
    // children find it through this map.
    works.set(id, work);
    work.ended = perform(work).catch((error) =>
      log.write("error", "agents", `a subagent is lost: ${messageOf(error)}`, { run: id }),
    );
  }

  async function perform(work: Work) {
    const { parent, stop, record } = work;
    const id = record.run.subagentRunId;
    const follow = () => stop.abort(parent.signal.reason);
    // A signal that was aborted earlier doesn't fire its event again, so the listener alone would
    // miss it.
    if (parent.signal.aborted) follow();
    parent.signal.addEventListener("abort", follow, { once: true });
    // Holds for a subagent that was stopped while it waited for its place, as it never gets to
    // `performTurns`.
    let end: SubagentEnd = "cancelled";
    let failure = "";
    try {
      await enter(work);
      if (!stop.signal.aborted) {
        tellStarted(work);
        [end, failure] = await performTurns(work);
      }
    } catch (error) {
      [end, failure] = ["failed", messageOf(error)];
    } finally {
      parent.signal.removeEventListener("abort", follow);
      work.time?.end();
      clearTimeout(work.progress);
      places.leave(id);
    }
    // The failure's words go before whatever the subagent said. After a stop or a normal end
    // `failure` is empty, and the transcript gives the summary.
    const summary = failure || summaryOf(await work.transcript.read());
    const last = ended(work.record, end, summary, stop.signal.reason);
    // A failed write costs the line on disk only. Memory holds the end, so windows and waiting
    // calls still hear of it.
    await records.put(last).catch((error) => {
      records.note(last);
      log.write("error", "agents", `a subagent's end can't be kept: ${messageOf(error)}`, { run: id });
    });
    // Comes after the end is kept and before it is told. A window that asks from now on isn't told
    // that the subagent runs, and news finds its way to the parent instead of a list that nobody
    // empties any more.
    works.delete(id);
    tellEnded(work, records.get(id)!.run);
    // News that came too late for a further step is handed to the nearest run above that can take
    // it.
    for (const news of work.news.splice(0)) await hearNews(parent, news);
    if (record.isBackground) await tellLater(work);
  }

  async function performTurns(work: Work): Promise<[SubagentEnd, string]> {
    // The time limit ends the turn, not the subagent: `stop` stays untouched, so there can still
    // be a turn for the last words.
    work.time = createWorkingTime(SUBAGENT_LIMITS.ms, () => {
      work.isOver = true;
      work.turn?.stop(new Error("The subagent's time is up."));
    });
    const end = await performTurn(work, work.record.task);
    // Ended here, so that the clock can't cut off the last words as well.
    work.time.end();
    // Has to come first: a stopped subagent gets no further turn, however its first one ended.
    if (work.stop.signal.aborted) return ["cancelled", ""];
    // Reaching a limit isn't enough by itself. If the step that reached it was the closing answer,
    // `wantsMore` is false and the subagent counts as completed, not as limited.
    if (isCutShort(end) || (work.isOver && (await wantsMore(work.transcript, end)))) {
      await performTurn(work, LAST_WORDS, { isLast: true });
      return [work.stop.signal.aborted ? "cancelled" : "limited", ""];
    }
    return end.state === "failed" ? ["failed", end.error.message] : ["completed", ""];
  }

  async function performTurn(work: Work, message: string, { isLast = false } = {}): Promise<RunEnd> {
    const { record, parent, stop, transcript } = work;
    const { subagentRunId: id, label } = record.run;
    const options: RunOptions = {
      ...record.options,
      clientMessageId: randomUUID(),
      ...(isLast && { triggeredBy: "continuation" }),
    };
    const createdAt = new Date().toISOString();
    const turn = createTurn(
      { runId: id, createdAt, message, options, state: "running" },
      {
        session,
        agentMode: modeOfRole(parent.agentMode, record.role),
        child: { id, label, callId: record.callId, parent, role: record.role },
        services: isLast ? { ...services, tools: withoutCalls(tools) } : services,
        // Both turns share this one transcript, so the turn for the last words knows what the
        // first has found.
        openTranscript: async () => transcript,
        journal: { change: async () => undefined },
        stream: counting(work),
        partial: createPartialKeeper(records.folderOf(id)),
        // Takes the list empty, so that a piece of news is handed over once. What comes after the
        // last step stays for `perform`.
        takeNews: () => work.news.splice(0).map(newsMessage),
        queueDepth: () => 0,
        isTidy: Promise.resolve(),
      },
    );
    // Set before the turn starts, since `count`, `notify` and the time limit reach the turn
    // through it.
    work.turn = turn;
    if (isLast) turn.supersede();
    const follow = () => turn.stop(stop.signal.reason);
    stop.signal.addEventListener("abort", follow, { once: true });
    // The stop may have come before the listener was there.
    if (stop.signal.aborted) follow();
    const end = await turn.perform();
    stop.signal.removeEventListener("abort", follow);
    await tools.endRun(turn.run);
    return end;
  }

  /** Lets a subagent's stream pass, and counts what goes towards its limits. */
  function counting(work: Work): WatchedStream {
    return {
      ...work.stream,
      part(traceId: string, part: MessagePart) {
        work.stream.part(traceId, part);
        count(work, part);
      },
    };
  }

  function count(work: Work, { type, payload }: MessagePart) {
    const usage = type === "agent.stream.message_delta" ? payload.usage : undefined;
    // A message's start counts as a step, and a delta matters only when it carries usage; other
    // parts change no count.
    if (type !== "agent.stream.message_start" && !usage) return;
    const { run } = work.record;
    const { input_tokens = 0, cache_creation_input_tokens = 0, output_tokens = 0 } = usage ?? {};
    // many services don't tell what they knew already: it is what the request before held
    const read = readBy(usage);
    // Adds only what is new in a request. If the one before held 10000 tokens and this one, by
    // `readBy`, holds 12000, all of it told as `input_tokens`, then min(12000, 2000) = 2000 are
    // added; 300 of output make it 2300. A request that has shrunk adds nothing for its input.
    const added = Math.min(input_tokens + cache_creation_input_tokens, Math.max(0, read - work.read));
    if (usage) work.read = read;
    const tokens = run.tokens + added + output_tokens;
    const steps = work.answers.add(payload.message_id).size;
    // A new object, so records handed out earlier keep their counts. It is kept in memory only:
    // until the end is stored, the disk has the record as `begin` wrote it.
    work.record = { ...work.record, run: { ...run, steps, tokens } };
    records.note(work.record);
    if (steps >= SUBAGENT_LIMITS.steps || tokens >= SUBAGENT_LIMITS.tokens) {
      work.isOver = true;
      work.turn?.supersede();
    }
    tellProgress(work);
  }

  // — places

  /** Settles when a subagent may work, or was stopped before. */
  async function enter(work: Work, { isBack = false } = {}) {
    const id = work.record.run.subagentRunId;
    const { signal } = work.stop;
    if (signal.aborted) return;
    // Gives something to wait for only when no place is free. Only then, and not for one that
    // comes back to its place, is the subagent told as queued.
    const free = places.enter(id, isBack);
    if (free && !isBack) emitToParent(work, queuedEvent(work, places.positionOf(id)));
    // Settles on a stop too, without a place, so `perform` has to look at the signal afterwards.
    if (free) await Promise.race([free, whenAborted(signal)]);
  }

  /** Gives a run's place to its own subagents while it waits for them. What this answers takes it back. */
  async function leaveMeanwhile({ child }: RunRef): Promise<() => Promise<void>> {
    const work = child && works.get(child.id);
    if (!work) return async () => undefined;
    // Several calls of one subagent can wait at once. The first gives the place away (0 to 1), the
    // second changes nothing (1 to 2), and only the return that brings the count back to 0 takes
    // the place again.
    if (work.waiting++ === 0) places.leave(child.id);
    work.time?.pause();
    return async () => {
      // The clock goes on after this, so queueing for the old place costs no working time.
      if (--work.waiting === 0) await enter(work, { isBack: true });
      work.time?.goOn();
    };
  }

  // — what is told

  function hearNews(run: RunRef, news: News): Promise<void> | void {
    // Climbs from parent to parent until it meets a subagent at work. A run without `child` is the
    // conversation's own, and there the news leaves for `around.tell`.
    const work = works.get(run.child?.id ?? "");
    if (work) work.news.push(news);
    else return run.child ? hearNews(run.child.parent, news) : around.tell(news);
  }

  async function tellLater({ parent, record, awaited }: Work) {
    const told = await report(record.run.subagentRunId);
    const wasStopped = told.run.status === "cancelled";
    const { block, ...rest } = finish(callOf(record.callId), answerAbout([told]));
    // who has waited for it knows, and who has stopped it wants no answer to that
    const message = awaited > 0 || wasStopped ? "" : notificationOf(record, told);
    // The words for the model stay in the block only when the subagent was stopped, for which no
    // message is sent.
    const { model_text: words, ...shown } = block;
    await around.hasEnded(parent, {
      ...rest,
      block: wasStopped && words ? { ...shown, model_text: words } : shown,
      message,
    });
  }

  async function report(id: string): Promise<SubagentReport> {
    const { run } = records.get(id)!;
    if (!hasSubagentEnded(run.status)) return { run, answer: "" };
    // What the subagents further down have made counts as this one's deliverables too.
    const below = descendantsOf(id);
    const messages = await (await transcriptOf(id)).read();
    const { folder } = await tools.whereabouts(
      runRefOf(session, { runId: id, options: records.get(id)!.options }, "agent"),
    );
    const steps = await tools.files.steps(session);
    const made = deliverablesOf([id, ...below], { steps, messages, folder });
    return {
      run: { ...run, ...(below.length > 0 && { runs: below.map((each) => ({ subagentRunId: each })) }) },
      answer: answerOf(run, messages, made),
    };
  }

  // Goes down each branch before the next: if A started B and C, and B started D, the answer for A
  // is B, D, C.
  function descendantsOf(id: string): string[] {
    const own = records.all().filter(({ parentId }) => parentId === id);
    return own.flatMap(({ run }) => [run.subagentRunId, ...descendantsOf(run.subagentRunId)]);
  }

  async function transcriptOf(id: string): Promise<Transcript> {
    // While the subagent works, readers get the same transcript that its turns write to.
    return works.get(id)?.transcript ?? records.openTranscript(id);
  }

  function emitToParent({ parent }: Work, event: EngineEvent) {
    // An event goes up one level only. If the parent is a subagent that is no longer at work,
    // nobody hears it.
    const stream = parent.child ? works.get(parent.child.id)?.stream : around.stream;
    stream?.emit(event);
  }

  function tellStarted(work: Work) {
    // Replaces the time of queueing, so the duration leaves out the wait. `startedEvent` reads the
    // new record and so has to come last.
    const run: SubagentRun = { ...work.record.run, status: "running", started_at: Date.now() };
    work.record = { ...work.record, run };
    records.note(work.record);
    work.stream.keepAlive(true);
    work.stream.emit(runSync(work, "running"));
    emitToParent(work, startedEvent(work));
  }

  function tellProgress(work: Work) {
    // A burst gives one event: with a timer pending nothing is added, and the figures are read
    // when it fires. `perform` clears it, or progress could follow the end.
    work.progress ??= setTimeout(() => {
      work.progress = undefined;
      emitToParent(work, progressEvent(work));
    }, SUBAGENT_PROGRESS_MS);
  }

  function tellEnded(work: Work, run: SubagentRun) {
    work.stream.keepAlive(false);
    work.stream.emit(runSync(work, "completed"));
    const reason = endReason(run.status);
    work.stream.end({ reason, ...(reason === "errored" && { error: run.summary ?? "" }) });
    work.stream.close();
    emitToParent(work, endedEvent(work, run));
  }

  function retellWork(id: string, tell: SessionTeller) {
    const work = works.get(id);
    // While it is queued, the subagent's own stream has nothing to tell; its parent's stream shows
    // the position.
    if (!work || work.record.run.status === "queued") return;
    tell.event(runSync(work, "running"));
    work.turn?.retell(tell);
    retellChildrenOf(id, tell);
  }

  function retellChildrenOf(parentId: string | undefined, tell: SessionTeller) {
    for (const work of works.values()) {
      // Direct children only, and undefined stands for those of the conversation's own agent.
      // Deeper ones are retold on the stream of their own parent.
      if (work.record.parentId !== parentId) continue;
      const { status, subagentRunId } = work.record.run;
      if (status === "queued") tell.event(queuedEvent(work, places.positionOf(subagentRunId)));
      else for (const event of [startedEvent(work), progressEvent(work)]) tell.event(event);
    }
  }
}

function ended(record: ChildRecord, status: SubagentEnd, summary: string, stoppedBy: unknown): ChildRecord {
  const { run } = record;
  const ended_at = Date.now();
  // one that still waited for its turn has taken no time
  const started_at = run.status === "queued" ? ended_at : run.started_at;
  // Compared by identity, which works because `perform` hands the parent's reason on unchanged. A
  // subagent that completed or failed isn't marked, even if the host was ending.
  const isCutOff = status === "cancelled" && stoppedBy === NORVANE_ENDS;
  return {
    ...record,
    run: {
      ...run,
      status,
      started_at,
      ended_at,
      ...(summary && { summary }),
      ...(isCutOff && { killed_reason: "app_exit" }),
    },
  };
}

const callOf = (id: string) => ({ id, name: "agent", input: {} });

/**
 * Without a task it settles at once. The timer doesn't keep the process alive, and running out of
 * patience neither fails nor stops the task.
 */
const withPatience = (task: Promise<unknown> | undefined) =>
  Promise.race([task, sleep(ABORT_PATIENCE_MS, undefined, { ref: false })]);

/** What a call is about, for the line that says what the subagent is at. */
function subjectOf(input: Record<string, unknown>): string {
  const found = ["pattern", "glob_pattern", "path", "explanation", "command", "description", "url", "query"]
    .map((name) => input[name])
    .find((value) => typeof value === "string" && value !== "");
  return shorten(String(found ?? ""), SUBJECT_LENGTH);
}

const SUBJECT_LENGTH = 200;

function notificationOf({ callId }: ChildRecord, { run, answer: words }: SubagentReport): string {
  return taskNotification("subagent-completed", {
    "subagent-run-id": run.subagentRunId,
    label: run.label,
    status: run.status,
    "duration-ms": String((run.ended_at ?? run.started_at) - run.started_at),
    "parent-tool-call-id": callId,
    summary: words,
  });
}

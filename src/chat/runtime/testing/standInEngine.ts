/*
 * Runs scripted turns behind the agent's operations, with one queue of runs per session whose
 * first entry is the run at work. `startRun` appends to the queue and starts the player if nothing
 * was there; the player steps through the head's script, emits what it yields, and takes the next
 * run when that one has ended. Operations don't touch the script themselves: they reorder the
 * queue, set flags on the head or resolve the answer it waits for, and the player acts on that at
 * its next step. All state lives in the closure, so two engines share nothing.
 */
import type { EngineStreamMessage } from "#protocol/agent/events.ts";
import type { AgentRunOperations, InteractionAnswer, StartRunRequest } from "#protocol/agent/operations.ts";
import { approvalTurn, errorTurn, isRequest, questionTurn, textTurn, userMessage } from "./recordedTurns.ts";
import { FIRST_MOMENT, type PersonsAnswer, Turn, type TurnScript } from "./turn.ts";

export interface StandInOptions {
  /** Which turn answers a message; by default its words decide: "delete", "ask", "fail". */
  scriptFor?: (message: string) => (turn: Turn) => TurnScript;
  /** Between two events. 0 plays everything at once, without a timer. */
  paceMs?: number;
}

interface StandInRun {
  runId: string;
  request: StartRunRequest;
  turn: Turn;
  script: TurnScript;
  /**
   * Present once the script has told a request, until `answer` has used it.
   */
  answer?: (answer: PersonsAnswer) => void;
  isAborted?: boolean;
  isWithdrawn?: boolean;
  /**
   * Resolves when the turn has been told to its end, also when it was stopped.
   */
  ended: PromiseWithResolvers<void>;
}

/**
 * Plays recorded turns in place of the host's agent engine: `window.Norvane = { agentEngine: engine.operations }`.
 * It queues, waits for answers, stops, and tells a late window what it missed, as the real one does.
 */
export function createStandInEngine({ scriptFor = byWords, paceMs = 0 }: StandInOptions = {}) {
  const listeners = new Set<(message: EngineStreamMessage) => void>();
  const watched = new Set<string>();
  const queues = new Map<string, StandInRun[]>();
  // Holds the turns and not copies of their messages, so a transcript read during a run shows what
  // has been stored so far.
  const transcripts = new Map<string, Turn[]>();
  // What `startRun` answered, by the client's message id.
  const started = new Map<string, Awaited<ReturnType<AgentRunOperations["startRun"]>>>();
  let runs = 0;
  let clock = FIRST_MOMENT;

  // The arrays in the map are replaced and never changed in place, so a queue read earlier stays
  // as it was.
  const queueOf = (sessionId: string) => queues.get(sessionId) ?? [];
  const waitingIds = (sessionId: string) =>
    queueOf(sessionId)
      .slice(1)
      .map(({ runId }) => runId);

  const emit = (message: EngineStreamMessage) => {
    // What is told of an unwatched session is dropped, not kept for later; `watchSession` makes up
    // for it from the turn itself.
    if (watched.has(message.sessionId)) for (const listener of listeners) listener(message);
  };

  async function playAll(sessionId: string): Promise<void> {
    // The head is read anew for each round, because runs may be added, moved or cancelled while
    // one plays.
    for (let run = queueOf(sessionId)[0]; run; run = queueOf(sessionId)[0]) {
      transcripts.set(sessionId, [...(transcripts.get(sessionId) ?? []), run.turn]);
      // Set when the run's time comes, not when it is queued: only then is it known where the turn
      // before it left the clock.
      run.turn.clock = clock;
      await play(run);
      clock = run.turn.clock;
      run.ended.resolve();
      // The run stays at the head while it plays, since `waitingIds` skips the first entry and the
      // turn's last `run_sync` counts those behind it. Whoever awaits `ended` goes on after this
      // line, because a resolved promise calls back later; so they find the run gone from the
      // queue.
      queues.set(sessionId, queueOf(sessionId).slice(1));
    }
  }

  async function play(run: StandInRun): Promise<void> {
    let answer: PersonsAnswer | undefined;
    for (;;) {
      // Even without a pace this await yields once, so `startRun` has noted its answer before the
      // first event is told.
      await pause(paceMs);
      // Looked at before the script goes on: a stop also resolves a pending request, and the
      // script must not take that for the person's answer.
      if (run.isAborted) break;
      const step = run.script.next(answer);
      if (step.done) return;
      answer = undefined;
      // The resolver must be in place before the event is emitted, because a listener may answer
      // from within its call.
      const answered = isRequest(step.value) ? personsAnswer(run) : undefined;
      emit(step.value);
      answer = await answered;
    }
    // The script is left where it stands; the turn itself tells the rest, without pauses.
    for (const message of run.turn.abort(run.isWithdrawn)) emit(message);
  }

  // Reaches the run at work and no other. Without a run the status is `not_found`; with one that
  // waits for nothing, `already_handled`.
  function answer(sessionId: string, given: PersonsAnswer): InteractionAnswer {
    const run = queueOf(sessionId)[0];
    if (!run?.answer) return { success: false, status: run ? "already_handled" : "not_found" };
    run.answer(given);
    // The script goes on later, not inside the call above, so this can't wipe the resolver of its
    // next request.
    run.answer = undefined;
    return { success: true, status: "resolved" };
  }

  const operations = {
    compactSession: async () => ({ success: true }),
    prewarmRuntime: async () => ({ success: true }),
    async startRun(request) {
      const { sessionId, message, options } = request;
      // A message sent twice starts one run: the second call gets the first answer again, even
      // after that run has ended.
      const known = started.get(options.clientMessageId);
      if (known) return known;
      const runId = `r${++runs}`;
      const user = {
        ...userMessage(options.clientMessageId, options.displayMessage ?? message),
        ...(options.userMessageBlocks && { content_blocks_json: options.userMessageBlocks }),
      };
      const turn = new Turn({ sessionId, runId, user, queuedRunIds: () => waitingIds(sessionId) });
      const run = {
        runId,
        request,
        turn,
        script: scriptFor(message)(turn),
        ended: Promise.withResolvers<void>(),
      };
      // Taken before the run is added: 0 means that nothing is at work. Behind `r1` at work and
      // `r2` waiting, `r3` gets 2.
      const queuePosition = queueOf(sessionId).length;
      queues.set(sessionId, [...queueOf(sessionId), run]);
      if (queuePosition === 0) void playAll(sessionId);
      else {
        emit(
          turn.event("agent.stream.message_queued", {
            run_id: runId,
            queue_position: queuePosition,
            message: user,
          }),
        );
        // The run at work tells its state once more, since that event carries the list of waiting
        // runs.
        emit(queueOf(sessionId)[0]!.turn.runSync("running"));
      }
      const given =
        queuePosition === 0
          ? ({ success: true, runDisposition: "started", runId } as const)
          : ({ success: true, runDisposition: "queued", runId, queuePosition } as const);
      started.set(options.clientMessageId, given);
      return given;
    },
    async watchSession(sessionId) {
      const isFirst = !watched.has(sessionId);
      watched.add(sessionId);
      const run = queueOf(sessionId)[0];
      // A turn that has stored nothing hasn't begun, and its own first events will reach the
      // window. Watching a second time tells nothing again, unless the session was unwatched in
      // between.
      if (isFirst && run && run.turn.stored.length > 0)
        for (const message of run.turn.retell()) emit(message);
      return { success: true };
    },
    async unwatchSession(sessionId) {
      watched.delete(sessionId);
      return { success: true };
    },
    onStreamEvent(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    async getState({ sessionId } = {}) {
      const busy = [...queues].filter(([, queue]) => queue.length > 0).map(([id]) => id);
      if (sessionId === undefined)
        return {
          busy: busy.length > 0,
          busySessions: busy.map((id) => ({ sessionId: id, queuedRunIds: waitingIds(id) })),
        };
      // A session whose runs have ended keeps an empty queue, and so is still known here, as not
      // busy.
      if (!queues.has(sessionId)) return { sessionId: "", busy: false };
      return { sessionId, busy: busy.includes(sessionId), queuedRunIds: waitingIds(sessionId) };
    },
    async abortRun(sessionId, { withdraw } = {}) {
      const run = queueOf(sessionId)[0];
      if (run) {
        run.isAborted = true;
        run.isWithdrawn = withdraw;
        // Without this a run that waits for a person would never reach the check for a stop.
        run.answer?.({ dismissed: "stopped" });
        await run.ended.promise;
      }
      return {
        localHit: Boolean(run),
        remoteRequested: false,
        remoteAccepted: false,
        remotePublished: false,
      };
    },
    async promoteRun({ sessionId, runId }) {
      const [active, ...waiting] = queueOf(sessionId);
      const run = waiting.find((other) => other.runId === runId);
      if (!active || !run)
        return { promoted: false, abortedActive: false, queuedRunIds: waitingIds(sessionId) };
      // Moved before the stop, because the player takes the next head as soon as the active run
      // has ended. With `r1` at work, promoting `r3` turns r1, r2, r3 into r1, r3, r2, and the
      // answer lists `r2` as waiting.
      queues.set(sessionId, [active, run, ...waiting.filter((other) => other !== run)]);
      await operations.abortRun(sessionId);
      return {
        promoted: true,
        abortedActive: true,
        abortedRunId: active.runId,
        queuedRunIds: waitingIds(sessionId),
      };
    },
    async cancelQueuedRun({ sessionId, runId }) {
      const [active, ...waiting] = queueOf(sessionId);
      // The run at work is set apart above, so it can't be cancelled this way.
      const kept = waiting.filter((run) => run.runId !== runId);
      if (active) queues.set(sessionId, [active, ...kept]);
      if (active) emit(active.turn.event("agent.stream.message_dequeued", { run_id: runId }));
      return { cancelled: kept.length < waiting.length, queuedRunIds: waitingIds(sessionId) };
    },
    resolveApproval: async ({ sessionId, decisions }) => answer(sessionId, { decisions }),
    answerInteraction: async ({ sessionId, payload }) => answer(sessionId, { payload }),
    // Carries a rejection besides the dismissal, because an approval without decisions counts as
    // allowed. A question finds no payload and goes on with empty data.
    cancelInteraction: async ({ sessionId, reason }) =>
      answer(sessionId, {
        dismissed: reason,
        decisions: [{ requestId: "", outcome: "reject", reason }],
      }),
    notifyApprovalModeChanged: async () => ({ success: true, applied: true }),
    notifyModeSwitched: async () => ({ success: true }),
    setSessionModelParamOverrides: async () => ({ success: true }),
    setSessionContext: async () => ({ success: true }),
    async readTranscript({ sessionId }) {
      const turns = transcripts.get(sessionId);
      return { exists: Boolean(turns), messages: turns?.flatMap(({ stored }) => stored) ?? [] };
    },
    retryTool: async () => ({ success: true, result: { success: true } }),
  } satisfies AgentRunOperations as AgentRunOperations;

  return {
    operations,
    /** Tells what a test wants to tell by itself. */
    emit,
    /** Settles when the session's run has ended, and all that waited behind it. */
    async idle(sessionId: string): Promise<void> {
      // Waits for one head after another, so runs that are queued meanwhile are waited for too.
      while (queueOf(sessionId).length > 0) await queueOf(sessionId)[0]!.ended.promise.then(() => undefined);
    },
  };
}

const personsAnswer = (run: StandInRun) =>
  new Promise<PersonsAnswer>((resolve) => {
    run.answer = resolve;
  });

const pause = (ms: number) =>
  ms > 0 ? new Promise<void>((resolve) => setTimeout(resolve, ms)) : Promise.resolve();

/**
 * The first match wins, also inside a word: "Ask before you delete" gives the approval, and "Start
 * the task" the question. `abortTurn` needs a `scriptFor`.
 */
function byWords(message: string): (turn: Turn) => TurnScript {
  if (/delete/i.test(message)) return approvalTurn;
  if (/ask/i.test(message)) return questionTurn;
  if (/fail/i.test(message)) return errorTurn;
  return textTurn;
}

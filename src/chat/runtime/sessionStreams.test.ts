import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { HostBack } from "#protocol/host/desktop.ts";
import { apiService } from "#src/services/api.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { submitApprovalDecisionsForSession } from "./answerApproval.ts";
import { applyRunSyncPayload, isSessionBusy } from "./runState.ts";
import { getSessionController } from "./sessionController.ts";
import { setSessionMessageSource } from "./sessionMessages.ts";
import { handleAgentEvent } from "./events/handleEvent.ts";
import { attachMainStream, hearRun } from "./sessionStreams.ts";
import { abortTurn, questionTurn } from "./testing/recordedTurns.ts";
import { createStandInEngine, type StandInOptions } from "./testing/standInEngine.ts";
import type { Turn, TurnScript } from "./testing/turn.ts";
import { useChatRuntimeStore } from "./useChatRuntimeStore.ts";
import { useChatStore } from "./useChatStore.ts";
import { waitingSessions } from "./waitingSessions.ts";

/**
 * What the window registered to learn of the host's return; a test calls these itself to play a
 * restart.
 */
const hostBack = new Set<(back: HostBack) => void>();
const messages = () => useChatStore.getState().messagesBySessionId.s ?? [];

/**
 * The blocks of an answer still being written. They are kept apart from the timeline and are gone
 * from here once the run has ended.
 */
const openBlocks = (messageId: string) =>
  useChatRuntimeStore.getState().openMessagesBySessionId.s?.[messageId]?.blocks;

/**
 * The host must be in place before `attachMainStream`, since opening the first stream is what
 * subscribes to the engine's events. The client message id given to `send` becomes the id of the
 * person's message on the timeline.
 */
function openSession(options?: StandInOptions) {
  const engine = createStandInEngine(options);
  window.Norvane = {
    agentEngine: engine.operations,
    system: {
      onHostBack(listener) {
        hostBack.add(listener);
        return () => hostBack.delete(listener);
      },
    },
  };
  useChatStore.getState().setSessionMessages("s", []);
  const detach = attachMainStream("s");
  const send = (message: string, clientMessageId: string = crypto.randomUUID()) =>
    getSessionController("s").startRun({ message, options: { clientMessageId, organizationId: "o" } });
  return { engine, detach, send };
}

// Reading stored messages brings nothing new, so what the timeline shows comes from the events
// alone.
beforeEach(() => setSessionMessageSource(async () => ({ newCount: 0, changed: false })));
afterEach(async () => {
  await runAllResetActions("logout");
  delete window.Norvane;
});

test("an answer grows on the timeline and ends as it is stored", async () => {
  const { engine, send } = openSession();
  await send("Hello", "u1");
  // Busy as soon as the send is accepted, before the answer is complete.
  expect(isSessionBusy("s")).toBe(true);
  await engine.idle("s");

  const { messages: stored } = await engine.operations.readTranscript({
    sessionId: "s",
    organizationId: "o",
  });
  expect(messages().map(({ id, role }) => [id, role])).toEqual(stored.map(({ id, role }) => [id, role]));
  expect(messages()[0]).toMatchObject({ id: "u1", sendStatus: "sent" });
  expect(messages()[1]).toMatchObject({
    content: "Hello! What shall we work on?",
    stop_reason: "end_turn",
    blocks: [
      { finalized: true, partial: false },
      { finalized: true, partial: false },
    ],
    content_blocks_json: stored[1]!.content_blocks_json,
  });
  expect(isSessionBusy("s")).toBe(false);
  // The session keeps its key with nothing under it; an entry left here would be an answer that
  // never closed.
  expect(useChatRuntimeStore.getState().openMessagesBySessionId.s).toEqual({});
});

test("an approval waits for the person; the tool then runs in the same message", async () => {
  const { engine, send } = openSession();
  await send("Delete old.txt");
  // The engine stands still until somebody decides, so waiting for `idle` here would not end.
  const approval = await vi.waitUntil(() => useChatStore.getState().pendingApprovalBySessionId.s);
  expect(approval.actionRequests).toMatchObject([
    { tool_name: "delete_file", arguments: { path: "old.txt" } },
  ]);

  await submitApprovalDecisionsForSession("s", [{ requestId: "c1-request", outcome: "approve" }]);
  await engine.idle("s");
  expect(useChatStore.getState().pendingApprovalBySessionId).toEqual({});
  // The result joins the message that made the call; what the agent says after it opens a new
  // message.
  expect(messages()[1]!.content_blocks_json).toMatchObject([
    { type: "thinking" },
    { type: "tool_use", input: { path: "old.txt" } },
    { type: "tool_result", is_error: false },
  ]);
  expect(messages()[2]).toMatchObject({ content: "Done." });
  expect(useChatRuntimeStore.getState().toolEventsBySessionId.s).toMatchObject([{ id: "c1", phase: "end" }]);
});

test("a command that ends after its answer brings its result along", async () => {
  const { engine, send } = openSession({ scriptFor: () => abortTurn });
  await send("Run the tests");
  await engine.idle("s");
  // Keeps the list as the ended run left it. It holds two blocks, so the late result comes in at
  // index 2.
  const { id, content_blocks_json: blocks = [] } = messages()[1]!;
  const block = { type: "tool_result", tool_use_id: "c1", content: "passed", is_error: false };
  const payload = { message_id: id, _seq: 1, index: 2, block_id: "c1-result", arrival_seq: 1, block };
  engine.emit({ sessionId: "s", event: { type: "agent.stream.content_block_start", payload } });
  // Events are applied later than they are emitted. A new array instead of the kept one shows that
  // this one has been taken in.
  await vi.waitUntil(() => messages()[1]!.content_blocks_json !== blocks);
  expect(messages()[1]!.content_blocks_json).toMatchObject([blocks[0], blocks[1], block]);
  expect(messages()[1]!.blocks).toHaveLength(3);
});

test("what breaks off keeps its words and says why", async () => {
  const { engine, send } = openSession();
  await send("fail");
  await engine.idle("s");
  // The text stops in the middle of a word, just as far as it had come.
  expect(messages()[1]).toMatchObject({
    content: "Let me lo",
    error_info_json: {
      category: "upstream_error",
      error_message: "The model's server closed the connection",
    },
  });
  expect(useChatRuntimeStore.getState().runStateBySessionId.s).toMatchObject({ phase: "error" });
});

test("a stopped run leaves nothing open, and the next one in line follows without a pause", async () => {
  const { engine, send } = openSession();
  await send("Delete old.txt", "u1");
  await vi.waitUntil(() => useChatStore.getState().pendingApprovalBySessionId.s);
  // The first run still waits for its approval, so this message gets in line instead of starting.
  await send("Hello", "u2");
  await vi.waitUntil(() => useChatStore.getState().hostPendingSendsBySessionId.s);
  const busy: boolean[] = [];
  // Notes after every write to the runtime store whether the session counts as busy, so that even
  // a short gap between the two runs is seen.
  const end = useChatRuntimeStore.subscribe(() => busy.push(isSessionBusy("s")));

  await getSessionController("s").cancelActiveRun();
  await engine.idle("s");
  end();
  expect(busy.slice(0, busy.indexOf(false))).not.toHaveLength(0);
  // Busy may end only once: true, true, false passes, while true, false, true, false would mean a
  // pause between the runs.
  expect(busy.slice(busy.indexOf(false))).not.toContain(true);
  expect(useChatStore.getState().hostPendingSendsBySessionId).toEqual({});
  expect(useChatStore.getState().pendingApprovalBySessionId).toEqual({});
  expect(messages().map(({ id }) => id)).toEqual(["u1", "r1-a1", "u2", "r2-a1"]);
  // The tool that was never approved is closed with a failed result, so its call doesn't stay
  // open.
  expect(messages()[1]!.blocks!.at(-1)).toMatchObject({ block: { type: "tool_result", is_error: true } });
});

test("a run is heard to its end without a panel, and a refused one leaves no ear behind", async () => {
  const { engine, detach, send } = openSession({ paceMs: 1 });
  const unwatch = vi.spyOn(engine.operations, "unwatchSession");
  detach();
  // The detach comes while the host is still being asked to tell this window. The stream is
  // dropped at once, but `unwatchSession` follows only when that question is settled.
  await vi.waitUntil(() => unwatch.mock.calls.length === 1);
  await send("Hello");
  // Still one call: the send opened a stream without a panel, and the run keeps it until its end.
  expect(unwatch).toHaveBeenCalledTimes(1);
  await engine.idle("s");
  expect(unwatch).toHaveBeenCalledTimes(2);
  expect(messages()[1]).toMatchObject({ stop_reason: "end_turn" });

  // A start that is refused brings no event that could end the stream, so the send itself has to
  // see to its release.
  engine.operations.startRun = async () => ({ success: false, error: "No" });
  await send("Hello");
  expect(unwatch).toHaveBeenCalledTimes(3);
});

// In the second case the new host reports the run as completed before the server's record says
// that it was interrupted. Both cases must end as cancelled.
test.each([
  ["", undefined],
  [", also when the next one says first that nothing runs", "completed" as const],
])("a host that crashed leaves no answer hanging%s", async (_name, status) => {
  vi.spyOn(console, "warn").mockReturnValue();
  const { send } = openSession({ scriptFor: () => questionTurn });
  await send("ask me");
  await vi.waitUntil(() => useChatStore.getState().pendingAskUserBySessionId.s);
  const background = { commands: [{ terminal_id: "t", command: "npm run dev" }], addresses: [] };
  // Leaves two more things open besides the question: a command in the background and a condensing
  // that started and never ends.
  handleAgentEvent("s", { type: "agent.stream.background_commands", payload: background });
  const condensing = { phase: "start", mode: "auto_condense" };
  handleAgentEvent("s", { type: "agent.stream.compaction", payload: condensing });
  // The new engine knows nothing of the run, as after a restart of the host.
  const { operations } = createStandInEngine();
  window.Norvane!.agentEngine = operations;
  const run_state = {
    run_id: "r1",
    status: "interrupted",
    sequence: 1,
    revision: 3,
    queue_depth: 0,
    state_changed_at: "now",
  };
  vi.spyOn(apiService, "call").mockImplementation(async () => {
    // Comes in before the server's answer is returned, so the session has already been told of an
    // end when the record arrives.
    if (status) applyRunSyncPayload("s", { run_id: "r1", status, seq: Date.now(), queued_run_ids: [] });
    return { run_state };
  });
  // Starts `hearAgain`, which empties the background commands, asks the new host to tell this
  // window and then checks the run with the server.
  for (const listener of hostBack) listener({ isNew: true });
  await vi.waitUntil(() => !isSessionBusy("s"));
  expect(useChatRuntimeStore.getState().statusLineBySessionId).toEqual({});
  expect(useChatStore.getState().pendingAskUserBySessionId).toEqual({});
  expect(messages()[1]!.blocks).toMatchObject([{ finalized: true }]);
  expect(useChatRuntimeStore.getState().runStateBySessionId.s).toMatchObject({ phase: "cancelled" });
  expect(useChatRuntimeStore.getState().backgroundCommandsBySessionId.s?.commands).toEqual([]);
});

test("an answer that began before the session was loaded takes its place in it", async () => {
  const { engine, send } = openSession({ paceMs: 20 });
  // Without an entry for the session its messages count as not loaded, so the answer can't be put
  // on the timeline yet.
  useChatStore.setState({ messagesBySessionId: {} });
  await send("Hello");
  // Looks every 5 ms against a pace of 20 ms, to catch the answer while it is still open.
  await vi.waitUntil(() => openBlocks("r1-a1"), { interval: 5 });
  useChatStore.getState().setSessionMessages("s", []);
  await vi.waitUntil(() => messages().length > 0);
  expect(isSessionBusy("s")).toBe(true);
  await engine.idle("s");
  // Only the answer is there, since the list that was loaded in the middle of the run was empty.
  expect(messages()).toMatchObject([{ id: "r1-a1", content: "Hello! What shall we work on?" }]);
});

test("how long the agent thought is the same in every window", async () => {
  const { engine, detach, send } = openSession();
  await send("Delete old.txt");
  await vi.waitUntil(() => useChatStore.getState().pendingApprovalBySessionId.s);
  await runAllResetActions("logout");
  detach();
  attachMainStream("s");
  const [thinking, call] = await vi.waitUntil(() => {
    const blocks = openBlocks("r1-a1");
    // Gives false until both blocks have been told again, which keeps `waitUntil` looking.
    return blocks?.length === 2 && blocks;
  });
  // The two blocks are told again long after they happened. Equal times show that the thinking
  // ends where the call began, and not at the moment of the retelling.
  expect(thinking!.stoppedAt).toBe(call!.startedAt);
  // The run would otherwise go on waiting for its approval after the test.
  await engine.operations.abortRun("s");
});

test("a message that is taken back leaves nothing behind, in every window", async () => {
  const { engine, send } = openSession();
  await send("Delete old.txt");
  await vi.waitUntil(() => useChatStore.getState().pendingApprovalBySessionId.s);
  // The same stop without `withdraw` keeps both the person's message and the begun answer.
  await getSessionController("s").cancelActiveRun({ withdraw: true });
  await engine.idle("s");
  expect(messages()).toEqual([]);
});

test("a window that comes late is told the open answer from its start", async () => {
  const { engine, detach, send } = openSession({ scriptFor: () => questionTurn });
  await send("ask me");
  await vi.waitUntil(() => useChatStore.getState().pendingAskUserBySessionId.s);
  // as if the window were loaded anew
  await runAllResetActions("logout");
  detach();
  // Empties the timeline too, so that whatever appears from here on was told by the engine again.
  useChatStore.getState().setSessionMessages("s", []);
  attachMainStream("s");
  const question = await vi.waitUntil(() => useChatStore.getState().pendingAskUserBySessionId.s);
  expect(isSessionBusy("s")).toBe(true);
  expect(openBlocks("r1-a1")).toMatchObject([{ block: { type: "tool_use", name: "ask_user" } }]);

  // Uses the id from the second telling: the question must be answerable in a window that didn't
  // see it asked.
  await getSessionController("s").answerAskUser(question.interruptId, { answers: [] });
  await engine.idle("s");
  // The first message holds only the question's tool call and so has no text.
  expect(messages().map(({ content }) => content)).toEqual(["", "Thank you."]);
});

test("a window hears of agents that were at work before it came, and of no others", async () => {
  const { engine, detach, send } = openSession();
  const unwatch = vi.spyOn(engine.operations, "unwatchSession");
  await send("Delete old.txt");
  await vi.waitUntil(() => waitingSessions().includes("s"));
  await runAllResetActions("logout");
  detach();
  expect(waitingSessions()).toEqual([]);
  // Forgets the calls made by the detach, so that the counts below begin with `hearRun`.
  unwatch.mockClear();

  await hearRun("s");
  // Nothing works in this session, so its stream is released as soon as the host has answered.
  await hearRun("quiet");
  expect(waitingSessions()).toEqual(["s"]);
  expect(isSessionBusy("s")).toBe(true);
  expect(unwatch.mock.calls).toEqual([["quiet"]]);
  await engine.operations.abortRun("s");
  // The first call was for the quiet session; the second comes when the stopped run gives up its
  // own stream.
  await vi.waitUntil(() => unwatch.mock.calls.length === 2);
});

test("each frame is one write, and what no event touches stays the same object", async () => {
  const { engine, send } = openSession({ scriptFor: () => manyPieces, paceMs: 1 });
  useChatStore.getState().setSessionMessages("s", [{ id: "old", role: "user", created_at: "" }]);
  const [old] = messages();
  let [writes, frames] = [0, 0];
  // Both counters run over the same stretch, from the send until the engine is idle.
  const ends = [useChatRuntimeStore.subscribe(() => writes++), countFrames(() => frames++)];
  await send("Hello");
  await engine.idle("s");
  for (const end of ends) end();
  // Compares by identity: a copy with the same content would fail, and would make the row render
  // again for nothing.
  expect(messages()[0]).toBe(old);
  expect(messages()[2]!.content).toBe("word ".repeat(300));
  // If the run takes 20 frames, at most 24 writes pass. The margin is for writes outside a frame,
  // such as the flush at a run's end; one write for each of the 300 pieces would go far beyond it.
  expect(writes).toBeLessThan(frames + 5);
});

/**
 * One message in 300 pieces, enough for many of them to fall into the same frame.
 */
function* manyPieces(turn: Turn): TurnScript {
  yield* turn.begin();
  yield* turn.startMessage();
  yield* turn.say(...Array.from({ length: 300 }, () => "word "));
  yield* turn.endMessage();
  yield* turn.end();
}

function countFrames(onFrame: () => void): () => void {
  let frame = requestAnimationFrame(function count() {
    onFrame();
    // Keeps the id of the latest request. Cancelling the first one, long since run, would leave
    // the loop going.
    frame = requestAnimationFrame(count);
  });
  return () => cancelAnimationFrame(frame);
}

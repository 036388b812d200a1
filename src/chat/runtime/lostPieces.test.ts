/*
 * Plays recorded turns to a window's stream listener, leaves stretches out and compares what the
 * stores hold at the end with what the turn has stored. Attaching the stream puts the window's
 * listener into `hear`, through which the turn is then told; `isAtWork` is what the stubbed host
 * answers when it is asked about the session. One seeded generator runs on through all rounds, so
 * that a failing round comes back the same at the next run.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { EngineStreamMessage } from "#protocol/agent/events.ts";
import { apiService } from "#src/services/api.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { getMessagesEpoch } from "./messageWriteGate.ts";
import { isSessionBusy } from "./runState.ts";
import { reconcileServerMessages } from "./serverMessages.ts";
import { setSessionMessageSource } from "./sessionMessages.ts";
import { attachMainStream } from "./sessionStreams.ts";
import { RECORDED_TURNS, userMessage } from "./testing/recordedTurns.ts";
import { FIRST_MOMENT, Turn, type TurnScript } from "./testing/turn.ts";
import { useChatRuntimeStore } from "./useChatRuntimeStore.ts";
import { useChatStore } from "./useChatStore.ts";

let hear: (message: EngineStreamMessage) => void;
let isAtWork = false;

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(apiService, "call").mockResolvedValue({ run_state: null });
  window.Norvane = {
    agentEngine: {
      watchSession: async () => ({ success: true }),
      // Read at the time of the question, so the answer changes in the middle of a turn.
      getState: async () => ({ sessionId: "s", busy: isAtWork, queuedRunIds: [] }),
      unwatchSession: async () => ({ success: true }),
      onStreamEvent(listener) {
        hear = listener;
        return () => undefined;
      },
    },
  };
});
afterEach(async () => {
  vi.useRealTimers();
  await runAllResetActions("logout");
  delete window.Norvane;
});

test("whatever gets lost on the way, the conversation ends up as it is stored", async () => {
  const random = randomNumbers(7);
  const scripts = Object.values(RECORDED_TURNS);
  for (let round = 0; round < 150; round++) {
    const user = userMessage(`u${round}`, "Delete it");
    const turn = new Turn({ sessionId: "s", runId: `r${round}`, user, clock: FIRST_MOMENT + round * 1_000 });
    setSessionMessageSource(async () => {
      // Copied when asked for, so that the window gets the turn as stored at that moment and
      // shares no object with it.
      const messages = structuredClone(turn.stored);
      return reconcileServerMessages("s", getMessagesEpoch("s"), { messages, has_more: false, total: 0 });
    });
    useChatStore.getState().setSessionMessages("s", []);
    const detach = attachMainStream("s");
    await playWithLosses(turn, scripts[round % scripts.length]!(turn), random);
    // Gives timers and requests that the last messages set off time to finish before the stores
    // are read.
    await vi.advanceTimersByTimeAsync(2_000);
    detach();

    const shown = useChatStore.getState().messagesBySessionId.s!;
    expect(shown.map(({ id, content_blocks_json }) => [id, content_blocks_json])).toEqual(
      turn.stored.map(({ id, content_blocks_json }) => [id, content_blocks_json]),
    );
    expect(isSessionBusy("s")).toBe(false);
    expect(useChatRuntimeStore.getState().openMessagesBySessionId.s ?? {}).toEqual({});
    const { pendingApprovalBySessionId, pendingAskUserBySessionId } = useChatStore.getState();
    expect({ ...pendingApprovalBySessionId, ...pendingAskUserBySessionId }).toEqual({});
  }
});

/** Plays a turn as the host does when a window can't follow: a stretch is left out, then what is open is told anew. */
async function playWithLosses(turn: Turn, script: TurnScript, random: () => number): Promise<void> {
  // How many messages are still to be dropped, the current one included: at 1 this message is lost
  // and the gap is reported in its place.
  let lost = 0;
  isAtWork = true;
  for (const message of script) {
    // Comes before the message is told or dropped: the host is done even if the window never hears
    // so, and then retells nothing.
    isAtWork &&= !isLastSync(message);
    if (lost === 0 && random() < 0.1) lost = 1 + Math.floor(random() * 8);
    if (lost === 0) hear(message);
    else if (--lost === 0) {
      hear({ sessionId: "s", control: "seq-gap" });
      if (isAtWork) for (const told of turn.retell()) hear(told);
    }
    if (random() < 0.3) await vi.advanceTimersByTimeAsync(16);
  }
  // The script can end within a stretch; without this the window would never learn that something
  // is missing.
  if (lost > 0) hear({ sessionId: "s", control: "seq-gap" });
}

const isLastSync = (message: EngineStreamMessage) =>
  "event" in message && message.event.payload.status === "completed";

/**
 * Repeatable numbers between 0 and 1. The seed must not be 0, which would stay 0. From 7 the first
 * two are about 0.00005 and 0.92, so the first round loses its first message and the 7 after it: 1
 * + floor(0.92 * 8) = 8. The products stay far below 2^53 and are therefore exact.
 */
function randomNumbers(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 16_807) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}

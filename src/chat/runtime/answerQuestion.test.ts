/*
 * Follows answers to questions and approvals, above all so that half-written words are neither
 * lost nor handed back once the agent has accepted them. An engine made for tests runs session `s`
 * until a question is pending; its operations are then mocked to succeed, fail or close the
 * question midway. Outcomes are read from the chat store and from the composer's text, where words
 * return. The tests share one session id, so the next one relies on the reset after the last.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { keptDrafts } from "#src/services/keptDrafts.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { submitApprovalDecisionsForSession } from "./answerApproval.ts";
import { skipAskUserForSession, submitAskUserAnswerForSession } from "./answerQuestion.ts";
import { composerContent } from "./composerState.ts";
import { keepHalfAnswer } from "./halfAnswers.ts";
import { getSessionController } from "./sessionController.ts";
import { setSessionMessageSource } from "./sessionMessages.ts";
import {
  handleApprovalRequested,
  handleApprovalResolved,
  handleSingleHitlResolved,
} from "./sessionQuestions.ts";
import { createStandInEngine } from "./testing/standInEngine.ts";
import { useChatStore } from "./useChatStore.ts";

const BLUE = [{ question_id: "colour", selected_options: ["blue"] }];
const question = () => useChatStore.getState().pendingAskUserBySessionId.s;

beforeEach(() => setSessionMessageSource(async () => ({ newCount: 0, changed: false })));
afterEach(async () => {
  await runAllResetActions("logout");
  delete window.Norvane;
});

async function openQuestion() {
  const engine = createStandInEngine();
  window.Norvane = { agentEngine: engine.operations };
  useChatStore.getState().setSessionMessages("s", []);
  await getSessionController("s").startRun({
    message: "Ask me",
    options: { clientMessageId: "m", organizationId: "o" },
  });
  // The question may come in after `startRun` has resolved, so the tests wait until the store has
  // it.
  await vi.waitUntil(question);
  return engine;
}

test("an answer goes to the agent once, and the question closes", async () => {
  const engine = await openQuestion();
  const answers = vi.spyOn(engine.operations, "answerInteraction");
  // Both calls start in the same tick. The first marks the question as submitting before it awaits
  // anything, so the skip finds that mark and returns: one call, with the payload of the answer.
  await Promise.all([submitAskUserAnswerForSession("s", BLUE), skipAskUserForSession("s")]);
  expect(answers).toHaveBeenCalledOnce();
  expect(answers.mock.calls[0]![0].payload).toEqual({ answers: BLUE });
  expect(question()).toBeUndefined();
});

test("an answer that fails leaves the question open, and says why until the next try", async () => {
  const engine = await openQuestion();
  vi.spyOn(console, "error").mockReturnValue();
  // Fails once; the second try below reaches the engine's own implementation.
  vi.spyOn(engine.operations, "answerInteraction").mockRejectedValueOnce(new Error("Nobody there"));
  await submitAskUserAnswerForSession("s", BLUE);
  expect(question()!.submitError).toContain("Nobody there");
  await submitAskUserAnswerForSession("s", BLUE);
  expect(question()).toBeUndefined();
});

// A `null` status means that no answer is sent and the question just closes. The last column is
// the text expected in the composer: empty when the agent took the words, and the words themselves
// when it did not.
test.each<[string, "resolved" | "already_handled" | null, string]>([
  ["went away without an answer", null, "Like the sea"],
  ["had another answer first", "already_handled", "Like the sea"],
  ["has got this one", "resolved", ""],
])("what was written for a question that %s is lost to nobody", async (_what, status, left) => {
  const engine = await openQuestion();
  const { interruptId } = question()!;
  keepHalfAnswer(interruptId, { answer: {}, words: "Like the sea" });
  if (status) {
    vi.spyOn(engine.operations, "answerInteraction").mockImplementation(async () => {
      // the engine tells all windows before it answers this one
      handleSingleHitlResolved("s", interruptId);
      return { success: status === "resolved", status };
    });
    await submitAskUserAnswerForSession("s", BLUE);
  } else handleSingleHitlResolved("s", interruptId);
  expect(question()).toBeUndefined();
  expect(composerContent("conversation:s").text).toBe(left);
});

test("what was written for a question that closes while its answer fails comes back", async () => {
  const engine = await openQuestion();
  const { interruptId } = question()!;
  keepHalfAnswer(interruptId, { answer: {}, words: "Like the sea" });
  vi.spyOn(console, "error").mockReturnValue();
  // The question closes while the send is still running, so the words are held back at first. The
  // error then finds the question settled and hands them over.
  vi.spyOn(engine.operations, "answerInteraction").mockImplementation(async () => {
    handleSingleHitlResolved("s", interruptId);
    expect(composerContent("conversation:s").text).toBe("");
    throw new Error("Nobody there");
  });
  await submitAskUserAnswerForSession("s", BLUE);
  expect(composerContent("conversation:s").text).toBe("Like the sea");
});

test("what a window was sending when it ended comes back once the question closes", async () => {
  await openQuestion();
  const { interruptId } = question()!;
  // Written straight to the kept drafts, as if another window had marked the words as being sent.
  keptDrafts("answer").keep(interruptId, { answer: {}, words: "Like the sea", isBeingSent: true });
  let endWindow!: () => void;
  const windowEnds = new Promise<void>((resolve) => (endWindow = resolve));
  // The lock request stands for waiting on that window: it resolves when `endWindow` is called.
  // Until then the answer may still get through, so the composer stays empty.
  vi.spyOn(navigator, "locks", "get").mockReturnValue({ request: () => windowEnds } as never);
  handleSingleHitlResolved("s", interruptId);
  expect(composerContent("conversation:s").text).toBe("");
  endWindow();
  await vi.waitFor(() => expect(composerContent("conversation:s").text).toBe("Like the sea"));
});

test.each([
  [true, ""],
  [false, "Like the sea"],
])(
  "what another window has written comes back unless it is being sent there: %s",
  async (isBeingSent, left) => {
    await openQuestion();
    const { interruptId } = question()!;
    // Here the lock request never settles. With `true` the words stay held; with `false` they come
    // back at once, without waiting for the window.
    keptDrafts("answer").keep(interruptId, { answer: {}, words: "Like the sea", isBeingSent });
    // that window goes on
    vi.spyOn(navigator, "locks", "get").mockReturnValue({ request: () => new Promise(() => {}) } as never);
    handleSingleHitlResolved("s", interruptId);
    expect(composerContent("conversation:s").text).toBe(left);
  },
);

test.each<[string, "resolved" | "already_handled" | null, string]>([
  ["another window answers", null, "Too dear"],
  ["had another answer first", "already_handled", "Too dear"],
  ["has got this one", "resolved", ""],
])("why somebody says no to an approval that %s is lost to nobody", async (_what, status, left) => {
  const engine = createStandInEngine();
  window.Norvane = { agentEngine: engine.operations };
  const action = { request_id: "a", tool_call_id: "c", tool_name: "buy", tool_input: {} };
  handleApprovalRequested("s", { batch_id: "b", action_requests: [action] } as never);
  // An approval keeps its words under the batch id, as a question does under its interrupt id.
  keepHalfAnswer("b", { answer: {}, words: "Too dear" });
  vi.spyOn(engine.operations, "resolveApproval").mockImplementation(async () => {
    handleApprovalResolved("s", "b");
    return { success: status === "resolved", status: status! };
  });
  // The decisions can be empty, as the mock of `resolveApproval` sets the outcome by itself.
  if (status) await submitApprovalDecisionsForSession("s", []);
  else handleApprovalResolved("s", "b");
  expect(composerContent("conversation:s").text).toBe(left);
});

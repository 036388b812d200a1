/*
 * Drives a page barrier through the event handler and the question panel down to the answer given
 * to the engine. meetBarrier sends an event for session "s", the store then holds the pending
 * question, WaitingForPerson shows it, and the submitted form ends at the mocked
 * answerInteraction. The store and window.Norvane are shared between the tests, so they are
 * emptied after each one.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, type MockInstance, test, vi } from "vitest";
import { handleAgentEvent } from "#src/chat/runtime/events/handleEvent.ts";
import { createStandInEngine } from "#src/chat/runtime/testing/standInEngine.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { tabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { WaitingForPerson } from "../waitingForPerson.tsx";
// the window loads it with its first question, which on a busy machine takes longer than a test waits
import "./pendingAskUserPanel.tsx";

let answerInteraction: MockInstance;
const RESOLVED = { success: true, status: "resolved" } as const;
/**
 * Isn't set back between tests, because only the distance between readings counts: each is a
 * second later than the one before, with no real waiting.
 */
let now = 0;

beforeEach(() => {
  // nobody can answer what they can't have seen yet
  vi.spyOn(performance, "now").mockImplementation(() => (now += 1000));
  // The spy sits on the same object that window.Norvane hands out, so an answer is caught where it
  // would reach the engine.
  const { operations } = createStandInEngine();
  answerInteraction = vi.spyOn(operations, "answerInteraction").mockResolvedValue(RESOLVED);
  window.Norvane = { agentEngine: operations };
});
// Real timers return before the awaited reset, which would otherwise run on a faked clock after
// the last test. The engine is removed last, so it is still there while the reset actions run.
afterEach(async () => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  await runAllResetActions("logout");
  delete window.Norvane;
});

const question = () => useChatStore.getState().pendingAskUserBySessionId.s;
/**
 * Both spreads come after the defaults, so a test can replace any of them: tabId: undefined takes
 * the tab away, and a request_id in more replaces "b1".
 */
const meetBarrier = (barrier: object, more: object = {}) =>
  act(() =>
    handleAgentEvent("s", {
      type: "agent.stream.access_barrier_required",
      payload: { request_id: "b1", barrier: { tabId: "t1", domain: "a.example", ...barrier }, ...more },
    }),
  );

// Each row holds the place of a radio button and the payload that choosing it must give.
test.each([
  [0, { action: "resume_same_tab", tabId: "t1" }],
  [1, { action: "alternate_source" }],
  [2, { action: "abort_this_target" }],
])("choice %i at a barrier tells the agent %j, once", async (place, payload) => {
  const { container } = render(<WaitingForPerson sessionId="s" />);
  meetBarrier({ kind: "login_wall", reason: "Members only" });
  expect(await screen.findAllByText("a.example：Members only")).toHaveLength(1);
  const choices = screen.getAllByRole("radio");
  expect(choices).toHaveLength(3);
  fireEvent.click(choices[place]!);
  await act(async () => fireEvent.submit(container.querySelector("form")!));
  expect(answerInteraction).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ interruptId: "b1", payload }),
  );
  // The same request "b1" arrives again after its answer and must not bring the question back.
  meetBarrier({});
  expect(question()).toBeUndefined();
});

test("whoever opens the page lets their agent read on in that tab", async () => {
  window.Norvane = { ...window.Norvane, browserView: {} };
  const { container } = render(<WaitingForPerson sessionId="s" />);
  meetBarrier({ kind: "login_wall", url: "https://a.example/", tabId: undefined });
  const open = await screen.findByRole("button", { name: "打开网页" });
  fireEvent.click(open);
  // A second press must not open a second tab, which the length of the order shows below.
  fireEvent.click(open);
  const { order } = tabScope("conversation:s");
  expect(order).toHaveLength(1);
  fireEvent.click(screen.getAllByRole("radio")[0]!);
  await act(async () => fireEvent.submit(container.querySelector("form")!));
  const [{ payload }] = answerInteraction.mock.calls[0]!;
  expect(payload).toEqual({ action: "resume_same_tab", tabId: expect.any(String) });
  // The new tab's id can't be known beforehand, so the answer is tied to the opened tab through
  // the entry that contains it.
  expect(order[0]).toContain(payload.tabId);
});

test("a barrier without a way past it can only be skipped", async () => {
  render(<WaitingForPerson sessionId="s" />);
  // An empty list of actions leaves no radio buttons, and with the domain "unknown" and no reason
  // the message is no more than the title.
  meetBarrier({ actions: [], domain: "unknown" });
  expect(question()!.message).toBe(question()!.title);
  expect(screen.queryAllByRole("radio")).toEqual([]);
  const [skip] = await screen.findAllByRole("button");
  await act(async () => fireEvent.click(skip!));
  expect(answerInteraction).toHaveBeenCalledWith(expect.objectContaining({ payload: { action: "skipped" } }));
});

test("a barrier closes when its time is over, and doesn't open after it", () => {
  // Date is faked together with the timeouts, so that expires_at and the closing run on one clock.
  // performance isn't in the list, so its mock from beforeEach stays in force.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  meetBarrier({}, { expires_at: Date.now() + 5_000 });
  // One millisecond before the 5,000 are over the question still stands; the next one closes it.
  vi.advanceTimersByTime(4_999);
  expect(question()).toBeDefined();
  vi.advanceTimersByTime(1);
  expect(question()).toBeUndefined();
  // A time equal to now already counts as over. The new id shows that the question is refused for
  // its time and not because "b1" was known.
  meetBarrier({}, { request_id: "b2", expires_at: Date.now() });
  expect(question()).toBeUndefined();
});

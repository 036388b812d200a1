/*
 * Feeds small deltas into the event queue and compares what comes out: which neighbours are
 * joined, which stay apart in their order, and what happens when no frame comes.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { AgentStreamEvent } from "#protocol/agent/events.ts";
import { createEventQueue } from "./eventQueue.ts";

const delta = (type: string, field: string, text: string, _seq = 1, index = 0): AgentStreamEvent => ({
  type: "agent.stream.content_block_delta",
  payload: { message_id: "m", index, _seq, delta: { type, [field]: text } },
});
const text = (words: string, seq?: number, index?: number) => delta("text_delta", "text", words, seq, index);

afterEach(() => {
  vi.useRealTimers();
});

/**
 * Runs synchronously from the first `add` to `flush`, so no frame can take a part of the events
 * early. The result is flat: it shows order and joining, not how the events were grouped into
 * calls.
 */
function play(events: [sessionId: string, event: AgentStreamEvent][]) {
  const applied: AgentStreamEvent[] = [];
  const queue = createEventQueue((all) => applied.push(...all.map(({ event }) => event)));
  for (const [sessionId, event] of events) queue.add(sessionId, event);
  queue.flush();
  return applied;
}

// Each piece joins the last one waiting: "a" and "b" become "ab" with number 2, then "c" makes
// "abc" with number 3. The number must be the last, as the joined event stands for everything up
// to it.
test("pieces of one text that wait together are one event, with the number of the last", () => {
  expect(
    play([
      ["s", text("a", 1)],
      ["s", text("b", 2)],
      ["s", text("c", 3)],
    ]),
  ).toEqual([text("abc", 3)]);
});

// Each row changes one thing that joining depends on. In the last row both texts would fit
// together, but only the newest waiting event is looked at, and that is the "done" between them.
test.each<[string, [string, AgentStreamEvent][]]>([
  [
    "another block",
    [
      ["s", text("a")],
      ["s", text("b", 2, 1)],
    ],
  ],
  [
    "another kind of text",
    [
      ["s", text("a")],
      ["s", delta("thinking_delta", "thinking", "b")],
    ],
  ],
  [
    "another session",
    [
      ["s", text("a")],
      ["t", text("b")],
    ],
  ],
  [
    "something in between",
    [
      ["s", text("a")],
      ["s", { type: "agent.stream.done", payload: {} }],
      ["s", text("b")],
    ],
  ],
])("%s is never joined or overtaken", (_name, events) => {
  expect(play(events)).toEqual(events.map(([, event]) => event));
});

// The first `add` asks for a frame that the faked timers never deliver. The clock then jumps by
// 5000 ms, more than the 100 ms that events may wait, so the second `add` joins "b" to "a" and
// hands both on itself, in one call.
test("a hidden window, which gets neither frames nor timers, still follows", () => {
  vi.useFakeTimers({ toFake: ["requestAnimationFrame", "setTimeout", "performance"] });
  const applied = vi.fn();
  const queue = createEventQueue(applied);
  queue.add("s", text("a"));
  const now = performance.now();
  vi.spyOn(performance, "now").mockReturnValue(now + 5_000);
  queue.add("s", text("b"));
  expect(applied).toHaveBeenCalledExactlyOnceWith([{ sessionId: "s", event: text("ab") }]);
});

import { expect, it } from "vitest";
import type { RunRecord, RunRecordState } from "./journal.ts";
import {
  addFirst,
  addLast,
  hold,
  nextOf,
  positionOf,
  promote,
  type Queue,
  queueAfterRestart,
  withoutRun,
} from "./queue.ts";

const run = (runId: string, state: RunRecordState = "queued") => ({ runId, state }) as RunRecord;
const [a, b, c] = ["a", "b", "c"].map((id) => run(id)) as [RunRecord, RunRecord, RunRecord];
const waiting = addLast(addLast(addLast([], a), b), c);
const left = queueAfterRestart([run("done", "completed"), a, run("broken off", "interrupted"), b]);

it.each<[what: string, queue: Queue, order: string, next: string | undefined]>([
  ["messages one after the other", waiting, "abc", "a"],
  ["a message that stands for an answer", addFirst(waiting, run("x")), "xabc", "x"],
  ["the last one, sent now", promote(waiting, "c"), "cab", "c"],
  ["one that no longer waits, sent now", promote(waiting, "x"), "abc", "a"],
  ["the first one, taken back", withoutRun(waiting, "a"), "bc", "b"],
  ["messages that the host had when it ended", left, "ab", undefined],
  ["one of these, sent now", promote(left, "b"), "ba", "b"],
  ["a new one behind these", addLast(left, c), "abc", "c"],
  ["messages of somebody who has stopped all", hold(waiting), "abc", undefined],
])("%s", (_what, queue, order, next) => {
  expect(queue.map(({ record }) => record.runId).join("")).toBe(order);
  expect(nextOf(queue)?.runId).toBe(next);
  expect([..."abc"].map((id) => positionOf(queue, id))).toEqual(
    [..."abc"].map((id) => order.indexOf(id) + 1),
  );
});

import type { RunRecord } from "./journal.ts";

/** A message that waits until the agent has time for it. */
export interface Waiting {
  record: RunRecord;
  /** Whether the message waits for somebody to send it: the agent doesn't begin with it by itself. */
  isHeld: boolean;
}

/** What waits in a conversation, in its order. */
export type Queue = readonly Waiting[];

/** The queue after the host has started again: what it left waits for the person, who may no longer want it. */
export const queueAfterRestart = (runs: readonly RunRecord[]): Queue =>
  runs.filter(({ state }) => state === "queued").map((record) => ({ record, isHeld: true }));

export const addLast = (queue: Queue, record: RunRecord, isHeld = false): Queue => [
  ...queue,
  { record, isHeld },
];
export const addFirst = (queue: Queue, record: RunRecord): Queue => [{ record, isHeld: false }, ...queue];

/** Puts a message before all others that somebody sends now. */
export function promote(queue: Queue, runId: string): Queue {
  const chosen = queue.find(({ record }) => record.runId === runId);
  return chosen ? addFirst(withoutRun(queue, runId), chosen.record) : queue;
}

export const withoutRun = (queue: Queue, runId: string): Queue =>
  queue.filter(({ record }) => record.runId !== runId);

/** Holds a queue: nothing of it begins until somebody sends it. */
export const hold = (queue: Queue): Queue => queue.map(({ record }) => ({ record, isHeld: true }));

/** What the agent begins with as soon as it has time. */
export const nextOf = (queue: Queue): RunRecord | undefined => queue.find(({ isHeld }) => !isHeld)?.record;

/** The place of a run in the queue, from 1 on; 0 for what doesn't wait. */
export const positionOf = (queue: Queue, runId: string): number =>
  queue.findIndex(({ record }) => record.runId === runId) + 1;

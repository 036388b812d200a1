/*
 * Plays sequences of updates through the reducer and looks at the projection that is left. Small
 * builders make the server's, the engine's and the asked engine's updates, with a fixed clock so
 * that equal calls give equal updates. The table covers order and precedence between the sources.
 * The tests after it cover object identity, by which the store's writers tell that nothing
 * changed, and the shape check for run states.
 */
import { expect, test } from "vitest";
import type { RunState } from "#protocol/api/chat.ts";
import type { RunProjection } from "../types.ts";
import { isValidRunState, reduceRunProjection, type RunUpdate } from "./runProjection.ts";

/**
 * The defaults give sequence 1 and revision 1, so "1, 2" in a case is a later word on the same
 * sequence, and a bare 2 a later sequence.
 */
const server = (
  run_id: string,
  status: RunState["status"],
  sequence = 1,
  revision = 1,
  kind: "server-event" | "server-snapshot" = "server-event",
  state_changed_at = "2027-01-01",
): RunUpdate => ({
  kind,
  runState: { run_id, status, sequence, revision, queue_depth: 0, state_changed_at },
  now: 1,
});

/**
 * Here seq orders the engine's own messages; it is not compared with the server's sequence.
 */
const engine = (
  runId: string,
  status: "queued" | "running" | "completed",
  seq: number,
  queuedRunIds: string[] = [],
): RunUpdate => ({ kind: "runtime-sync", runId, status, seq, queuedRunIds, now: 1 });

/**
 * An answer to a question carries no seq, so it counts even after the engine's message 9.
 */
const asked = (busy: boolean): RunUpdate => ({
  kind: "reconcile",
  runId: "r1",
  busy,
  queuedRunIds: [],
  now: 1,
});

test.each<[string, RunUpdate[], Partial<RunProjection>]>([
  ["a run elsewhere", [server("r1", "running")], { busy: true }],
  ["a run elsewhere that ends", [server("r1", "running"), server("r1", "completed", 1, 2)], { busy: false }],
  [
    "a late word about a run that ended",
    [server("r1", "completed", 1, 3), server("r1", "running", 1, 2)],
    { busy: false },
  ],
  [
    "a device that was taken for gone, and counts on",
    [server("r1", "interrupted", 1, 2), server("r1", "running", 1, 2, "server-event", "2027-01-02")],
    { busy: true },
  ],
  ["a run that waits for a person", [server("r1", "waiting_user")], { busy: true }],
  ["a run of this computer", [engine("r1", "running", 1), engine("r1", "completed", 2)], { busy: false }],
  [
    "the engine's messages in the wrong order",
    [engine("r1", "completed", 4), engine("r1", "running", 3)],
    { busy: false },
  ],
  [
    "the server's first word on a run that this computer has already ended",
    [engine("r1", "running", 1), engine("r1", "completed", 2), server("r1", "running")],
    { busy: false, localStatus: "completed" },
  ],
  [
    "the server's last word on a run before the next one in the queue has begun",
    [engine("r1", "running", 1, ["r2"]), server("r1", "running"), server("r1", "completed", 1, 2)],
    { busy: true, queuedRunIds: ["r2"] },
  ],
  [
    "a first list that is older than what this computer runs",
    [engine("r2", "running", 1), server("r1", "completed", 1, 5, "server-snapshot")],
    { busy: true, localRunId: "r2" },
  ],
  [
    "another device that goes on",
    [engine("r1", "completed", 1), server("r1", "completed"), server("r2", "running", 2)],
    { busy: true, localStatus: null },
  ],
  ["an engine that was asked and rests", [engine("r1", "running", 9), asked(false)], { busy: false }],
  ["an engine that was asked and works", [engine("r1", "completed", 9), asked(true)], { busy: true }],
])("%s", (_name, updates, expected) => {
  // The explicit undefined matters: without a start value, reduce would take the first update for
  // a projection.
  const projection = updates.reduce<RunProjection | undefined>(reduceRunProjection, undefined);
  expect(projection).toMatchObject(expected);
});

test("what is known already changes nothing", () => {
  const first = reduceRunProjection(undefined, server("r1", "running"));
  // toBe asks for the very same object, as applyRunUpdates compares by identity before it writes.
  expect(reduceRunProjection(first, server("r1", "running"))).toBe(first);
  // The first null notes that the server was heard; the second adds nothing and must give back the
  // same object.
  const none: RunUpdate = { kind: "server-snapshot", runState: null, now: 1 };
  const empty = reduceRunProjection(undefined, none);
  expect(empty).toMatchObject({ hasServerSnapshot: true, busy: false });
  expect(reduceRunProjection(empty, none)).toBe(empty);
});

test("run states of another shape are refused", () => {
  const { runState } = server("r1", "running") as { runState: RunState };
  expect(isValidRunState({ ...runState, ended_at: null })).toBe(true);
  // Each fault spoils one field of an otherwise valid state, so a failure points at one rule; the
  // message names it.
  for (const fault of [
    { sequence: -1 },
    { revision: 1.5 },
    { status: "unknown" },
    { run_id: "" },
    { started_at: 5 },
  ])
    expect(isValidRunState({ ...runState, ...fault }), JSON.stringify(fault)).toBe(false);
});

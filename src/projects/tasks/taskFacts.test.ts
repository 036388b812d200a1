/*
 * Pins down how conversations, results and history links are derived from a task, using small
 * partial records. The fixture's latest run is r2 with session s2, and the cases vary what
 * surrounds it.
 */
import { expect, test } from "vitest";
import type { ProjectTaskRecord } from "#protocol/api/projectTask.ts";
import { listTaskConversations, listTaskResultItems, resolveTaskEventSessionId } from "./taskFacts.ts";

const run = { id: "r2", status: "pending", chat_session_id: "s2", result_items: [{ id: "draft" }] };
/**
 * Holds just the fields these functions read, hence the cast through unknown. Whatever is passed
 * in replaces the default of the same name.
 */
const task = (more: object = {}) =>
  ({
    work_status: "in_progress",
    latest_run: run,
    deliverables: [],
    ...more,
  }) as unknown as ProjectTaskRecord;

test("a task from a list has the conversation of its latest run", () => {
  expect(listTaskConversations(task())).toMatchObject([
    { session_id: "s2", kind: "execution", is_active: true },
  ]);
  expect(listTaskConversations(task({ latest_run: null }))).toEqual([]);
  // toBe checks identity: a list that the task carries is handed back itself, not a copy, and the
  // latest run is not added to it.
  const conversations = [{ run_id: "r1" }];
  expect(listTaskConversations(task({ conversations }))).toBe(conversations);
});

test("what a task has made is its latest run's, and once it is done what was handed over", () => {
  expect(listTaskResultItems(task()).map(({ id }) => id)).toEqual(["draft"]);
  // The second deliverable has no resource_id and must drop out. The first shows the renaming:
  // context_item_id becomes id and item_type becomes resource_type.
  const deliverables = [
    { context_item_id: "i", item_type: "kivdoc", resource_id: "d" },
    { context_item_id: "gone", item_type: "kivdoc", resource_id: "" },
  ];
  expect(listTaskResultItems(task({ work_status: "done", deliverables }))).toMatchObject([
    { id: "i", resource_type: "kivdoc", resource_id: "d" },
  ]);
});

test.each([
  ["run_started", { run_id: "r1" }, "s1"],
  ["run_started", { run_id: "r2" }, "s2"],
  ["run_started", {}, "s2"],
  ["run_prepared", { run_id: "another" }, null],
  ["run_failed", { run_id: "r1" }, null],
  ["run_failed", { chat_session_id: "named" }, "named"],
] as const)("%s with %j leads to the conversation %s", (event_type, payload, sessionId) => {
  // Only r1 is listed, so r2 has to be found through the latest run. An unknown run leads nowhere,
  // and a failed run leads somewhere only if its event names the session.
  const conversations = [{ run_id: "r1", session_id: "s1" }];
  expect(resolveTaskEventSessionId({ event_type, payload }, task({ conversations }))).toBe(sessionId);
});

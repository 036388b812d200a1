/*
 * Runs the task store against a mocked API call and fake timers, so that shared requests, the
 * burst delay and the order of versions can be checked exactly. The mock reads `server` when it is
 * called, so replacing that array changes what later requests bring. The store lives as long as
 * the module, which is why the reset actions run after each test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ProjectTaskRecord } from "#protocol/api/projectTask.ts";
import { apiService } from "#src/services/api.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { useProjectTaskStore } from "./useProjectTaskStore.ts";

const task = (id: string, version: number) => ({ id, version, project_id: "p" }) as ProjectTaskRecord;
const store = () => useProjectTaskStore.getState();
const changed = (task_id: string, version: unknown) =>
  store().applyInvalidation({ project_id: "p", task_id, version });

let server: ProjectTaskRecord[];
const request = () => vi.spyOn(apiService, "call");
let call: ReturnType<typeof request>;

beforeEach(() => {
  vi.useFakeTimers();
  server = [task("a", 1)];
  call = request().mockImplementation(async () => ({ tasks: server }) as never);
});
afterEach(async () => {
  await runAllResetActions("logout");
  vi.useRealTimers();
});

test("two that ask for a project's tasks at once share one request", async () => {
  await Promise.all([store().fetchTasks("p"), store().fetchTasks("p")]);
  expect(call).toHaveBeenCalledTimes(1);
  expect(store().getTasks("p")).toEqual(server);
  // Both give the same shared empty array, not merely equal ones, so a selector sees no change
  // where there is none.
  expect(store().getInbox("p")).toBe(store().getInbox("unknown"));
});

test("a burst of changes is read once, and what the window has already is not read again", async () => {
  await store().fetchTasks("p");
  call.mockClear();
  // Version 1 was recorded by the fetch, so this returns before a timer is set.
  changed("a", 1);
  await vi.advanceTimersByTimeAsync(200);
  expect(call).not.toHaveBeenCalled();

  // The changes come at 0, 30 and 60 ms, and each restarts the 80 ms wait. At 90 ms nothing has
  // been read, though the first timer alone would have fired at 80. The text "2" counts as the
  // number 2.
  for (const [id, version] of [
    ["a", "2"],
    ["b", 1],
    ["c", 1],
  ] as const) {
    changed(id, version);
    await vi.advanceTimersByTimeAsync(30);
  }
  expect(call).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(80);
  // the tasks, and those that wait for the person
  expect(call).toHaveBeenCalledTimes(2);
});

test("a change that is told while the list loads is not lost", async () => {
  let answer = (_tasks: ProjectTaskRecord[]) => {};
  call.mockImplementationOnce(
    () => new Promise((resolve) => (answer = (tasks) => resolve({ tasks } as never))),
  );
  const loading = store().fetchTasks("p");
  server = [task("a", 2)];
  changed("a", 2);
  // The wait ends while the first request is still open. Joining that request would leave the list
  // at version 1, so another read has to follow it.
  await vi.advanceTimersByTimeAsync(100);
  answer([task("a", 1)]);
  await loading;
  await vi.runAllTimersAsync();
  expect(store().getTasks("p")).toEqual([task("a", 2)]);
  expect(store().appliedVersionByTaskId).toEqual({ a: 2 });
});

test("an answer that comes late takes nothing back that the list has already", async () => {
  server = [task("a", 3)];
  await store().fetchTasks("p");
  store().takeIn(task("a", 2));
  expect(store().getTasks("p")).toEqual(server);
});

test("a failure keeps what was there, and the end of the account ends what waits", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  vi.spyOn(console, "warn").mockReturnValue();
  await store().fetchTasks("p");
  call.mockRejectedValueOnce(new Error("no"));
  await store().fetchTasks("p");
  expect(store().byProjectId["p"]).toMatchObject({ tasks: server, tasksLoading: false });
  expect(store().byProjectId["p"]!.tasksError).not.toBe("");

  call.mockClear();
  // The first two are refused, as "x" is no number and the task id is empty. Only the third starts
  // a timer, which the logout has to clear.
  changed("a", "x");
  changed("", 9);
  changed("a", 9);
  await runAllResetActions("logout");
  await vi.runAllTimersAsync();
  expect(call).not.toHaveBeenCalled();
  expect(store().byProjectId).toEqual({});
});

/*
 * Checks how conversations are named below their task and how they are grouped by it.
 */
import { expect, test } from "vitest";
import type { ChatSession } from "#protocol/api/chat.ts";
import { groupByTask, taskSessionLabel } from "./taskGroups.ts";

// The mark, then the task's name, are taken off: "[Task] Launch·" leaves "·" and so the bare word
// for a talk, while "Launches" leaves "es" and keeps its whole title.
test.each([
  ["", "Launch", "执行"],
  ["", "", "执行"],
  ["Launch", "Launch", "执行"],
  ["[Task] Launch", "Launch", "执行"],
  [" [Task] Launch ", "Launch", "执行"],
  ["[Task] Launch · dates", "Launch", "对话 · dates"],
  ["[Task] Launch·", "Launch", "对话"],
  ["[Task] Launches", "Launch", "[Task] Launches"],
  ["Something else", "Launch", "Something else"],
  ["Something else", "", "Something else"],
])("%j below the task %j is called %j", (title, task, label) => {
  expect(taskSessionLabel(title, task)).toBe(label);
});

test("work on one task stands together, also when the task's name isn't known yet; talks come last", () => {
  // Without a taskId there is no task_run, which sends the session to the project's group.
  const session = (id: string, taskId?: string, title = "") =>
    ({ id, title, ...(taskId && { task_run: { task_id: taskId } }) }) as ChatSession;
  const { groups, sessionsByGroupId } = groupByTask(
    { id: "p", name: "Talks" },
    [session("1"), session("2", "b", "[Task] B"), session("3", "a"), session("4", "b", "[Task] B")],
    [{ id: "a", title: "A" }],
  );
  // Groups stand in the order of their first session, so "b" precedes "a"; its name comes from the
  // session's title.
  expect(groups).toEqual([
    { id: "b", name: "B" },
    { id: "a", name: "A" },
    { id: "p", name: "Talks" },
  ]);
  const ids = Object.entries(sessionsByGroupId).map(([id, own]) => [id, own.map((one) => one.id).join()]);
  expect(ids).toEqual([
    ["b", "2,4"],
    ["a", "3"],
    ["p", "1"],
  ]);
});

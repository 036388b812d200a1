/*
 * Checks the sorting and the word search of the task board against small tasks made by one helper,
 * without rendering anything.
 */
import { expect, test } from "vitest";
import type { ProjectTaskRecord } from "#protocol/api/projectTask.ts";
import { findTasks, inColumn, inInbox } from "./boardOrder.ts";

/**
 * The id decides more than identity here: "4" is the one still pending, and ids above "2" belong
 * to Zoé.
 */
const task = (id: string, priority: string, work_status: string, updated_at = "") =>
  ({
    id,
    priority,
    work_status,
    assignment_status: id === "4" ? "pending" : "accepted",
    updated_at,
    title: `Task ${id}`,
    description: "",
    responsible_user: { name: id > "2" ? "Zoé" : "Ben" },
  }) as unknown as ProjectTaskRecord;

test("a column begins with what is most pressing, an inbox with what needs an answer", () => {
  const tasks = [
    task("4", "low", "todo"),
    task("3", "urgent", "todo"),
    task("2", "low", "todo"),
    task("1", "high", "blocked"),
    task("5", "low", "done", "2027-01-01"),
    task("6", "low", "cancelled", "2027-01-02"),
  ];
  const idsIn = (column: Parameters<typeof inColumn>[1]) => inColumn(tasks, column).map(({ id }) => id);
  expect(idsIn("todo")).toEqual(["3", "2", "4"]);
  expect(idsIn("in_review")).toEqual(["1"]);
  expect(idsIn("done")).toEqual(["6", "5"]);
  // Task 4 is pending (step 0), 1 is blocked and counts as in review (step 1), then 3 and 2 share
  // step 2, where urgent precedes low.
  expect(inInbox(tasks.slice(0, 4)).map(({ id }) => id)).toEqual(["4", "1", "3", "2"]);
  expect(findTasks(tasks, " zoé  TASK ").map(({ id }) => id)).toEqual(["4", "3", "5", "6"]);
});

import { expect, test } from "vitest";
import type { ProjectTaskRecord } from "#protocol/api/projectTask.ts";
import { findTasks, inColumn } from "./boardOrder.ts";

const task = (id: string, priority: string, work_status: string, updated_at = "") =>
  ({
    id,
    priority,
    work_status,
    updated_at,
    title: `Task ${id}`,
    description: "",
    responsible_user: { name: id > "2" ? "Zoé" : "Ben" },
  }) as unknown as ProjectTaskRecord;

test("a column begins with what is most pressing, and what is over with what ended last", () => {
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
  expect(findTasks(tasks, " zoé  TASK ").map(({ id }) => id)).toEqual(["4", "3", "5", "6"]);
});

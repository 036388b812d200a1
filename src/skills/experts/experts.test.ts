/*
 * Checks filterExperts against two made-up experts, one table row for each filter.
 */
import { expect, test } from "vitest";
import { type ExpertEntry, filterExperts } from "./catalog.ts";

const entry = (id: string, more: Partial<ExpertEntry> = {}): ExpertEntry => ({
  id,
  name: id,
  category: "study",
  summary: "",
  tags: [],
  skillKey: "",
  starter: "",
  ...more,
});
const experts = [
  entry("owl", { tags: ["homework"], summary: "Asks and SHOWS" }),
  entry("planner", { category: "preparation", searchAliases: ["Lesson"] }),
];

// Each row overrides the defaults of no query and all categories. Words may match in different
// fields but must all match one expert: homework is owl's tag and shows is in its summary.
test.each([
  [{ query: "  HomeWork   shows " }, ["owl"]],
  [{ query: "lesson" }, ["planner"]],
  [{ query: "lesson owl" }, []],
  [{ query: " " }, ["owl", "planner"]],
  [{ category: "study" as const }, ["owl"]],
  [{ favorites: ["planner"] }, ["planner"]],
  [{ favorites: [] }, []],
])("%j finds %j", (filter, ids) => {
  expect(filterExperts({ experts, query: "", category: "all", ...filter }).map(({ id }) => id)).toEqual(ids);
});

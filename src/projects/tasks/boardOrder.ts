import { type ProjectTaskRecord, TASK_PRIORITIES } from "#protocol/api/projectTask.ts";
import { type BoardColumn, columnOf } from "./status.tsx";

/**
 * What is most pressing stands first, then what came first, as a plan was written. What is over stands in the order in
 * which it ended, the latest first.
 */
export function inColumn(tasks: readonly ProjectTaskRecord[], column: BoardColumn): ProjectTaskRecord[] {
  const own = tasks.filter(({ work_status }) => columnOf(work_status) === column);
  if (column === "done") return own.sort((one, other) => order(other.updated_at, one.updated_at));
  return own.sort(byPriority);
}

/**
 * A person's own tasks in their order: first what needs a yes or no, then results to look at, then what nobody has
 * begun.
 */
export const inInbox = (tasks: readonly ProjectTaskRecord[]): ProjectTaskRecord[] =>
  tasks.toSorted((one, other) => stepOf(one) - stepOf(other) || byPriority(one, other));

function stepOf({ assignment_status, work_status }: ProjectTaskRecord): number {
  if (assignment_status !== "accepted") return 0;
  return columnOf(work_status) === "in_review" ? 1 : 2;
}

const byPriority = (one: ProjectTaskRecord, other: ProjectTaskRecord): number =>
  TASK_PRIORITIES.indexOf(other.priority) - TASK_PRIORITIES.indexOf(one.priority) || order(one.id, other.id);

const order = (one: string, other: string): number => (one < other ? -1 : Number(one > other));

/** The tasks that have all the words in their title, their description or the name of whoever does them. */
export function findTasks(tasks: readonly ProjectTaskRecord[], words: string): readonly ProjectTaskRecord[] {
  const wanted = words.toLocaleLowerCase().split(/\s+/).filter(Boolean);
  if (wanted.length === 0) return tasks;
  return tasks.filter(({ title, description, responsible_user }) => {
    const text = [title, description, responsible_user.name].join("\n").toLocaleLowerCase();
    return wanted.every((word) => text.includes(word));
  });
}

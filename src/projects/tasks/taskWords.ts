import type { ProjectTaskRecord } from "#protocol/api/projectTask.ts";

export type TaskWords = Pick<ProjectTaskRecord, "title" | "description" | "priority">;

const FIELDS = ["title", "description", "priority"] as const;

/** Those words of a task that were changed. */
export const changedWords = (before: TaskWords, now: TaskWords): Partial<TaskWords> =>
  Object.fromEntries(
    FIELDS.filter((field) => now[field] !== before[field]).map((field) => [field, now[field]]),
  );

/** Whether two people have worded the same thing, each in their own way. */
export const isContested = (own: Partial<TaskWords>, others: Partial<TaskWords>): boolean =>
  FIELDS.some((field) => field in own && field in others && own[field] !== others[field]);

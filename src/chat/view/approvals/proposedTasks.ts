import { isRecord } from "#src/bridge/values.ts";

/** What would stand on a project's board, task by task; nothing for a list of another form. */
export function proposedTasks(tasks: unknown): string[] | undefined {
  if (!Array.isArray(tasks) || !tasks.every(isRecord)) return undefined;
  return tasks.map(({ title, responsible, priority, description, ...others }) => {
    const facts = [title, responsible, priority].filter(Boolean).join(" · ");
    const rest = Object.keys(others).length > 0 && JSON.stringify(others);
    return [facts, description, rest].filter(Boolean).join("\n");
  });
}

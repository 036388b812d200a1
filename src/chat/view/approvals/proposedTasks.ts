import { TASK_PRIORITIES } from "#protocol/api/projectTask.ts";
import { isRecord } from "#src/bridge/values.ts";
import i18n from "#src/services/i18n.ts";

/** What would stand on a project's board, task by task; nothing for a list of another form. */
export function proposedTasks(tasks: unknown): string[] | undefined {
  if (!Array.isArray(tasks) || !tasks.every(isRecord)) return undefined;
  return tasks.map(({ title, responsible, priority, description, ...others }) => {
    const facts = [title, responsible, nameOfPriority(priority)].filter(Boolean).join(" · ");
    const rest = Object.keys(others).length > 0 && JSON.stringify(others);
    return [facts, description, rest].filter(Boolean).join("\n");
  });
}

function nameOfPriority(priority: unknown): unknown {
  const known = TASK_PRIORITIES.find((each) => each === priority);
  return known ? i18n.t(`project:priorities.${known}`) : priority;
}

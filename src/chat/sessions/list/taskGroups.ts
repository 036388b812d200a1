import type { ChatSession } from "#protocol/api/chat.ts";
import i18n from "#src/services/i18n.ts";
import type { ListedSpace } from "./listItems.ts";

/** A project's task, as far as lists name it. */
export interface NamedTask {
  id: string;
  title: string;
}

/** Conversations in which agents work on the same task stand together; the others follow under the project's own id. */
export function groupByTask(
  project: ListedSpace,
  sessions: readonly ChatSession[],
  tasks: readonly NamedTask[],
): { groups: ListedSpace[]; sessionsByGroupId: Record<string, ChatSession[]> } {
  const names = new Map(tasks.map(({ id, title }) => [id, title]));
  const groups = new Map<string, ListedSpace>();
  const sessionsByGroupId: Record<string, ChatSession[]> = {};
  const add = (group: ListedSpace, session: ChatSession) => {
    groups.set(group.id, group);
    (sessionsByGroupId[group.id] ??= []).push(session);
  };
  for (const session of sessions) {
    const taskId = session.task_run?.task_id;
    if (!taskId) continue;
    const name = names.get(taskId) ?? withoutMark(session.title);
    add({ id: taskId, name }, { ...session, title: taskSessionLabel(session.title, name) });
  }
  for (const session of sessions) if (!session.task_run) add(project, session);
  return { groups: [...groups.values()], sessionsByGroupId };
}

/** What names of conversations begin with that belong to tasks of the first projects. */
const MARK = "[Task] ";

const withoutMark = (title: string) => (title.startsWith(MARK) ? title.slice(MARK.length) : title);

/** The name of a conversation below its task, which it needn't repeat. */
export function taskSessionLabel(sessionTitle: string, taskTitle: string): string {
  const [title, task] = [sessionTitle.trim(), taskTitle.trim()];
  const work = i18n.t("project:session.work", "执行");
  if (!title) return work;
  const plain = withoutMark(title);
  if (!task || !plain.startsWith(task)) return title;
  const rest = plain.slice(task.length).trimStart();
  if (!rest) return work;
  if (!rest.startsWith("·")) return title;
  const talk = i18n.t("project:session.talk", "对话");
  return [talk, rest.slice(1).trim()].filter(Boolean).join(" · ");
}

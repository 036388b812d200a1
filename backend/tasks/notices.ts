import { projectTopic } from "#protocol/api/project.ts";
import type { Backend } from "../core/backend.ts";
import { notify, withdraw } from "../notifications/notify.ts";
import { personIn } from "../projects/people.ts";
import { projectRoleOf } from "../projects/rights.ts";
import type { ProjectRow } from "../projects/schema.ts";
import type { TaskRow } from "./schema.ts";

const WORDS = {
  assigned: { zh: "请你负责任务", en: "asks you to take on" },
  passed_on: { zh: "接替你负责任务", en: "takes over from you" },
  accepted: { zh: "接受了任务", en: "accepted" },
  rejected: { zh: "拒绝了任务", en: "declined" },
  completed: { zh: "完成了任务", en: "completed" },
} as const;

/**
 * Whoever is asked to take a task hears of it, who loses one from whoever has it now, and who made it of what became of
 * it.
 */
export function tellPerson(
  backend: Backend,
  project: ProjectRow,
  task: TaskRow,
  event: keyof typeof WORDS,
  by: string,
) {
  const person = ["assigned", "passed_on"].includes(event) ? task.responsible_id : task.created_by;
  // whoever has left hears nothing more of the project
  if (!projectRoleOf(backend, person, project.id)) return;
  const { name } = personIn(backend, project, by);
  const words = WORDS[event];
  notify(backend, person, {
    type: "project_task",
    title: { zh: `${name} ${words.zh}「${task.title}」`, en: `${name} ${words.en} “${task.title}”` },
    body: event === "rejected" ? task.rejection_reason : project.name,
    metadata: { event, project_id: project.id, task_id: task.id, task_title: task.title, by_name: name },
    organizationId: project.organization_id,
    // only how it is now counts
    key: keyOf(task),
    topic: projectTopic(project.id),
  });
}

/** Takes the question back when whoever was asked to take a task has answered, or isn't asked any more. */
export const withdrawQuestion = (backend: Backend, task: TaskRow): void =>
  withdraw(backend, task.responsible_id, keyOf(task));

const keyOf = ({ id }: TaskRow) => `project_task:${id}`;

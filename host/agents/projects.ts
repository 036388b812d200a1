import { CHAT } from "#protocol/api/chat.ts";
import { PROJECT } from "#protocol/api/project.ts";
import { PROJECT_TASK, type ProjectTaskRecord } from "#protocol/api/projectTask.ts";
import { messageOf } from "../core/failure.ts";
import type { Log } from "../core/log.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";
import type { RunRef } from "./contracts.ts";
import { contextBlock } from "./models/contextBlock.ts";

/** A run doesn't wait long to learn what it is for: the person's message mostly says it, too. */
const PATIENCE_MS = 3_000;

/** The project for which a run works: its conversation is listed there, and its agent works in the person's workspace. */
export const projectOf = ({
  options: { spaceId, workspaceId },
}: Pick<RunRef, "options">): string | undefined =>
  workspaceId !== undefined && spaceId !== workspaceId ? spaceId : undefined;

/** What an agent knows of the project and of the task that it works on. */
export function createProjectContext(requests: Pick<OwnRequests, "call">, log: Log) {
  return async function describeProject(run: RunRef): Promise<string> {
    const projectId = projectOf(run);
    if (!projectId) return "";
    const { userId, sessionId } = run.session;
    const asked = { method: "GET", signal: AbortSignal.timeout(PATIENCE_MS) } as const;
    try {
      const [project, session] = await Promise.all([
        requests.call(userId, PROJECT.DETAIL(projectId), asked),
        requests.call(userId, CHAT.SESSION(sessionId), asked),
      ]);
      const taskId = session.task_run?.task_id;
      const task = taskId && (await requests.call(userId, PROJECT_TASK.DETAIL(projectId, taskId), asked));
      const lines = [
        `Project: ${project.name}`,
        project.description,
        "Its members see the documents, tables and presentations that you make here, but not your files and words.",
        ...(task ? describeTask(task, session.task_run!.task_run_id) : []),
      ];
      return contextBlock("project", lines.filter(Boolean).join("\n"));
    } catch (error) {
      log.write("info", "agents", `a run goes on without its project: ${messageOf(error)}`);
      return "";
    }
  };
}

function describeTask(task: ProjectTaskRecord, runId: string): string[] {
  const { title, description, priority, created_by: maker, responsible_user: person, latest_run } = task;
  const from = maker.id === person.id ? "which the person set themselves" : `which ${maker.name} gave them`;
  const before = latest_run?.id === runId ? undefined : latest_run;
  return [
    `\nThe person has you work on this task, ${from} (priority: ${priority}): ${title}`,
    description,
    "Your last answer is kept as its result: say there what came of it.",
    before?.result_summary ? `\nAn earlier run ended so:\n${before.result_summary}` : "",
  ];
}

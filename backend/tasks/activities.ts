/*
 * Merges two sources into one list, newest first: the tasks a person is responsible for with a
 * given agent, and their chat sessions with it. Tasks are gathered first because the sessions are
 * then filtered against them, so a task and its own conversation don't both appear.
 */
import type { AgentActivity } from "#protocol/api/agent.ts";
import { listAgentSessions } from "../chat/records.ts";
import type { Backend } from "../core/backend.ts";
import { findProject, resourceRoleIn } from "../projects/rights.ts";
import { type Reader, toRecords } from "./records.ts";
import type { TaskRow } from "./schema.ts";

/** What this person has had the agent do lately, in conversations and on tasks of projects. */
export function listActivities(
  backend: Backend,
  reader: Reader,
  agentId: string,
  limit: number,
): AgentActivity[] {
  const { userId } = reader;
  const tasks = backend.db.all<TaskRow>`SELECT * FROM project_tasks
    WHERE agent_id = ${agentId} AND responsible_id = ${userId} ORDER BY updated_at DESC LIMIT ${limit}`;
  const onTasks = tasks.flatMap((row): AgentActivity[] => {
    const project = resourceRoleIn(backend, userId, row.project_id) && findProject(backend, row.project_id);
    if (!project) return [];
    const [task] = toRecords(backend, project, reader, [row]);
    const { organization_id, name: project_name } = project;
    return [{ kind: "project_task", task: task!, organization_id, project_name }];
  });
  // Holds just the tasks that passed the project check above, so a session for a task dropped
  // there still shows as a chat.
  const told = new Set(onTasks.flatMap((activity) => ("task" in activity ? activity.task.id : [])));
  const inChats = listAgentSessions(backend, userId, agentId, limit)
    .filter(({ task_run }) => !task_run || !told.has(task_run.task_id))
    .map((session): AgentActivity => ({ kind: "chat", session }));
  // Both sources are asked for the full limit, as either may hold the newest entries: 20 can mean
  // 40 to sort before the cut.
  return [...onTasks, ...inChats]
    .sort((one, other) => (timeOf(one) > timeOf(other) ? -1 : 1))
    .slice(0, limit);
}

/**
 * Compared as text, so both kinds need times in one sortable form.
 */
const timeOf = (activity: AgentActivity): string =>
  activity.kind === "chat"
    ? (activity.session.last_message_at ?? activity.session.created_at)
    : activity.task.updated_at;

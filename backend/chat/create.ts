import { randomUUID } from "node:crypto";
import type { ImportedFrom, TaskRunMark, TrackerRunMark } from "#protocol/api/chat.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";

/** Marks the conversations in which agents answer groups of people, by their draft. No list has them. */
export const GROUP_SESSION = "im:";

interface NewSession {
  organization_id: string;
  workspace_id: string;
  agent_id: string;
  model_id?: string | null | undefined;
  target_device_id?: string | null | undefined;
  draft_message_id?: string | undefined;
  /** The mark of an automation that begins the session, and gives it its name. */
  tracker_run?: TrackerRunMark;
  /** The mark of a project's task on which an agent works in the session. */
  task_run?: TaskRunMark & { title: string };
  imported_from?: ImportedFrom | undefined;
  title?: string;
}

/** Stores a new session. Whoever calls it has made sure that workspace and agent are theirs to use. */
export function insertSession(
  { db, now }: Pick<Backend, "db" | "now">,
  userId: string,
  session: NewSession,
): string {
  const id = randomUUID();
  const { tracker_run: mark, task_run: task, imported_from: origin } = session;
  db.run`INSERT INTO chat_sessions (id, organization_id, user_id, workspace_id, agent_id, draft_message_id,
      current_model_id, target_device_id, created_at)
    VALUES (${id}, ${session.organization_id}, ${userId}, ${session.workspace_id}, ${session.agent_id},
      ${session.draft_message_id ?? null}, ${session.model_id ?? null}, ${session.target_device_id ?? null},
      ${isoTime(now())})`;
  if (session.title)
    db.run`UPDATE chat_sessions SET title = ${session.title}, title_is_default = 0
      WHERE id = ${id}`;
  if (mark)
    db.run`UPDATE chat_sessions SET tracker_run = ${JSON.stringify(mark)}, title = ${mark.tracker_name},
      title_is_default = 0 WHERE id = ${id}`;
  if (task) {
    const { title, ...run } = task;
    db.run`UPDATE chat_sessions SET task_run = ${JSON.stringify(run)}, title = ${title},
      title_is_default = 0 WHERE id = ${id}`;
  }
  if (origin)
    db.run`UPDATE chat_sessions SET imported_from = ${JSON.stringify(origin)}, title = ${origin.title},
      title_is_default = 0 WHERE id = ${id}`;
  return id;
}

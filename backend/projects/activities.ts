import type { ActivityPage, ProjectActivity } from "#protocol/api/project.ts";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";
import { profilesIn } from "../organizations/profiles.ts";
import type { ProjectRow } from "./schema.ts";

interface NewActivity {
  /** The kind of activity, such as "member_joined"; the pages have a sentence for each. */
  type: string;
  /** The person who did it, also by an agent. */
  by: string;
  target?: { id: string; name: string };
  metadata?: object;
  /** The task whose own history it belongs to, too. */
  taskId?: string;
  /** Whether only the task's history tells the activity. */
  isQuiet?: boolean;
}

export interface ActivityRow {
  id: string;
  event_type: string;
  actor_id: string | null;
  target_id: string | null;
  target_name: string;
  metadata: string;
  created_at: string;
}

/** Keeps what happened in a project, for the feed that all its members read. */
export function recordActivity(
  { db, now }: Pick<Backend, "db" | "now">,
  projectId: string,
  { type, by, target, metadata = {}, taskId, isQuiet = false }: NewActivity,
) {
  db.run`INSERT INTO project_activities (id, project_id, task_id, event_type, is_in_feed, actor_id, target_id,
      target_name, metadata, created_at)
    VALUES (${newId(now())}, ${projectId}, ${taskId ?? null}, ${type}, ${Number(!isQuiet)}, ${by},
      ${target?.id ?? null}, ${target?.name ?? ""}, ${JSON.stringify(metadata)}, ${isoTime(now())})`;
}

export function readActivities(
  { db }: Pick<Backend, "db">,
  { id, organization_id }: ProjectRow,
  { page, limit }: { page: number; limit: number },
): ActivityPage {
  const rows = db.all<ActivityRow>`SELECT * FROM project_activities WHERE project_id = ${id} AND is_in_feed
    ORDER BY id DESC LIMIT ${limit} OFFSET ${(page - 1) * limit}`;
  const { total } = db.get<{ total: number }>`SELECT count(*) AS total FROM project_activities
    WHERE project_id = ${id} AND is_in_feed`!;
  const ids = rows.flatMap(({ actor_id }) => actor_id ?? []);
  const people = new Map(profilesIn(db, organization_id, ids).map((profile) => [profile.id, profile]));
  const activities = rows.map((row): ProjectActivity => {
    const actor = people.get(row.actor_id ?? "");
    return {
      id: row.id,
      event_type: row.event_type,
      actor_id: row.actor_id,
      actor_name: actor?.nickname ?? "",
      actor_avatar: actor?.avatar ?? "",
      target_id: row.target_id,
      target_name: row.target_name,
      metadata: JSON.parse(row.metadata),
      created_at: row.created_at,
    };
  });
  return { activities, total };
}

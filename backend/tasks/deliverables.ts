/*
 * Lists a page of agent runs whose conversations left active items in a project, ordered by the
 * latest change to those items. One query groups the items by run, and each group is then turned
 * into a record for the person asking. The summary and the conversation's id are blanked for those
 * who may not have them.
 */
import type { ProjectDeliverable } from "#protocol/api/projectTask.ts";
import { placesOf } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import type { ProjectRow } from "../projects/schema.ts";
import { readRows } from "../resources/lists.ts";
import { toRecords } from "../resources/records.ts";
import { showsRun } from "./records.ts";
import type { TaskRow, TaskRunRow } from "./schema.ts";

type Found = TaskRunRow & { rowids: string; touched_at: string };

/** The runs that have left something in the project, with what they left. */
export function listDeliverables(
  backend: Backend,
  project: ProjectRow,
  userId: string,
  { limit, offset }: { limit: number; offset: number },
): ProjectDeliverable[] {
  const { db } = backend;
  // The join drops items that no run's conversation made. Three items of one run become one row
  // whose rowids read like "[4,7,9]"; the run's id settles equal times, which keeps pages steady.
  const runs = db.all<Found>`SELECT project_task_runs.*, json_group_array(items.rowid) AS rowids,
      max(items.updated_at) AS touched_at
    FROM context_items AS items JOIN project_task_runs USING (session_id)
    WHERE place = ${project.id} AND state = 'active'
    GROUP BY project_task_runs.id ORDER BY touched_at DESC, project_task_runs.id DESC LIMIT ${limit}
    OFFSET ${offset}`;
  const { granted } = placesOf(backend, userId, project.organization_id);

  return runs.map((run) => {
    const task = db.get<TaskRow>`SELECT * FROM project_tasks WHERE id = ${run.task_id}`!;
    // Whoever sees the summary still gets no session id unless the run is their own.
    return {
      task_run_id: run.id,
      task_id: task.id,
      task_title: task.title,
      summary: showsRun(task, run, userId) ? run.result_summary : "",
      chat_session_id: run.user_id === userId ? (run.session_id ?? "") : "",
      assets: toRecords(db, { userId, granted }, readRows(db, userId, JSON.parse(run.rowids) as number[])),
      updated_at: run.touched_at,
    };
  });
}

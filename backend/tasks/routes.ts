/*
 * Serves the requests about project tasks and an agent's activities, and keeps tasks in step with
 * runs, roles and workspaces through hooks. A request's input is parsed by a schema, then the
 * person and their role in the project are checked, and the change itself is left to functions
 * such as updateTask or startTaskRun. Handlers with a body await it first, so that no other
 * request comes between reading the task and handing it to the change. Answers about one task are
 * built from its row as read again afterwards.
 */
import type { Context } from "hono";
import { z } from "zod";
import { AGENT } from "#protocol/api/agent.ts";
import { PROJECT_TASK, type ProjectTaskEvent, TASK_PRIORITIES } from "#protocol/api/projectTask.ts";
import { readAgent } from "../agents/records.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, languageOf, pathId, readBody, readQuery, route } from "../core/http.ts";
import { profilesIn } from "../organizations/profiles.ts";
import type { ActivityRow } from "../projects/activities.ts";
import { isAtLeast, requireProject } from "../projects/rights.ts";
import type { ProjectRow } from "../projects/schema.ts";
import { listActivities } from "./activities.ts";
import {
  completeTask,
  createTask,
  eventOf,
  findTask,
  leaveWorkspace,
  releaseTasks,
  respondToTask,
  setVisibility,
  updateTask,
} from "./changes.ts";
import { serveComments } from "./comments.ts";
import { listDeliverables } from "./deliverables.ts";
import { TASK_PLACE, toRecords } from "./records.ts";
import { followRuns, startTaskRun } from "./runs.ts";
import { TASK_MIGRATIONS, type TaskRow } from "./schema.ts";

const MOST_AT_ONCE = 100;

const id = z.string().min(1).max(200);
/**
 * Trimmed before it is measured: a title of three spaces becomes empty and is refused.
 */
const title = z.string().trim().min(1).max(200);
const description = z.string().trim().max(20_000);
const priority = z.enum(TASK_PRIORITIES);
/**
 * The defaults stand here and not on the shared fields, because the update schema uses those too:
 * a patch that leaves out the priority would otherwise set it back to "medium".
 */
const create = z.object({
  title,
  description: description.default(""),
  priority: priority.default("medium"),
  responsible_user_id: id.optional(),
});
const requests = {
  activities: z.object({ limit: z.coerce.number().int().min(1).max(100).default(20) }),
  list: z.object({ inbox: z.stringbool().default(false) }),
  create,
  createAll: z.object({ tasks: z.array(create).min(1).max(MOST_AT_ONCE) }),
  update: z
    .object({
      title,
      description,
      priority,
      responsible_user_id: id,
      work_status: z.enum(["todo", "cancelled"]),
      agent_id: id.nullable(),
      workspace_id: id.nullable(),
      expected_version: z.number().int(),
    })
    .partial(),
  respond: z.object({ accept: z.boolean(), reason: z.string().trim().max(2_000).default("") }),
  complete: z.object({
    result_summary: z.string().trim().max(20_000).optional(),
    item_ids: z.array(id).max(200).optional(),
  }),
  visibility: z.object({ result_visibility: z.enum(["private", "project_preview"]) }),
  deliverables: z.object({
    limit: z.coerce.number().int().min(1).max(200).default(50),
    offset: z.coerce.number().int().min(0).default(0),
  }),
};

/** What agents and people work on, whether it is a conversation or a project's task. */
export const tasks: BackendPart = (backend) => {
  const { api, db, hooks, sessions } = backend;
  // The second migration alters a table that the first one creates, so their order matters.
  db.migrate("tasks", TASK_MIGRATIONS);
  followRuns(backend);
  hooks.on("projectRoleChanged", ({ projectId, userId }) => releaseTasks(backend, projectId, userId));
  // The id is tried both as a workspace's and as a project's.
  hooks.on("spaceGone", ({ spaceId }) => {
    leaveWorkspace(backend, spaceId);
    // Needs the project's tasks to be there still: they go with their project by cascade, and
    // after that the subquery would find none and the threads would stay.
    db.run`DELETE FROM comment_threads WHERE place_type = ${TASK_PLACE}
      AND place_id IN (SELECT id FROM project_tasks WHERE project_id = ${spaceId})`;
  });
  serveComments(backend);

  api.get(route(AGENT.ACTIVITIES, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const agent = readAgent(backend, userId, pathId(c, "id"));
    const { limit } = readQuery(c, requests.activities);
    const reader = { userId, language: languageOf(c) };
    const activities = listActivities(backend, reader, agent.id, limit);
    return answer<typeof AGENT.ACTIVITIES>(c, { activities });
  });

  api.get(route(PROJECT_TASK.LIST, "id"), (c) => {
    const { inbox } = readQuery(c, requests.list);
    const { userId } = sessions.signedIn(c.req);
    const { project, role } = requireProject(backend, userId, pathId(c, "id"));
    // what was refused waits for its maker, and once they have left, for those who lead the project
    const leads = Number(isAtLeast(role, "admin"));
    // Without inbox the first condition is NOT 0, so the rest doesn't matter and the whole project
    // is listed. With it, a task must be open and wait for this person: a pending one that the
    // owner gave to an editor shows up for the editor, and once refused for the owner. Descending
    // ids put the latest first.
    const rows = db.all<TaskRow>`SELECT * FROM project_tasks WHERE project_id = ${project.id}
      AND (NOT ${Number(inbox)} OR (work_status NOT IN ('done', 'cancelled')
        AND (iif(assignment_status = 'rejected', created_by, responsible_id) = ${userId}
          OR (${leads} AND assignment_status = 'rejected'
            AND created_by NOT IN (SELECT user_id FROM project_members WHERE project_id = ${project.id})))))
      ORDER BY id DESC`;
    return answer<typeof PROJECT_TASK.LIST>(c, { tasks: recordsFor(c, userId, project, rows) });
  });

  api.post(route(PROJECT_TASK.CREATE, "id"), async (c) => {
    const request = await readBody(c, requests.create);
    const { userId } = sessions.signedIn(c.req);
    const { project } = requireProject(backend, userId, pathId(c, "id"), "editor");
    const taskId = db.transaction(() => createTask(backend, project, userId, request));
    return answer<typeof PROJECT_TASK.CREATE>(c, recordFor(c, userId, project, taskId));
  });

  api.post(route(PROJECT_TASK.CREATE_ALL, "id"), async (c) => {
    const request = await readBody(c, requests.createAll);
    const { userId } = sessions.signedIn(c.req);
    const { project } = requireProject(backend, userId, pathId(c, "id"), "editor");
    // One transaction around the whole list: if the second of two tasks is refused, the first is
    // rolled back with it. The ids keep the order of the request, and so does the answer.
    const ids = db.transaction(() => request.tasks.map((task) => createTask(backend, project, userId, task)));
    const rows = ids.map((taskId) => findTask(backend, project.id, taskId)!);
    return answer<typeof PROJECT_TASK.CREATE_ALL>(c, { tasks: recordsFor(c, userId, project, rows) });
  });

  api.get(route(PROJECT_TASK.DETAIL, "id", "task"), (c) => {
    const { userId, project, task } = admit(c, "viewer");
    return answer<typeof PROJECT_TASK.DETAIL>(c, recordFor(c, userId, project, task.id));
  });

  api.patch(route(PROJECT_TASK.UPDATE, "id", "task"), async (c) => {
    const request = await readBody(c, requests.update);
    const { userId, project, task } = admit(c);
    // If two people send the same expected_version, the first change goes through and the second
    // fails with VERSION_CONFLICT, as the row has moved on by then.
    updateTask(backend, project, task, userId, request as Parameters<typeof updateTask>[4]);
    return answer<typeof PROJECT_TASK.UPDATE>(c, recordFor(c, userId, project, task.id));
  });

  api.post(route(PROJECT_TASK.RESPOND, "id", "task"), async (c) => {
    const request = await readBody(c, requests.respond);
    const { userId, project, task } = admit(c);
    // Being an editor gets a request this far, but only the responsible person may respond; even
    // the project's owner gets NOT_RESPONSIBLE.
    respondToTask(backend, project, task, userId, request);
    return answer<typeof PROJECT_TASK.RESPOND>(c, recordFor(c, userId, project, task.id));
  });

  api.post(route(PROJECT_TASK.START_RUN, "id", "task"), (c) => {
    const { userId, project, task } = admit(c);
    startTaskRun(backend, project, task, userId);
    return answer<typeof PROJECT_TASK.START_RUN>(c, recordFor(c, userId, project, task.id));
  });

  api.post(route(PROJECT_TASK.COMPLETE, "id", "task"), async (c) => {
    const request = await readBody(c, requests.complete);
    const { userId, project, task } = admit(c);
    completeTask(backend, project, task, userId, request as Parameters<typeof completeTask>[4]);
    return answer<typeof PROJECT_TASK.COMPLETE>(c, recordFor(c, userId, project, task.id));
  });

  api.post(route(PROJECT_TASK.VISIBILITY, "id", "task"), async (c) => {
    const { result_visibility } = await readBody(c, requests.visibility);
    const { userId, project, task } = admit(c);
    setVisibility(backend, task, userId, result_visibility);
    return answer<typeof PROJECT_TASK.VISIBILITY>(c, recordFor(c, userId, project, task.id));
  });

  api.get(route(PROJECT_TASK.EVENTS, "id", "task"), (c) => {
    const { project, task } = admit(c, "viewer");
    const rows = db.all<ActivityRow>`SELECT * FROM project_activities WHERE task_id = ${task.id} ORDER BY id`;
    // Events without an actor add nothing to the ids that are looked up; their name below is then
    // empty, as it is for an actor whose profile isn't found.
    const actors = profilesIn(
      db,
      project.organization_id,
      rows.flatMap(({ actor_id }) => actor_id ?? []),
    );
    // The project's feed and a task's history name the same deed differently: what is stored as
    // "task_completed" is told here as "result_accepted".
    const events = rows.map((row): ProjectTaskEvent => ({
      id: row.id,
      event_type: eventOf(row.event_type),
      actor_id: row.actor_id,
      actor_name: actors.find((actor) => actor.id === row.actor_id)?.nickname ?? "",
      payload: JSON.parse(row.metadata),
      created_at: row.created_at,
    }));
    return answer<typeof PROJECT_TASK.EVENTS>(c, { events });
  });

  api.get(route(PROJECT_TASK.DELIVERABLES, "id"), (c) => {
    const page = readQuery(c, requests.deliverables);
    const { userId } = sessions.signedIn(c.req);
    const { project } = requireProject(backend, userId, pathId(c, "id"));
    const deliverables = listDeliverables(backend, project, userId, page);
    return answer<typeof PROJECT_TASK.DELIVERABLES>(c, { deliverables });
  });

  // Looks for the task within the project whose rights were just checked, so a task's id doesn't
  // open it through another project. A handler that names no role gets the stricter "editor";
  // those that only read ask for "viewer".
  function admit(c: Context, atLeast: "viewer" | "editor" = "editor") {
    const { userId } = sessions.signedIn(c.req);
    const { project } = requireProject(backend, userId, pathId(c, "id"), atLeast);
    const task = findTask(backend, project.id, pathId(c, "task"));
    if (!task) throw failure("NOT_FOUND");
    return { userId, project, task };
  }

  // The handlers above may use this constant before its line, because they run only on requests,
  // when the setup is over.
  const recordsFor = (c: Context, userId: string, project: ProjectRow, rows: readonly TaskRow[]) =>
    toRecords(backend, project, { userId, language: languageOf(c) }, rows);

  // Takes an id and not the row, since the row that admit found is from before the change.
  const recordFor = (c: Context, userId: string, project: ProjectRow, taskId: string) =>
    recordsFor(c, userId, project, [findTask(backend, project.id, taskId)!])[0]!;
};

import { z } from "zod";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { PROJECT, PROJECT_TOPIC_PREFIX } from "#protocol/api/project.ts";
import { newId } from "#protocol/ids.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { DAY, every, HOUR, isoTime } from "../core/time.ts";
import { requireRole } from "../organizations/rights.ts";
import { readActivities, recordActivity } from "./activities.ts";
import { announceProject, reviewTopics } from "./announce.ts";
import { leaveProjects } from "./people.ts";
import { servePeople } from "./peopleRoutes.ts";
import { tellStanding, withdrawStanding } from "./notices.ts";
import { detailOf, listProjects, memberIds, readProject } from "./records.ts";
import { findProject, projectRoleOf, requireProject, runsOrganization } from "./rights.ts";
import { PROJECT_MIGRATIONS, type ProjectRow } from "./schema.ts";
import { ensureProjectWorkspace, workspaceRequest } from "./workspace.ts";

const KEPT_TIME = 30 * DAY;

const name = z.string().trim().min(1).max(100);
const description = z.string().trim().max(2000);

const requests = {
  list: z.object({ organization_id: z.string(), scope: z.literal("organization").optional() }),
  create: z.object({
    organization_id: z.string(),
    name,
    description: description.default(""),
    workspace: workspaceRequest,
  }),
  update: z.object({
    name: name.optional(),
    description: description.optional(),
    expected_version: z.number().int(),
  }),
  activities: z.object({
    page: z.coerce.number().int().min(1).default(1),
    limit: z.coerce.number().int().min(1).max(200).default(50),
  }),
};

/** Projects: what several people work towards together. What they do there is in `tasks`. */
export const projects: BackendPart = (backend) => {
  const { api, db, gateway, hooks, messaging, sessions, now } = backend;
  db.migrate("projects", PROJECT_MIGRATIONS);
  hooks.on("memberGone", ({ organizationId, userId }) => leaveProjects(backend, organizationId, userId));
  const isMember = ({ userId }: { userId: string }, id: string) =>
    projectRoleOf(backend, userId, id) !== null && findProject(backend, id)?.trashed_at === null;
  gateway.judgeTopics(PROJECT_TOPIC_PREFIX, isMember);
  // where members see who is there
  messaging.judgeChannels("space", isMember);
  servePeople(backend);

  api.get(PROJECT.LIST, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id, scope } = readQuery(c, requests.list);
    requireRole(backend, organization_id, userId);
    const isWhole = scope === "organization" && runsOrganization(backend, userId, organization_id);
    const list = listProjects(backend, userId, organization_id, { isWhole });
    return answer<typeof PROJECT.LIST>(c, { projects: list, total: list.length });
  });

  api.get(route(ORGANIZATION.TRASHED_PROJECTS, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const organizationId = pathId(c, "id");
    requireRole(backend, organizationId, userId);
    const isWhole = runsOrganization(backend, userId, organizationId);
    const list = listProjects(backend, userId, organizationId, { isWhole, isTrashed: true });
    return answer<typeof ORGANIZATION.TRASHED_PROJECTS>(c, { projects: list, total: list.length });
  });

  api.post(PROJECT.CREATE, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = await readBody(c, requests.create);
    requireRole(backend, request.organization_id, userId, "editor");
    const { id, workspace } = create(userId, request);
    return answer<typeof PROJECT.CREATE>(c, { project: readProject(backend, userId, id), workspace });
  });

  api.get(route(PROJECT.DETAIL, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { project } = requireProject(backend, userId, pathId(c, "id"));
    return answer<typeof PROJECT.DETAIL>(c, detailOf(backend, userId, project.id));
  });

  api.patch(route(PROJECT.UPDATE, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = await readBody(c, requests.update);
    const { project } = requireProject(backend, userId, pathId(c, "id"), "admin");
    if (request.expected_version !== project.config_version) throw failure("VERSION_CONFLICT");
    const next = { ...project, ...request };
    db.transaction(() => {
      db.run`UPDATE projects SET name = ${next.name}, description = ${next.description},
        config_version = config_version + 1, updated_at = ${isoTime(now())} WHERE id = ${project.id}`;
      const isRenamed = next.name !== project.name;
      recordActivity(backend, project.id, {
        type: "settings_updated",
        by: userId,
        target: { id: project.id, name: next.name },
        ...(isRenamed && { metadata: { old_name: project.name, new_name: next.name } }),
      });
      announceProject(backend, project, "updated");
      if (isRenamed) hooks.run("projectRenamed", { projectId: project.id });
    });
    return answer<typeof PROJECT.UPDATE>(c, detailOf(backend, userId, project.id));
  });

  api.post(route(PROJECT.ENSURE_WORKSPACE, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = await readBody(c, workspaceRequest);
    const { project } = requireProject(backend, userId, pathId(c, "id"));
    const workspace = ensureProjectWorkspace(backend, userId, project, request);
    return answer<typeof PROJECT.ENSURE_WORKSPACE>(c, workspace);
  });

  api.get(route(PROJECT.ACTIVITIES, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { project } = requireProject(backend, userId, pathId(c, "id"));
    return answer<typeof PROJECT.ACTIVITIES>(
      c,
      readActivities(backend, project, readQuery(c, requests.activities)),
    );
  });

  api.post(route(PROJECT.ARCHIVE, "id"), (c) => {
    const { userId, project } = admitKeeper(c);
    setState(userId, project, { status: "archived", trashed_at: null });
    return answer<typeof PROJECT.ARCHIVE>(c);
  });

  api.post(route(PROJECT.RESTORE, "id"), (c) => {
    const { userId, project } = admitKeeper(c);
    setState(userId, project, { status: "active", trashed_at: null });
    return answer<typeof PROJECT.RESTORE>(c);
  });

  api.post(route(PROJECT.TRASH, "id"), (c) => {
    const { userId, project } = admitKeeper(c);
    setState(userId, project, { status: project.status, trashed_at: isoTime(now()) });
    return answer<typeof PROJECT.TRASH>(c);
  });

  api.post(route(PROJECT.RESTORE_FROM_TRASH, "id"), (c) => {
    const { userId, project } = admitKeeper(c, { isTrashed: true });
    setState(userId, project, { status: project.status, trashed_at: null });
    return answer<typeof PROJECT.RESTORE_FROM_TRASH>(c);
  });

  api.delete(route(PROJECT.PERMANENT_FROM_TRASH, "id"), (c) => {
    const { project } = admitKeeper(c, { isTrashed: true });
    remove(project);
    return answer<typeof PROJECT.PERMANENT_FROM_TRASH>(c);
  });

  return every(HOUR, () => {
    const old = db.all<ProjectRow>`SELECT * FROM projects WHERE trashed_at < ${isoTime(now() - KEPT_TIME)}`;
    for (const project of old)
      try {
        remove(project);
      } catch (error) {
        console.error("[backend] an old project could not be removed from the trash:", error);
      }
  });

  function create(userId: string, request: z.infer<typeof requests.create>) {
    const id = newId(now());
    const time = isoTime(now());
    return db.transaction(() => {
      db.run`INSERT INTO projects (id, organization_id, name, description, created_by, created_at, updated_at)
        VALUES (${id}, ${request.organization_id}, ${request.name}, ${request.description}, ${userId}, ${time},
          ${time})`;
      const project = findProject(backend, id)!;
      db.run`INSERT INTO project_members (id, project_id, user_id, role, joined_at)
        VALUES (${newId(now())}, ${id}, ${userId}, 'owner', ${time})`;
      recordActivity(backend, id, { type: "space_created", by: userId, target: project });
      announceProject(backend, project, "created");
      return { id, workspace: ensureProjectWorkspace(backend, userId, project, request.workspace) };
    });
  }

  /** Admits those who put a project away and bring it back: its owner, and whoever runs the organisation. */
  function admitKeeper(c: Parameters<typeof pathId>[0], { isTrashed = false } = {}) {
    const { userId } = sessions.signedIn(c.req);
    const project = findProject(backend, pathId(c, "id"));
    const role = project && projectRoleOf(backend, userId, project.id);
    const runsIt = project && runsOrganization(backend, userId, project.organization_id);
    if (!project || !(role || runsIt) || (project.trashed_at !== null) !== isTrashed)
      throw failure("NOT_FOUND");
    if (role !== "owner" && !runsIt) throw failure("PERMISSION_DENIED");
    return { userId, project };
  }

  function setState(
    by: string,
    project: ProjectRow,
    { status, trashed_at }: Pick<ProjectRow, "status" | "trashed_at">,
  ) {
    db.transaction(() => {
      db.run`UPDATE projects SET status = ${status}, trashed_at = ${trashed_at}, updated_at = ${isoTime(now())}
        WHERE id = ${project.id}`;
      const isBack = project.trashed_at !== null && !trashed_at;
      announceProject(backend, project, trashed_at ? "deleted" : isBack ? "created" : "updated");
      hooks.run("projectMoved", { projectId: project.id });
      reviewTopics(backend, project.id);
      const people = memberIds(backend, project.id);
      const isArchived = status === "archived" && project.status === "active";
      if (trashed_at) tellStanding(backend, project, people, "trashed", by);
      else if (isArchived) tellStanding(backend, project, people, "archived", by);
      else withdrawStanding(backend, project, people);
    });
  }

  /** Removes a project. What people made in it goes to their own Drives, and their workspaces stay. */
  function remove(project: ProjectRow) {
    db.transaction(() => {
      hooks.run("spaceGone", { spaceId: project.id });
      db.run`UPDATE workspaces SET project_id = NULL WHERE project_id = ${project.id}`;
      db.run`DELETE FROM projects WHERE id = ${project.id}`;
    });
  }
};

/*
 * Serves the workspace endpoints: listing, creating, editing, deleting and binding to a device. A
 * handler for one workspace takes the signed-in user, loads the row through ownWorkspace, which
 * refuses strangers, and only then writes. After a change it announces the row to its owner's
 * windows and answers with the stored or merged state. Edits of text, folder and approval share
 * one function, while a move to another device has its own, because it also counts a version and
 * remembers the folder left behind.
 */
import { z } from "zod";
import { withLowered } from "#protocol/agent/loweredLimits.ts";
import { APPROVAL_MODES, type ApprovalMode } from "#protocol/agent/operations.ts";
import { DEVICE, DEVICE_EVENT, type SpaceDeviceBinding } from "#protocol/api/device.ts";
import { WORKSPACE, type WorkspaceRecord } from "#protocol/api/workspace.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { isoTime } from "../core/time.ts";
import { deviceFailure } from "../devices/failures.ts";
import { answerFolderQueries } from "../devices/queries.ts";
import { findDevice } from "../devices/records.ts";
import { requireRole } from "../organizations/rights.ts";
import { announceSpace } from "./announce.ts";
import { createWorkspace, neighboursOf, requireFreeFolder } from "./create.ts";
import { workspaceFailure } from "./failures.ts";
import { ensureHomeWorkspace } from "./home.ts";
import { recordOf, type WorkspaceRow } from "./records.ts";
import { ownsWorkspace } from "./rights.ts";
import { WORKSPACE_MIGRATIONS } from "./schema.ts";
import { serveSubagents } from "./subagents.ts";

/**
 * Trimming comes before the length check, so a name of blanks alone is refused.
 */
const name = z.string().trim().min(1).max(100);
const workingDir = z.string().trim().min(1).max(4096);
const workingDirType = z.enum(["code", "mixed", "doc"]);

/** The limits of a workspace after it got another one. */
const loweredBy = ({ approval_lowered, approval_grant }: WorkspaceRow, next: ApprovalMode | null) =>
  JSON.stringify(
    withLowered(JSON.parse(approval_lowered), approval_grant ?? "always_ask", next ?? "always_ask"),
  );

/**
 * Shapes of the request bodies and of the list query. In an update each field may be missing, and
 * a missing "before" becomes an empty object, so nothing is compared.
 */
const requests = {
  list: z.object({ organization_id: z.string().optional() }),
  ensureHome: z.object({
    organization_id: z.string(),
    name,
    device_id: z.string().min(1),
    working_dir: workingDir,
    working_dir_type: z.literal("mixed"),
  }),
  create: z.object({
    organization_id: z.string(),
    name,
    device_id: z.string().optional(),
    device_installation_id: z.string().optional(),
    working_dir: workingDir,
    working_dir_type: workingDirType,
  }),
  update: z.object({
    name: name.optional(),
    working_dir: workingDir.optional(),
    working_dir_type: workingDirType.optional(),
    description: z.string().trim().max(500).optional(),
    custom_rules: z.string().trim().max(5_000).optional(),
    execution_limits: z
      .object({
        enabled: z.boolean(),
        max_iterations_per_run: z.number().int().min(1).max(10_000),
        max_credits_per_run: z.number().min(0).max(1_000_000),
      })
      .partial()
      .optional(),
    before: z
      .object({ name: z.string(), description: z.string(), custom_rules: z.string() })
      .partial()
      .default({}),
  }),
  approvalGrant: z.object({ approval_grant: z.enum(APPROVAL_MODES) }),
  bind: z.object({
    device_id: z.string().min(1),
    expected_version: z.number().int().optional(),
    recover_offline_binding: z.boolean().optional(),
    expected_device_id: z.string().optional(),
    working_dir: workingDir.optional(),
    working_dir_type: workingDirType.optional(),
  }),
};

/**
 * Sets up the part once: the tables first, then hooks and routes that query them. The functions at
 * the end are hoisted, so the handlers above can use them.
 */
export const workspaces: BackendPart = (backend) => {
  const { api, db, events, hooks, sessions, now } = backend;
  db.migrate("workspaces", WORKSPACE_MIGRATIONS);
  // If the founder's device or folder is unknown, no home is made here, and the ensure-home route
  // can make it later.
  hooks.on("organizationFounded", ({ organizationId, ownerId, workspace }) =>
    ensureHomeWorkspace(backend, ownerId, { organizationId, ...workspace }),
  );
  // Records a step from each workspace's present grant down to "always_ask" in approval_lowered,
  // for the whole organisation. The column approval_grant itself stays untouched, and each owner
  // is told separately.
  hooks.on("agentsBound", ({ organizationId }) => {
    const rows = db.all<WorkspaceRow>`SELECT * FROM workspaces WHERE organization_id = ${organizationId}`;
    for (const row of rows) {
      db.run`UPDATE workspaces SET approval_lowered = ${loweredBy(row, "always_ask")} WHERE id = ${row.id}`;
      announceSpace(backend, row, "updated");
    }
  });

  // Asks ownsWorkspace first, so that a foreign or unknown id gives undefined here instead of the
  // error that ownWorkspace throws.
  answerFolderQueries(backend, (userId, id) =>
    ownsWorkspace(backend, userId, id) ? ownWorkspace(userId, id) : undefined,
  );

  api.get(WORKSPACE.LIST, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id: organizationId = null } = readQuery(c, requests.list);
    if (organizationId) requireRole(backend, organizationId, userId);
    // A null organisation switches the filter off and lists the workspaces of all organisations.
    // The join with members drops those in organisations that the user no longer belongs to.
    const rows = db.all<WorkspaceRow>`SELECT workspaces.* FROM workspaces
      JOIN members USING (organization_id, user_id)
      WHERE user_id = ${userId} AND (${organizationId} IS NULL OR organization_id = ${organizationId})
      ORDER BY created_at`;
    return answer<typeof WORKSPACE.LIST>(c, { workspaces: rows.map(recordOf) });
  });

  api.post(WORKSPACE.ENSURE_HOME, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = await readBody(c, requests.ensureHome);
    requireRole(backend, request.organization_id, userId);
    const found = ensureHomeWorkspace(backend, userId, {
      organizationId: request.organization_id,
      name: request.name,
      deviceId: request.device_id,
      workingDir: request.working_dir,
    });
    // The body's schema demands a folder of at least one character, so an empty result can only
    // mean that the device wasn't found.
    if (!found) throw deviceFailure("DEVICE_NOT_FOUND");
    const home = ownWorkspace(userId, found.id);
    // Asking again finds the standing home and stays silent, so windows hear of it once.
    if (found.isNew) announceSpace(backend, home, "created");
    return answer(c, recordOf(home));
  });

  api.post(WORKSPACE.CREATE, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = await readBody(c, requests.create);
    requireRole(backend, request.organization_id, userId);
    const workspace = ownWorkspace(userId, create(userId, request));
    announceSpace(backend, workspace, "created");
    return answer<typeof WORKSPACE.CREATE>(c, recordOf(workspace));
  });

  api.patch(route(WORKSPACE.UPDATE, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { execution_limits: limits, before, ...request } = await readBody(c, requests.update);
    const workspace = ownWorkspace(userId, pathId(c, "id"));
    // The caller may send the texts it started editing from. If one differs from the stored text,
    // somebody saved in between and the update is refused instead of overwriting that. Fields left
    // out of "before" aren't compared.
    if (Object.entries(before).some(([field, text]) => workspace[field as keyof typeof before] !== text))
      throw failure("VERSION_CONFLICT");
    // Limits are stored as one JSON text that replaces the former one whole; they aren't merged
    // key by key. Without limits in the request the column keeps its value.
    const changes = { ...request, ...(limits && { execution_limits: JSON.stringify(limits) }) };
    return answer<typeof WORKSPACE.UPDATE>(c, change(workspace, changes));
  });

  api.patch(route(WORKSPACE.APPROVAL_GRANT, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = await readBody(c, requests.approvalGrant);
    return answer<typeof WORKSPACE.APPROVAL_GRANT>(c, change(ownWorkspace(userId, pathId(c, "id")), request));
  });

  api.delete(route(WORKSPACE.DELETE, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const workspace = ownWorkspace(userId, pathId(c, "id"));
    // one for a project's tasks doesn't count: it goes as it comes
    const isLast =
      !workspace.project_id && neighboursOf(backend, workspace).every(({ project_id }) => project_id);
    // With one ordinary workspace and one for a project on the device, the ordinary one can't go:
    // every neighbour has a project_id. With two ordinary ones either may go. No neighbours at all
    // also counts as last, since every() is true for an empty list.
    if (isLast) throw workspaceFailure("LAST_WORKSPACE");
    // The hook's listeners run before the row goes and within the same transaction, so an error
    // thrown by one of them keeps the workspace.
    db.transaction(() => {
      hooks.run("spaceGone", { spaceId: workspace.id });
      db.run`DELETE FROM workspaces WHERE id = ${workspace.id}`;
    });
    // Works from the row read before the deletion, as the table has none any more.
    announceSpace(backend, workspace, "deleted");
    return answer<typeof WORKSPACE.DELETE>(c, null);
  });

  serveSubagents(backend, ownWorkspace);

  api.patch(route(DEVICE.BIND_SPACE, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = await readBody(c, requests.bind);
    const workspace = ownWorkspace(userId, pathId(c, "id"));
    bind(userId, workspace, request);
    // Read again because bind returns nothing and the answer needs the new config_version.
    const bound = ownWorkspace(userId, workspace.id);
    announceSpace(backend, bound, "updated");
    const { id, config_version: version } = bound;
    return answer<typeof DEVICE.BIND_SPACE>(c, {
      space_id: id,
      device_id: request.device_id,
      version,
    } satisfies SpaceDeviceBinding);
  });

  function create(userId: string, request: z.infer<typeof requests.create>): string {
    const { device_id: id, device_installation_id: fingerprint } = request;
    const device = findDevice(db, userId, { id, fingerprint });
    if (!device) throw deviceFailure("DEVICE_NOT_FOUND");
    const place = { organization_id: request.organization_id, user_id: userId, device_id: device.id };
    // The place carries no id yet, so each workspace of this user on the device is compared.
    requireFreeFolder(backend, place, request.working_dir);
    return createWorkspace(backend, userId, {
      organizationId: request.organization_id,
      name: request.name,
      deviceId: device.id,
      workingDir: request.working_dir,
      workingDirType: request.working_dir_type,
    });
  }

  /** Changes a workspace. What isn't named stays as it is. */
  function change(workspace: WorkspaceRow, patch: Partial<WorkspaceRow>): WorkspaceRecord {
    // The workspace's own id is part of the place, so saving its present folder again is no
    // conflict.
    if (patch.working_dir) requireFreeFolder(backend, workspace, patch.working_dir);
    const next = { ...workspace, ...patch, updated_at: isoTime(now()) };
    // Must start from the old row: the step goes from the former grant to the next one, and "next"
    // already holds the new. A null grant counts as "always_ask".
    next.approval_lowered = loweredBy(workspace, next.approval_grant);
    db.run`UPDATE workspaces SET name = ${next.name}, working_dir = ${next.working_dir},
      working_dir_type = ${next.working_dir_type}, approval_grant = ${next.approval_grant},
      approval_lowered = ${next.approval_lowered},
      description = ${next.description}, custom_rules = ${next.custom_rules},
      execution_limits = ${next.execution_limits},
      updated_at = ${next.updated_at} WHERE id = ${workspace.id}`;
    announceSpace(backend, next, "updated");
    return recordOf(next);
  }

  // Moves a workspace to another of the user's devices. All checks come before the first write, so
  // a refused request leaves the row as it was.
  function bind(userId: string, workspace: WorkspaceRow, request: z.infer<typeof requests.bind>) {
    const { device_id, expected_version, expected_device_id, recover_offline_binding } = request;
    const last = workspace.device_id;
    // Each expectation counts only if sent. A caller that read version 3 and sends it after
    // another move made it 4 gets a conflict.
    const changed =
      (expected_version !== undefined && expected_version !== workspace.config_version) ||
      (expected_device_id !== undefined && expected_device_id !== last);
    if (changed) throw failure("VERSION_CONFLICT");
    if (!findDevice(db, userId, { id: device_id })) throw deviceFailure("DEVICE_NOT_FOUND");
    // Already there: the version stays, no folder is noted as left and no hook runs.
    if (device_id === last) return;
    // Recovery passes only while the former device is found and its status is "offline".
    if (recover_offline_binding && last && findDevice(db, userId, { id: last })?.status !== "offline")
      throw deviceFailure("DEVICE_ONLINE");
    // Without a folder in the request, the present path is taken over to the new device.
    const { working_dir = workspace.working_dir, working_dir_type = workspace.working_dir_type } = request;
    // another computer often has a folder of the same name, in which another workspace works
    if (working_dir) requireFreeFolder(backend, { ...workspace, device_id }, working_dir);

    // a home that moves to where the user has one already is a workspace like any other there
    const hasHome = db.get`SELECT 1 FROM workspaces WHERE is_home = 1 AND device_id = ${device_id}
      AND user_id = ${userId} AND organization_id = ${workspace.organization_id}`;
    const left = { path: workspace.working_dir, type: workspace.working_dir_type };
    // Moving from device d1 with folder /work adds d1 with that path and its type, replacing an
    // older entry for d1. Without a former device or folder nothing is added.
    const leftFolders = { ...JSON.parse(workspace.left_folders), ...(last && left.path && { [last]: left }) };
    // Two homes of one person on a device would break the unique index home_workspaces, hence the
    // 0.
    db.run`UPDATE workspaces SET device_id = ${device_id}, is_home = ${hasHome ? 0 : workspace.is_home},
      working_dir = ${working_dir}, working_dir_type = ${working_dir_type},
      left_folders = ${JSON.stringify(leftFolders)},
      config_version = config_version + 1, updated_at = ${isoTime(now())} WHERE id = ${workspace.id}`;
    if (last) hooks.run("workspaceMoved", { workspaceId: workspace.id, userId, deviceId: last });
    // Tells the user's windows which agent the former device has lost; without an agent there is
    // nothing to tell.
    if (last && workspace.agent_id)
      events.publish({
        type: DEVICE_EVENT.DEVICE_UNBOUND,
        payload: { device_id: last, agent_id: workspace.agent_id },
        audience: { userId },
        organizationId: workspace.organization_id,
      });
  }

  // Somebody else's workspace gives the same NOT_FOUND as one that doesn't exist. The role is
  // checked on the organisation from the row, not on one that the request names.
  function ownWorkspace(userId: string, id: string): WorkspaceRow {
    const workspace = db.get<WorkspaceRow>`SELECT * FROM workspaces
      WHERE id = ${id} AND user_id = ${userId}`;
    if (!workspace) throw failure("NOT_FOUND");
    requireRole(backend, workspace.organization_id, userId);
    return workspace;
  }
};

import { z } from "zod";
import { MAX_NIMLET_VARIABLES, NIMLET } from "#protocol/api/nimlet.ts";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { isoTime } from "../core/time.ts";
import { ownsWorkspace } from "../workspaces/rights.ts";
import { catalogNimlet, isFromCatalog } from "./catalogNimlets.ts";
import type { Catalogs } from "./catalogs.ts";
import { appFailure } from "./failures.ts";
import { createNimlet } from "./nimletRoutes.ts";
import { detailOf, installedOf, readNimlet, tellNimlets } from "./nimlets.ts";
import type { InstanceRow, NimletRow } from "./schema.ts";

const id = z.string().min(1).max(200);
const hash = z.string().length(64);
const names = z.record(id, z.string().max(300)).refine((named) => Object.keys(named).length <= 200);
const requests = {
  list: z.object({ space_id: id }),
  install: z.object({ nimlet_id: id, space_id: id, texts_hash: hash }),
  update: z
    .object({
      pinned: z.boolean(),
      is_enabled: z.boolean(),
      variables: z.record(z.string(), z.unknown()),
      allowed: z.object({ tables: names, automations: names }),
      texts_hash: hash,
    })
    .partial(),
};

/** Where people have Nimlets at work: each for themselves, in a workspace of their own. */
export function instanceRoutes(backend: Backend, catalogs: Catalogs) {
  const { api, db, sessions, now } = backend;

  api.get(NIMLET.INSTANCES, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { space_id } = readQuery(c, requests.list);
    requireOwner(userId, space_id);
    const rows = db.all<InstanceRow>`SELECT * FROM nimlet_instances WHERE workspace_id = ${space_id}
      AND user_id = ${userId} ORDER BY pinned DESC, created_at, id`;
    return answer<typeof NIMLET.INSTANCES>(c, { instances: rows.map((row) => installedOf(backend, row)) });
  });

  api.post(NIMLET.INSTALL, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { nimlet_id, space_id, texts_hash } = await readBody(c, requests.install);
    const organizationId = requireOwner(userId, space_id);
    const offered = isFromCatalog(nimlet_id) ? await catalogNimlet(catalogs, nimlet_id) : null;
    if (offered && offered.texts_hash !== texts_hash) throw appFailure("NIMLET_CHANGED");
    const instanceId = db.transaction(() => {
      const nimlet = offered
        ? createNimlet(backend, userId, {
            ...offered,
            icon_url: offered.icon_url ?? undefined,
            organization_id: organizationId,
          })
        : readNimlet(backend, userId, nimlet_id);
      if (nimlet.organization_id !== organizationId) throw failure("NOT_FOUND");
      if (detailOf(backend, userId, nimlet).texts_hash !== texts_hash) throw appFailure("NIMLET_CHANGED");
      return install(userId, nimlet, space_id, texts_hash);
    });
    return answer<typeof NIMLET.INSTALL>(c, installedOf(backend, ownInstance(userId, instanceId)));
  });

  api.put(route(NIMLET.UPDATE_INSTANCE, "id"), async (c) => {
    const change = await readBody(c, requests.update);
    const { userId } = sessions.signedIn(c.req);
    const row = ownInstance(userId, pathId(c, "id"));
    // it may be at work in several windows, each of which sends what it has set
    const set = Object.entries({ ...JSON.parse(row.variables), ...change.variables });
    const variables = JSON.stringify(Object.fromEntries(set.filter(([, value]) => value !== null)));
    if (Buffer.byteLength(variables) > MAX_NIMLET_VARIABLES) throw appFailure("NIMLET_FULL");
    const { texts_hash } = installedOf(backend, row).nimlet;
    if (change.texts_hash && change.texts_hash !== texts_hash) throw appFailure("NIMLET_CHANGED");
    db.run`UPDATE nimlet_instances SET pinned = ${Number(change.pinned ?? row.pinned)},
      is_enabled = ${Number(change.is_enabled ?? row.is_enabled)}, variables = ${variables},
      allowed = ${change.allowed ? JSON.stringify(change.allowed) : row.allowed},
      accepted_hash = ${change.texts_hash ?? row.accepted_hash} WHERE id = ${row.id}`;
    const next = installedOf(backend, ownInstance(userId, row.id));
    // what it keeps for itself changes all the time, and concerns nobody else
    if (Object.keys(change).some((name) => name !== "variables")) tellPerson(next.nimlet.organization_id);
    return answer<typeof NIMLET.UPDATE_INSTANCE>(c, next);
  });

  api.delete(route(NIMLET.UNINSTALL, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const row = ownInstance(userId, pathId(c, "id"));
    const { nimlet } = installedOf(backend, row);
    db.run`DELETE FROM nimlet_instances WHERE id = ${row.id}`;
    tellPerson(nimlet.organization_id);
    return answer<typeof NIMLET.UNINSTALL>(c);
  });

  const tellPerson = (organizationId: string) => tellNimlets(backend, organizationId);

  /** Installs a Nimlet, once in a workspace: whoever installs it again accepts it as it is now. */
  function install(userId: string, nimlet: NimletRow, spaceId: string, hash: string): string {
    db.run`INSERT INTO nimlet_instances (id, nimlet_id, workspace_id, user_id, accepted_hash, created_at)
      VALUES (${newId(now())}, ${nimlet.id}, ${spaceId}, ${userId}, ${hash}, ${isoTime(now())})
      ON CONFLICT (nimlet_id, workspace_id, user_id) DO UPDATE SET accepted_hash = ${hash}, is_enabled = 1`;
    tellPerson(nimlet.organization_id);
    return db.get<{ id: string }>`SELECT id FROM nimlet_instances
      WHERE nimlet_id = ${nimlet.id} AND workspace_id = ${spaceId} AND user_id = ${userId}`!.id;
  }

  function ownInstance(userId: string, instanceId: string): InstanceRow {
    const row = db.get<InstanceRow>`SELECT * FROM nimlet_instances WHERE id = ${instanceId} AND user_id = ${userId}`;
    if (!row || !ownsWorkspace(backend, userId, row.workspace_id)) throw failure("NOT_FOUND");
    return row;
  }

  /** Answers the workspace's organisation. */
  function requireOwner(userId: string, spaceId: string): string {
    const space = db.get<{
      organization_id: string;
    }>`SELECT organization_id FROM workspaces WHERE id = ${spaceId}`;
    if (!space || !ownsWorkspace(backend, userId, spaceId)) throw failure("NOT_FOUND");
    return space.organization_id;
  }
}

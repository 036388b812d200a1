import { z } from "zod";
import { newId } from "#protocol/ids.ts";
import { ACCESS_REQUEST } from "#protocol/api/resource.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, route } from "../core/http.ts";
import type { ResourceFacts } from "../core/resourceDesk.ts";
import { isoTime } from "../core/time.ts";
import { notify, withdraw } from "../notifications/notify.ts";
import { accessFailure } from "./failures.ts";
import { grant, named, nameIn, requestKey, tellAccess } from "./grants.ts";
import { findFacts } from "./request.ts";
import { isAtLeast, keeperOf, mayEndSharing, requireOn, roleOn, standingOn } from "./roles.ts";
import type { AccessRequestRow } from "./schema.ts";

const role = z.enum(["viewer", "editor"]);
const requests = {
  create: z.object({ resource_type: z.string(), resource_id: z.string(), role }),
  approve: z.object({ role: role.optional() }),
};

/** Members ask for what they may not open or change; the owner hears of it and says yes, or nothing. */
export function accessRequests(backend: Backend) {
  const { api, db, resources, sessions, now } = backend;

  api.post(ACCESS_REQUEST.CREATE, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { resource_type, resource_id, role } = await readBody(c, requests.create);
    const facts = findFacts(backend, resource_type, resource_id);
    const isMember = sessions.roleIn(facts.organization_id, userId) !== null;
    if (!isMember || resources.stateOf(facts.type, facts.id) === "trashed") throw failure("NOT_FOUND");
    if (isAtLeast(roleOn(backend, userId, facts), role)) {
      // their window doesn't know it yet
      tellAccess(backend, facts, userId, "resource_access_changed");
      return answer<typeof ACCESS_REQUEST.CREATE>(c, { id: "", role });
    }

    // nobody could say yes, as in an archived project
    if (standingOn(backend, keeperOf(backend, facts), facts) !== "manager")
      throw accessFailure("RESOURCE_ARCHIVED");

    const id = newId(now());
    db.transaction(() => {
      db.run`INSERT OR REPLACE INTO access_requests
          (id, resource_type, resource_id, organization_id, user_id, role, created_at)
        VALUES (${id}, ${facts.type}, ${facts.id}, ${facts.organization_id}, ${userId}, ${role}, ${isoTime(now())})`;
      askKeeper(backend, facts, { id, user_id: userId, role });
    });
    return answer<typeof ACCESS_REQUEST.CREATE>(c, { id, role });
  });

  api.post(route(ACCESS_REQUEST.APPROVE, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { role: chosen } = await readBody(c, requests.approve);
    const id = pathId(c, "id");
    const request = db.get<AccessRequestRow>`SELECT * FROM access_requests WHERE id = ${id}`;
    const facts = request && resources.facts(request.resource_type, request.resource_id);
    // whoever doesn't manage it learns nothing of who asked
    if (!facts || !mayEndSharing(backend, userId, facts)) throw failure("NOT_FOUND");
    requireOn(backend, userId, facts, "manager");
    if (!sessions.roleIn(facts.organization_id, request.user_id)) throw failure("NOT_FOUND");
    const role = chosen ?? request.role;
    db.transaction(() => {
      grant(backend, userId, facts, request.user_id, role);
      db.run`DELETE FROM access_requests WHERE id = ${id}`;
      withdraw(backend, userId, requestKey(facts, request.user_id));
    });
    return answer<typeof ACCESS_REQUEST.APPROVE>(c, { role, user_id: request.user_id });
  });
}

function askKeeper(
  backend: Backend,
  facts: ResourceFacts,
  { id, user_id, role }: Pick<AccessRequestRow, "id" | "user_id" | "role">,
) {
  const name = nameIn(backend, facts.organization_id, user_id);
  const it = named(facts);
  const request = { resource_type: facts.type, resource_id: facts.id, user_id };
  notify(backend, keeperOf(backend, facts), {
    type: "resource_access_request",
    title:
      role === "editor"
        ? { zh: `${name} 申请编辑${it.zh}`, en: `${name} asks to edit ${it.en}` }
        : { zh: `${name} 申请查看${it.zh}`, en: `${name} asks to view ${it.en}` },
    metadata: { request_id: id, role, ...request, resource_title: facts.title, by_name: name },
    organizationId: facts.organization_id,
    key: requestKey(facts, user_id),
  });
}

/** Passes open requests for a resource on to its new owner, who is asked in the place of who was its keeper before. */
export function passRequestsOn(backend: Backend, facts: ResourceFacts, before: string) {
  if (keeperOf(backend, facts) === before) return;
  const waiting = backend.db.all<AccessRequestRow>`SELECT * FROM access_requests
    WHERE resource_type = ${facts.type} AND resource_id = ${facts.id}`;
  for (const request of waiting) {
    withdraw(backend, before, requestKey(facts, request.user_id));
    askKeeper(backend, facts, request);
  }
}

import type { Context } from "hono";
import type { ResourceRole } from "#protocol/api/resource.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { pathId } from "../core/http.ts";
import type { ResourceFacts } from "../core/resourceDesk.ts";
import { resourceTypeOf } from "../core/resourceTypes.ts";
import { mayEndSharing, requireOn } from "./roles.ts";

/** The resource of a path with ":type" and ":id", and who asks for it, if they may do this much with it. */
export function admitTo(backend: Backend, c: Context, atLeast: ResourceRole) {
  const { userId } = backend.sessions.signedIn(c.req);
  const facts = findFacts(backend, pathId(c, "type"), pathId(c, "id"));
  return { userId, facts, role: requireOn(backend, userId, facts, atLeast) };
}

/** Admits somebody who may end what others may do with a resource, likewise. */
export function admitToEnd(backend: Backend, c: Context) {
  const { userId } = backend.sessions.signedIn(c.req);
  const facts = findFacts(backend, pathId(c, "type"), pathId(c, "id"));
  if (!mayEndSharing(backend, userId, facts)) requireOn(backend, userId, facts, "manager");
  return { userId, facts };
}

export function findFacts({ resources }: Backend, typeName: string, id: string): ResourceFacts {
  const type = resourceTypeOf(typeName);
  const facts = type && resources.facts(type, id);
  if (!facts) throw failure("NOT_FOUND");
  return facts;
}

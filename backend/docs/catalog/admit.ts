import type { Context } from "hono";
import type { ResourceRole } from "#protocol/api/resource.ts";
import { requireOn } from "../../access/roles.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { pathId } from "../../core/http.ts";
import { findDocument } from "../schema.ts";
import { placeOf } from "./records.ts";

/** Who sent a request about the document of its path (":id"), if they may do this much with it. */
export function admitToDocument(backend: Backend, c: Context, atLeast: ResourceRole) {
  const who = backend.sessions.actor(c.req);
  const document = findDocument(backend.db, pathId(c, "id"));
  if (!document) throw failure("NOT_FOUND");
  requireOn(backend, who.userId, placeOf(document), atLeast);
  return { who, document };
}

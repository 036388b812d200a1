import type { Context } from "hono";
import type { ResourceRole } from "#protocol/api/resource.ts";
import { isAtLeast, roleInSpace } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { pathId } from "../core/http.ts";

/** The space of a path with ":id", and who asks for it, if they may do this much there. To others it doesn't exist. */
export function admitToSpace(backend: Backend, c: Context, atLeast: ResourceRole) {
  const { userId } = backend.sessions.signedIn(c.req);
  const spaceId = pathId(c, "id");
  const space = backend.db.get<{ organization_id: string }>`SELECT organization_id FROM spaces
    WHERE id = ${spaceId}`;
  const role = roleInSpace(backend, userId, spaceId);
  if (!space || !isAtLeast(role, atLeast)) throw failure("NOT_FOUND");
  return { userId, spaceId, organizationId: space.organization_id };
}

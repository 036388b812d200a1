import type { Context } from "hono";
import { z } from "zod";
import type { OrganizationRole } from "#protocol/api/organization.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { pathId } from "../core/http.ts";
import { organizationFailure } from "./failures.ts";

export const role = z.enum(["owner", "admin", "editor", "viewer"]);

const RANK: Record<OrganizationRole, number> = { viewer: 0, editor: 1, admin: 2, owner: 3 };

/** Refuses unless the user belongs to the organisation with at least this role; answers their role. */
export function requireRole(
  { sessions }: Pick<Backend, "sessions">,
  organizationId: string,
  userId: string,
  atLeast: OrganizationRole = "viewer",
): OrganizationRole {
  const role = sessions.roleIn(organizationId, userId);
  if (!role) throw organizationFailure("ORGANIZATION_ACCESS_DENIED");
  if (RANK[role] < RANK[atLeast]) throw failure("PERMISSION_DENIED");
  return role;
}

/** Who sent a request about the organisation of its path (":id"), if they have at least this role there. */
export function admit(backend: Backend, c: Context, atLeast: OrganizationRole = "viewer") {
  const { userId } = backend.sessions.signedIn(c.req);
  const id = pathId(c, "id");
  return { id, userId, role: requireRole(backend, id, userId, atLeast) };
}

/** Refuses to change one's equals or betters, or to make others so. */
export function requireAbove(actor: OrganizationRole, ...roles: OrganizationRole[]) {
  if (roles.some((role) => RANK[role] >= RANK[actor])) throw failure("PERMISSION_DENIED");
}

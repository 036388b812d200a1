import type { OrganizationRole } from "#protocol/api/organization.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { organizationFailure } from "./failures.ts";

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

/** Nobody changes their equals or betters, or makes others so. */
export function requireAbove(actor: OrganizationRole, ...roles: OrganizationRole[]) {
  if (roles.some((role) => RANK[role] >= RANK[actor])) throw failure("PERMISSION_DENIED");
}

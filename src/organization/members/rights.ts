import type { OrganizationRole } from "#protocol/api/organization.ts";
import { ASSIGNABLE_ROLES } from "#src/accounts/memberApi.ts";

const RANK: Record<OrganizationRole, number> = { viewer: 0, editor: 1, admin: 2, owner: 3 };

export const mayManageMembers = (own: OrganizationRole | null): boolean => own === "owner" || own === "admin";

/** Nobody changes their equals or betters, or makes others so. */
export const mayActOn = (own: OrganizationRole | null, role: OrganizationRole): boolean =>
  mayManageMembers(own) && RANK[role] < RANK[own!];

export const rolesToGive = (own: OrganizationRole | null): OrganizationRole[] =>
  ASSIGNABLE_ROLES.filter((role) => mayActOn(own, role));

import type { OrganizationRole } from "#protocol/api/organization.ts";
import { ASSIGNABLE_ROLES } from "#src/accounts/memberApi.ts";
import { ROLE_LEVELS } from "#src/accounts/organizationStore.ts";

export const mayManageMembers = (own: OrganizationRole | null): boolean => own === "owner" || own === "admin";

/** Whether somebody may change another member. Nobody changes their equals or betters, or makes others so. */
export const mayActOn = (own: OrganizationRole | null, role: OrganizationRole): boolean =>
  mayManageMembers(own) && ROLE_LEVELS[role] < ROLE_LEVELS[own!];

export const rolesToGive = (own: OrganizationRole | null): OrganizationRole[] =>
  ASSIGNABLE_ROLES.filter((role) => mayActOn(own, role));

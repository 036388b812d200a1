import type { OrganizationRole } from "#protocol/api/organization.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { buildEnvironment } from "#src/services/buildEnvironment.ts";
import type { OrganizationMember } from "../memberApi.ts";
import type { Organization } from "./normalize.ts";
import type { OrganizationValues } from "./state.ts";

/** A higher level has more rights. */
export const ROLE_LEVELS: Readonly<Record<OrganizationRole, number>> = {
  viewer: 0,
  editor: 1,
  admin: 2,
  owner: 3,
};

/** Where somebody is at home when nothing says where to go. */
export function homeOrganization(organizations: readonly Organization[]): Organization | null {
  return (
    findOrganization(organizations, buildEnvironment.BUILD_FIRST_ORGANIZATION) ??
    organizations.find(({ type }) => type === "personal") ??
    organizations.find(({ is_default }) => is_default) ??
    organizations[0] ??
    null
  );
}

export function effectiveOrganization(state: OrganizationValues): Organization | null {
  const { organizations, pendingOrganizationId, selectedOrganization, lastOpenedOrganizationId } = state;
  return (
    findOrganization(organizations, pendingOrganizationId) ??
    selectedOrganization ??
    findOrganization(organizations, lastOpenedOrganizationId) ??
    homeOrganization(organizations)
  );
}

export function findOrganization(
  organizations: readonly Organization[],
  organizationId: string | null,
): Organization | undefined {
  return organizations.find(({ id }) => id === organizationId);
}

export function roleOf(
  userId: string | null,
  organization: Organization,
  members: readonly OrganizationMember[],
): OrganizationRole | null {
  if (!userId) return null;
  if (organization.owner_id === userId) return "owner";
  return members.find(({ user_id }) => user_id === userId)?.role ?? null;
}

/** The workbench goes ahead while the server is still answering. */
export const enteredAhead = (target: Organization): Partial<OrganizationValues> => ({
  selectedOrganization: target,
  pendingOrganizationId: target.id,
  lastOpenedOrganizationId: target.id,
  members: [],
  // others learn their role from the list of members
  currentUserRole: roleOf(accounts().userId(), target, []),
});

/** Puts an organisation's fresh record wherever the old one stands. */
export function replaced(fresh: Organization) {
  return ({ organizations, selectedOrganization }: OrganizationValues): Partial<OrganizationValues> => ({
    organizations: organizations.map((organization) => (organization.id === fresh.id ? fresh : organization)),
    ...(selectedOrganization?.id === fresh.id && { selectedOrganization: fresh }),
  });
}

/** The list with the fresh record in its old place, or in front when it is new. */
export function withOrganization(
  organizations: readonly Organization[],
  fresh: Organization,
): readonly Organization[] {
  return findOrganization(organizations, fresh.id)
    ? organizations.map((organization) => (organization.id === fresh.id ? fresh : organization))
    : [fresh, ...organizations];
}

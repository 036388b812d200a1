import type { ExternalInvitationRecord } from "#protocol/api/im.ts";

interface Named {
  id: string;
  name: string;
}

/** Whoever invites knows the person under another organisation than their own. */
export const eligibleOrganizations = <Organization extends Named>(
  { peer_organization_id: inviting }: Pick<ExternalInvitationRecord, "peer_organization_id">,
  organizations: readonly Organization[],
): readonly Organization[] => organizations.filter(({ id }) => id !== inviting);

/** What the person has chosen, else where they are now, else the first; nothing when none is left. */
export function organizationToAcceptAs<Organization extends Named>(
  invitation: Pick<ExternalInvitationRecord, "peer_organization_id">,
  organizations: readonly Organization[],
  currentId: string,
  chosenId: string | undefined,
): Organization | undefined {
  const eligible = eligibleOrganizations(invitation, organizations);
  return (
    eligible.find(({ id }) => id === chosenId) ?? eligible.find(({ id }) => id === currentId) ?? eligible[0]
  );
}

import type { Organization } from "../organization/normalize.ts";
import { findOrganization, homeOrganization } from "../organization/rules.ts";

/** Where to go from an organisation that is lost. `remainingIds` is empty when the server did not say. */
export function chooseFallback(
  organizations: readonly Organization[],
  { removedIds, remainingIds, primaryId }: RemainingAccess,
): Organization | null {
  const reachable = organizations.filter(
    ({ id }) => !removedIds.includes(id) && (remainingIds.length === 0 || remainingIds.includes(id)),
  );
  return findOrganization(reachable, primaryId) ?? homeOrganization(reachable);
}

/** Where the user may still go, as far as the server has said. */
export interface RemainingAccess {
  removedIds: readonly string[];
  remainingIds: readonly string[];
  primaryId: string | null;
}

import { accounts } from "#src/services/accountsPort.ts";
import { ApiError } from "#src/services/api.ts";
import { OrganizationApiService } from "../organizationApi.ts";
import { log } from "./account.ts";
import { normalizeOrganizationList, type Organization } from "./normalize.ts";

/** Creations that got no answer, by user and name, with the organisations known before the first try. */
const unanswered = new Map<string, readonly Organization[]>();

/**
 * The server may have made an organisation although its answer got lost. Then nothing has failed, and the next try
 * would only hear that the name is taken.
 */
export async function findMadeUnanswered(
  name: string,
  before: readonly Organization[],
  error: unknown,
): Promise<Organization | undefined> {
  const userId = accounts().userId();
  const key = `${userId} ${name}`;
  const isAnswered = error instanceof ApiError && error.status > 0;
  if (!isAnswered && !unanswered.has(key)) unanswered.set(key, before);
  const known = unanswered.get(key);
  if (!known) return undefined;

  try {
    const { organizations } = await OrganizationApiService.getOrganizations();
    const made = normalizeOrganizationList(organizations).find(
      (one) => one.name === name && one.owner_id === userId && !known.some(({ id }) => id === one.id),
    );
    if (made) unanswered.delete(key);
    return made;
  } catch (failure) {
    log.warn("nobody knows whether the organization was made:", failure);
    return undefined;
  }
}

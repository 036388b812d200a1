import type { OnboardingStep } from "#src/accounts/onboardingStore.ts";
import type { Organization } from "#src/accounts/organizationStore.ts";

/** The steps that lead a person from their own account to a first organisation. */
const BEFORE_ORGANIZATION: readonly (OnboardingStep | null)[] = [
  "intro",
  "me_entry",
  "team_entry",
  "organization_choice",
];

/**
 * Somebody who is in an organisation already needs no way to one. Whoever makes it while the tour goes on hears where
 * they invite others; those who did it before, or were invited, are left to their work. Nothing while the tour goes on as it is.
 */
export function stepOfMember(
  step: OnboardingStep | null,
  organization: Pick<Organization, "type" | "owner_id"> | null | undefined,
  userId: string | undefined,
): "members_entry" | "agent_chat" | undefined {
  if (organization?.type !== "team" || !BEFORE_ORGANIZATION.includes(step)) return undefined;
  return step !== "intro" && organization.owner_id === userId ? "members_entry" : "agent_chat";
}

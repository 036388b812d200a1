import { useNewUserOrganizationOnboardingStore } from "#src/accounts/onboardingStore.ts";

/**
 * The tour makes way for the invite dialog, whoever opened it, and goes on with the agents after it. Who invites people
 * before it has begun needs none.
 */
export function leadTourThroughInviting(isOpen: boolean): void {
  const { step, isAwaited, goToStep, complete } = useNewUserOrganizationOnboardingStore.getState();
  if (isOpen && isAwaited) complete();
  if (isOpen && step === "invite_hint") goToStep("invite_dialog");
  if (!isOpen && step === "invite_dialog") goToStep("agent_chat");
}

import { useNewUserOrganizationOnboardingStore } from "#src/accounts/onboardingStore.ts";

/** The tour makes way for the invite dialog, whoever opened it, and goes on with the agents after it. */
export function leadTourThroughInviting(isOpen: boolean): void {
  const { step, goToStep } = useNewUserOrganizationOnboardingStore.getState();
  if (isOpen && step === "invite_hint") goToStep("invite_dialog");
  if (!isOpen && step === "invite_dialog") goToStep("agent_chat");
}

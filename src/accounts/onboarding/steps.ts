/** The steps in the order of the tour. */
export const ONBOARDING_STEPS = [
  "intro",
  "me_entry",
  "team_entry",
  "organization_choice",
  "create_organization",
  "members_entry",
  "invite_hint",
  "invite_dialog",
  "agent_chat",
] as const;

export type OnboardingStep = (typeof ONBOARDING_STEPS)[number];

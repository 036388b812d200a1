import { useEffect, useState } from "react";
import type { OnboardingStep } from "#src/accounts/onboardingStore.ts";

export type Box = Pick<DOMRect, "top" | "left" | "right" | "bottom" | "width" | "height">;

/** Elements come and go with menus and pages, and nobody tells the tour. */
const LOOK_EVERY_MS = 250;

const marked = (...names: string[]) => names.map((name) => `[data-onboarding-target="${name}"]`).join(", ");

/** The name by which the element of a step is found, where it has one. */
export const TARGETS: Partial<Record<OnboardingStep, string>> = {
  me_entry: marked("new-user-organization-me-entry"),
  team_entry: marked("new-user-organization-team-switcher"),
  organization_choice: marked("new-user-organization-create-team", "new-user-organization-create-team-label"),
  members_entry: marked("new-user-organization-members-entry"),
  invite_hint: marked("new-user-organization-invite-button"),
  agent_chat: marked("new-user-organization-agent-chat"),
};

export function findTarget(step: OnboardingStep): HTMLElement | null {
  const selector = TARGETS[step];
  return selector ? document.querySelector<HTMLElement>(selector) : null;
}

/** Where the element of the step is on the screen; nothing while it is not there, or on a page that is hidden. */
export function useTargetRect(step: OnboardingStep | null): Box | null {
  const [box, setBox] = useState<Box | null>(null);
  useEffect(
    () =>
      lookRegularly(() => {
        const rect = step && findTarget(step)?.getBoundingClientRect();
        const next = rect && rect.width > 0 ? rect : null;
        setBox((before) => (isSameBox(before, next) ? before : next));
      }),
    [step],
  );
  return box;
}

/** Whether the user is busy with a dialog, to which the tour gives way. */
export function useIsDialogOpen(): boolean {
  const [isOpen, setIsOpen] = useState(false);
  useEffect(
    () => lookRegularly(() => setIsOpen(document.querySelector("[role=dialog][data-state=open]") !== null)),
    [],
  );
  return isOpen;
}

function lookRegularly(look: () => void): () => void {
  look();
  const timer = setInterval(look, LOOK_EVERY_MS);
  return () => clearInterval(timer);
}

const isSameBox = (a: Box | null, b: Box | null): boolean =>
  a === b ||
  Boolean(a && b && a.top === b.top && a.left === b.left && a.right === b.right && a.bottom === b.bottom);

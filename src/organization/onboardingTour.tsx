import { useEffect, useState } from "react";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { type OnboardingStep, useNewUserOrganizationOnboardingStore } from "#src/accounts/onboardingStore.ts";
import { type Organization, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { waitingSessions } from "#src/chat/runtime/waitingSessions.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { useMainNavStore } from "#src/shell/navigation.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { isAmongWords } from "#src/ui/lastInput.ts";
import { CreateOrganizationDialogHost } from "./createOrganizationDialogHost.tsx";
import { OnboardingStepCard } from "./tour/card.tsx";
import { stepOfMember } from "./tour/rules.ts";
import { Spotlight } from "./tour/spotlight.tsx";
import { findTarget, TARGETS, useIsDialogOpen, useTargetRect } from "./tour/targets.ts";
import {
  closeOrganizationSwitcher,
  expandSidebar,
  MEMBERS_SECTION,
  openAgentChat,
  openMembers,
  openOrganizationSwitcher,
  startTalking,
} from "./tour/ways.ts";

const tour = () => useNewUserOrganizationOnboardingStore.getState();

/** Shows new users where an organisation is made and how people come into it. Called once a window. */
export function NewUserOrganizationOnboardingLayer() {
  const userId = useAuthStore((state) => state.user?.id);
  const { activeUserId, step, completed, isAwaited } = useNewUserOrganizationOnboardingStore();
  useTourOfUser(userId);
  useBeginning(isAwaited ? activeUserId : null);
  if (!userId || userId !== activeUserId || !step || completed) return null;
  return <Tour step={step} userId={userId} />;
}

/**
 * Newcomers first see what an agent does for them, and then where they bring in others. Nothing covers their first
 * answer: the tour waits until they turn to something else.
 */
function useBeginning(awaitedUserId: string | null): void {
  const shown = useChatStore(({ currentSessionId }) => currentSessionId);
  const hasRead = useChatRuntimeStore(
    ({ runStateBySessionId }) =>
      awaitedUserId !== null &&
      Object.entries(runStateBySessionId).some(([id, { phase }]) => phase === "done" && id !== shown),
  );
  useEffect(() => {
    if (!hasRead) return undefined;
    // the next task is being written, or an agent waits for an answer
    const isBusy = () => isAmongWords() || waitingSessions().length > 0;
    const timer = setInterval(() => isBusy() || tour().startForUser(awaitedUserId), LOOK_MS);
    return () => clearInterval(timer);
  }, [hasRead, awaitedUserId]);
}

const LOOK_MS = 500;

/** A tour that was begun goes on. */
function useTourOfUser(userId: string | undefined): void {
  useEffect(() => {
    if (!userId) return tour().clearRuntime();
    tour().resumeForUser(userId);
    // the dialog has not outlived the last window
    if (tour().step === "invite_dialog") tour().goToStep("agent_chat");
  }, [userId]);
}

function Tour({ step, userId }: { step: OnboardingStep; userId: string }) {
  const [isCreating, setIsCreating] = useState(false);
  const [created, setCreated] = useState<Organization | null>(null);
  const box = useTargetRect(step);
  const isDialogOpen = useIsDialogOpen();
  useStepsOfPage(step);
  useOwnPace(step, userId, isDialogOpen);

  const openCreating = () => {
    closeOrganizationSwitcher();
    setIsCreating(true);
    tour().goToStep("create_organization");
  };
  const closeCreating = () => {
    setIsCreating(false);
    if (tour().step === "create_organization") tour().skipOrganizationModule();
  };
  const takeCreated = (organization: Organization) => {
    setCreated(organization);
    useMainNavStore.getState().setCurrentTab("me");
    tour().goToStep("members_entry");
  };

  const goOn: Record<OnboardingStep, () => unknown> = {
    intro() {
      setCreated(null);
      expandSidebar();
      tour().goToStep("me_entry");
    },
    me_entry() {
      expandSidebar();
      useMainNavStore.getState().setCurrentTab("me");
    },
    team_entry: openOrganizationSwitcher,
    organization_choice: openCreating,
    create_organization: openCreating,
    async members_entry() {
      if (await openMembers(created)) tour().goToStep("invite_hint");
    },
    async invite_hint() {
      await openMembers(created);
      tour().goToStep("invite_dialog");
      setTimeout(() => findTarget("invite_hint")?.click());
    },
    invite_dialog: () => undefined,
    agent_chat() {
      tour().complete();
      startTalking();
    },
  };
  const skip = () => {
    if (step === "agent_chat") tour().complete();
    else if (step === "members_entry" || step === "invite_hint") tour().goToStep("agent_chat");
    else tour().skipOrganizationModule();
  };

  // a card never speaks of what is not there
  const isTargetMissing = Boolean(TARGETS[step]) && !box;
  return (
    <>
      {!isCreating && !isDialogOpen && !isTargetMissing && step !== "invite_dialog" && (
        <Spotlight box={box}>
          <OnboardingStepCard step={step} onContinue={() => void goOn[step]()} onSkip={skip} />
        </Spotlight>
      )}
      <CreateOrganizationDialogHost isOpen={isCreating} onClose={closeCreating} onCreated={takeCreated} />
    </>
  );
}

/** Brings what a step points at into sight. */
function useStepsOfPage(step: OnboardingStep): void {
  const hasGivenTask = useChatStore(({ sessionsBySpaceId }) =>
    Object.values(sessionsBySpaceId).some((sessions) => sessions.length > 0),
  );
  useEffect(() => {
    if (step === "me_entry") expandSidebar();
    if (step !== "agent_chat") return;
    // it only says how one gives an agent the first task
    if (hasGivenTask) tour().complete();
    else openAgentChat();
  }, [step, hasGivenTask]);
}

/** Takes the tour along when somebody presses the element itself, or goes a way of their own. */
function useOwnPace(step: OnboardingStep, userId: string, isDialogOpen: boolean): void {
  const currentTab = useMainNavStore((state) => state.currentTab);
  const section = useSettingsSpaceStore((state) => state.route?.section);
  // somebody who was invited belongs to an organisation before they have been in it
  const organization = useOrganizationStore(({ organizations, selectedOrganization }) =>
    step === "intro" ? organizations.find(({ type }) => type === "team") : selectedOrganization,
  );
  const menuEntry = useTargetRect("organization_choice");
  const isMenuOpen = menuEntry !== null;

  useEffect(() => {
    const { goToStep } = tour();
    if (step === "me_entry" && currentTab === "me") goToStep("team_entry");
    if (step === "team_entry" && isMenuOpen) goToStep("organization_choice");
    if (step === "organization_choice" && !isMenuOpen && !isDialogOpen) goToStep("team_entry");
    if (step === "members_entry" && section === MEMBERS_SECTION) goToStep("invite_hint");
  }, [step, currentTab, section, isMenuOpen, isDialogOpen]);

  useEffect(() => {
    const next = stepOfMember(step, organization, userId);
    if (next === "agent_chat") tour().skipOrganizationModule();
    if (next !== "members_entry") return;
    // at the tour's beginning they turn to another task, and read this once they come by
    if (step !== "intro") useMainNavStore.getState().setCurrentTab("me");
    tour().goToStep(next);
  }, [step, organization, userId]);
}

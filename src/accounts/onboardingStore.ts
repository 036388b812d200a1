import { create } from "zustand";
import { registerResetAction } from "#src/services/resets.ts";
import { readOnboardingRecord, removeOnboardingRecord, writeOnboardingRecord } from "./onboarding/record.ts";
import type { OnboardingStep } from "./onboarding/steps.ts";

export type { OnboardingStep };

type UserId = string | number | null | undefined;

interface OnboardingState {
  /** The user whom the tour leads. */
  activeUserId: string | null;
  /** The step of the tour that shows; nothing while there is none. */
  step: OnboardingStep | null;
  skippedOrganization: boolean;
  completed: boolean;
  /** A newcomer, whose tour begins once an agent has answered them. */
  isAwaited: boolean;
  /** Has the tour wait for whoever has just made their account. */
  awaitUser(userId: UserId): void;
  /** Begins the tour, or goes on with it. */
  startForUser(userId: UserId): void;
  /** Goes on with a tour that was begun; begins none. */
  resumeForUser(userId: UserId): void;
  /** Begins the tour once more. */
  resetForUser(userId: UserId): void;
  goToStep(step: OnboardingStep): void;
  skipOrganizationModule(): void;
  complete(): void;
  /** Forgets the user, but not how far they came. */
  clearRuntime(): void;
}

const NOBODY = {
  activeUserId: null,
  step: null,
  skippedOrganization: false,
  completed: false,
  isAwaited: false,
};

/** How far each new user has come in the tour through organisations. */
export const useNewUserOrganizationOnboardingStore = create<OnboardingState>()((set, get) => {
  const move = (change: { step: OnboardingStep; skippedOrganization?: boolean }) => {
    const { activeUserId, completed } = get();
    if (!activeUserId || completed) return;
    writeOnboardingRecord(activeUserId, { ...change, completed: false });
    set({ ...change, completed: false });
  };

  return {
    ...NOBODY,

    awaitUser(given) {
      const userId = normalizeUserId(given);
      if (!userId || readOnboardingRecord(userId)) return;
      writeOnboardingRecord(userId, { skippedOrganization: false, completed: false });
      get().resumeForUser(userId);
    },

    startForUser(given) {
      const userId = normalizeUserId(given);
      if (!userId) return;
      const stored = readOnboardingRecord(userId);
      const skippedOrganization = stored?.skippedOrganization ?? false;
      const user = { activeUserId: userId, skippedOrganization, isAwaited: false };
      if (stored?.completed) return set({ ...user, step: null, completed: true });

      const step = stored?.step ?? "intro";
      writeOnboardingRecord(userId, { step, skippedOrganization, completed: false });
      set({ ...user, step, completed: false });
    },

    resumeForUser(given) {
      const userId = normalizeUserId(given);
      if (!userId) return get().clearRuntime();
      const { activeUserId, step } = get();
      if (activeUserId === userId && step) return;
      const stored = readOnboardingRecord(userId);
      set({
        activeUserId: userId,
        step: (!stored?.completed && stored?.step) || null,
        skippedOrganization: stored?.skippedOrganization ?? false,
        completed: stored?.completed ?? false,
        isAwaited: stored !== null && !stored.completed && !stored.step,
      });
    },

    resetForUser(given) {
      const userId = normalizeUserId(given);
      if (!userId) return;
      removeOnboardingRecord(userId);
      set({ ...NOBODY, activeUserId: userId });
      get().startForUser(userId);
    },

    goToStep: (step) => move({ step }),
    skipOrganizationModule: () => move({ step: "agent_chat", skippedOrganization: true }),

    complete() {
      const { activeUserId } = get();
      if (!activeUserId) return;
      writeOnboardingRecord(activeUserId, { completed: true, step: undefined });
      set({ step: null, completed: true, isAwaited: false });
    },

    clearRuntime: () => set(NOBODY),
  };
});

registerResetAction("onboarding", "reset", () =>
  useNewUserOrganizationOnboardingStore.getState().clearRuntime(),
);

function normalizeUserId(userId: UserId): string | null {
  return userId === null || userId === undefined ? null : String(userId).trim() || null;
}

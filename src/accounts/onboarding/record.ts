import { isRecord } from "#src/bridge/values.ts";
import { createLogger } from "#src/services/log.ts";
import { ONBOARDING_STEPS, type OnboardingStep } from "./steps.ts";

/** How far a user came in the tour, kept on this machine. */
export interface OnboardingRecord {
  /** The step of the tour; nothing once it is over. */
  step?: OnboardingStep | undefined;
  skippedOrganization: boolean;
  completed: boolean;
  updatedAt: number;
}

const log = createLogger("Onboarding");
const keyOf = (userId: string) => `norvane:onboarding:new-user-organization:${userId}`;

export function readOnboardingRecord(userId: string): Partial<OnboardingRecord> | null {
  try {
    const record: unknown = JSON.parse(localStorage.getItem(keyOf(userId)) ?? "null");
    if (!isRecord(record)) return null;
    const { step, skippedOrganization, completed } = record;
    return {
      // another version may have known other steps
      step: ONBOARDING_STEPS.find((known) => known === step),
      skippedOrganization: skippedOrganization === true,
      completed: completed === true,
    };
  } catch {
    return null;
  }
}

/** Changes the given fields of the record; one given as undefined goes. */
export function writeOnboardingRecord(userId: string, changes: Partial<OnboardingRecord>): void {
  const record = { ...readOnboardingRecord(userId), ...changes, updatedAt: Date.now() };
  try {
    localStorage.setItem(keyOf(userId), JSON.stringify(record));
  } catch (error) {
    log.warn("the progress is not kept:", error);
  }
}

export function removeOnboardingRecord(userId: string): void {
  try {
    localStorage.removeItem(keyOf(userId));
  } catch {
    // without storage there is no record either
  }
}

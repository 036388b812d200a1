/*
 * Plays the onboarding tour through the store's public actions and checks what survives a restart.
 * clearRuntime stands for the restart: it empties the state in memory, while the records in
 * localStorage remain for resumeForUser and startForUser to read.
 */
import { beforeEach, expect, test } from "vitest";
import { useNewUserOrganizationOnboardingStore } from "./onboardingStore.ts";

const tour = () => useNewUserOrganizationOnboardingStore.getState();

beforeEach(() => tour().clearRuntime());

test("a tour that was begun goes on after a restart, for its own user only", () => {
  tour().resumeForUser("ada");
  expect(tour().step).toBeNull();
  tour().startForUser("ada");
  tour().goToStep("team_entry");

  tour().clearRuntime();
  tour().resumeForUser("bob");
  // Records are kept under the user's id, so ada's stored step is not found for bob.
  expect(tour()).toMatchObject({ activeUserId: "bob", step: null });
  tour().resumeForUser("ada");
  expect(tour().step).toBe("team_entry");
});

test("a newcomer is waited for over a restart, and whoever had a tour already is not", () => {
  tour().awaitUser("ada");
  tour().clearRuntime();
  tour().resumeForUser("ada");
  expect(tour()).toMatchObject({ step: null, isAwaited: true });
  tour().startForUser("ada");
  // A record exists by now, so this second call returns before it writes anything and the tour
  // stays at "intro".
  tour().awaitUser("ada");
  expect(tour()).toMatchObject({ step: "intro", isAwaited: false });
});

test("a finished tour stays finished until it is asked for anew", () => {
  tour().startForUser(7);
  tour().skipOrganizationModule();
  expect(tour()).toMatchObject({ step: "agent_chat", skippedOrganization: true });
  tour().complete();
  tour().goToStep("intro");
  // Ids are turned into trimmed strings, so " 7 " and the number 7 share the record "7". The
  // goToStep before it changed nothing, because a completed tour ignores moves.
  tour().startForUser(" 7 ");
  expect(tour()).toMatchObject({ step: null, completed: true, skippedOrganization: true });

  tour().resetForUser(7);
  expect(tour()).toMatchObject({ step: "intro", completed: false, skippedOrganization: false });
});

test("a record that nobody can read starts the tour from its beginning", () => {
  localStorage.setItem("norvane:onboarding:new-user-organization:ada", "{broken");
  tour().startForUser("ada");
  expect(tour().step).toBe("intro");
});

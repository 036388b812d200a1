/*
 * Checks the tour's rules without rendering anything: where the card is placed, which step a
 * member is taken to, and what an early invitation does to the tour. The first two are pure
 * functions tested by tables; the last runs against the real onboarding store.
 */
import { expect, test } from "vitest";
import { useNewUserOrganizationOnboardingStore } from "#src/accounts/onboardingStore.ts";
import { leadTourThroughInviting } from "./inviting.ts";
import { placeOnboardingCard } from "./placement.ts";
import { stepOfMember } from "./rules.ts";

const box = (left: number, top: number, width = 100, height = 40) => {
  return { left, top, width, height, right: left + width, bottom: top + height };
};

// The first box ends at 200, so the card starts at 200 + 14 = 214, and its top is 300 + 20 - 90 =
// 230. In the last row 720 is cut to 800 - 210 = 590.
test.each([
  ["to the right", box(100, 300), 1200, { left: 214, top: 230 }],
  ["to the left where the right has no room", box(900, 300), 1200, { left: 566, top: 230 }],
  ["inside a window that has room on neither side", box(300, 300), 400, { left: 64, top: 230 }],
  ["at the edge of a window that is too small", box(10, 0), 300, { left: 16, top: 16 }],
  ["above the window's lower edge", box(100, 790), 1200, { left: 214, top: 590 }],
])("the card stands %s", (_case, target, width, expected) => {
  expect(placeOnboardingCard(target, { width, height: 800 })).toEqual(expected);
});

test.each([
  ["intro", "team", "bob", "agent_chat"],
  ["intro", "team", "ada", "agent_chat"],
  ["organization_choice", "team", "ada", "members_entry"],
  ["team_entry", "personal", "ada", undefined],
  ["invite_hint", "team", "ada", undefined],
] as const)("at %s in a %s organisation of %s the tour goes on with %s", (step, type, owner_id, expected) => {
  // The user is "ada" in each row, so "bob" stands for somebody else's organisation.
  expect(stepOfMember(step, { type, owner_id }, "ada")).toBe(expected);
});

test("whoever has invited people by themselves gets no tour that shows how", () => {
  const tour = () => useNewUserOrganizationOnboardingStore.getState();
  tour().awaitUser("ada");
  leadTourThroughInviting(true);
  leadTourThroughInviting(false);
  // The start comes after the dialog has opened and closed, and must leave the step empty.
  tour().startForUser("ada");
  expect(tour().step).toBeNull();
});

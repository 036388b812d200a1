/*
 * Checks what happens to the workbench when memberships change or the server refuses an
 * organisation. The real handlers run against the real stores, but loading and selecting
 * organisations are replaced by stubs that write to a shared list of steps, which makes the order
 * of calls testable. The spaces in the store stand for the data that has to go with a lost
 * organisation. Fake timers control the delay before the sign-out.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { setForcedLogoutHandler } from "#src/services/api.ts";
import { loadTexts } from "#src/services/i18n.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { toast } from "#src/ui/toast.tsx";
import { chooseFallback } from "./fallback.ts";
import {
  handleMembershipChangedEnvelope,
  recoverFromInvalidOrganizationAccess,
} from "./membershipChanges.ts";
import { normalizeOrganizationList, type Organization, useOrganizationStore } from "../organizationStore.ts";

/**
 * Only "home" is personal and has an owner, "me", which is also the user id that the accounts port
 * reports.
 */
const known = normalizeOrganizationList([
  { id: "home", name: "Home", type: "personal", owner_id: "me" },
  { id: "a", name: "A" },
  { id: "b", name: "B" },
]);
const [home, a] = known as [Organization, Organization];

/** What happened, in order. */
const steps: string[] = [];
const signOut = vi.fn();
/**
 * Whether the stubbed selection takes effect; false imitates an organisation that doesn't open.
 */
let isReachable: boolean;
const spacesOf = () => useSpaceStore.getState().spaces.map(({ id }) => id);

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  fillAccountsPort({ userId: () => "me" });
  setForcedLogoutHandler(signOut);
  // Emptied in place, because the stubs below write to this same array.
  steps.length = 0;
  isReachable = true;
  useSpaceStore.setState({
    spaces: ["home", "a", "b"].map((id) => ({ id: `space-${id}`, organization_id: id })) as never[],
  });
  useOrganizationStore.setState({
    organizations: known,
    selectedOrganization: a,
    loadOrganizations: async () => void steps.push("load"),
    async selectOrganization(organization) {
      // Recording the number of spaces shows whether the purge had already happened: 3 means that
      // nothing was dropped before the switch.
      steps.push(`select ${organization?.id} with ${spacesOf().length} spaces`);
      if (isReachable) useOrganizationStore.setState({ selectedOrganization: organization });
    },
  });
});
afterEach(() => vi.useRealTimers());

// In the second case the primary id is "a", the lost organisation itself, so it is filtered out
// and home is taken. In the last one only "c" remains, which the list doesn't hold, so nothing is
// left to choose.
test.each([
  ["the server's choice", { remainingIds: ["b", "home"], primaryId: "b" }, "b"],
  ["home without one", { remainingIds: ["b", "home"], primaryId: "a" }, "home"],
  ["nothing that the user has left too", { remainingIds: ["b"], primaryId: null }, "b"],
  ["nowhere", { remainingIds: ["c"], primaryId: null }, undefined],
])("from a lost organisation the way leads to %s", (_case, loss, expected) => {
  expect(chooseFallback(known, { removedIds: ["a"], ...loss })?.id).toBe(expected);
});

test("the workbench moves out of a lost organisation before its data goes", async () => {
  await handleMembershipChangedEnvelope({ removed: ["a"], all_ids: ["home", "b"], primary_id: "b" });
  // A single load: the switch has refreshed the list, and nothing was added that would call for
  // another.
  expect(steps).toEqual(["load", "select b with 3 spaces"]);
  expect(spacesOf()).toEqual(["space-home", "space-b"]);
  expect(useConnectionStateStore.getState().organizationAccessBlocked).toBe(false);
});

// An owner whose organisation was deleted, and a user who left, hear no warning. In all four cases
// the workbench still moves home.
test.each([
  ["removed", "boss", ["已被移出「A」"]],
  ["deleted", "boss", ["「A」已被删除"]],
  ["deleted", "me", []],
  ["left", "boss", []],
])(
  "of an organisation that was %s, and is of %s, people hear the truth: %j",
  async (reason, owner_id, told) => {
    // Loaded first, since the titles are compared as finished texts.
    await loadTexts(["organization"]);
    const warn = vi.spyOn(toast, "warning").mockReturnValue({} as never);
    useOrganizationStore.setState({ selectedOrganization: { ...a, owner_id } });
    await handleMembershipChangedEnvelope({ removed: ["a"], all_ids: ["home"], reason });
    expect(warn.mock.calls.map(([, options]) => options?.title)).toEqual(told);
    expect(useOrganizationStore.getState().selectedOrganization).toBe(home);
  },
);

test("every room hears which organisation is lost, whatever happens in another one", async () => {
  const notes = vi.fn();
  // One action that rejects must neither keep the other from running nor make the handler fail.
  registerResetAction("broken", "organizationLost", () => Promise.reject(new Error("no answer")));
  registerResetAction("notes", "organizationLost", notes);
  await handleMembershipChangedEnvelope({ removed: ["a"], all_ids: ["home"] });
  expect(notes.mock.calls).toEqual([["a"]]);
});

test("losing another organisation only drops its data", async () => {
  await handleMembershipChangedEnvelope({ removed: ["b"], all_ids: ["home", "a"] });
  // The purge of an organisation that isn't selected is not awaited by the handler, so its effect
  // has to be waited for.
  await vi.waitFor(() => expect(spacesOf()).toEqual(["space-home", "space-a"]));
  expect(steps).toEqual(["load"]);
});

test("a way out that doesn't open leaves the workbench blocked", async () => {
  isReachable = false;
  // The stub records the selection but leaves "a" selected, which the handler reads as a failed
  // move. It blocks "a", and its data is dropped all the same.
  await handleMembershipChangedEnvelope({ removed: ["a"], all_ids: ["home"] });
  expect(useConnectionStateStore.getState()).toMatchObject({
    organizationAccessBlockedId: "a",
    organizationAccessBlockedName: "A",
  });
  expect(spacesOf()).not.toContain("space-a");
});

test("only who belongs nowhere any more is signed out, and not when somebody takes them in meanwhile", async () => {
  // Without all_ids the server hasn't said that nothing is left, so nobody is signed out.
  await handleMembershipChangedEnvelope({ removed: ["b"] });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(signOut).not.toHaveBeenCalled();

  await handleMembershipChangedEnvelope({ removed: ["a"], all_ids: [] });
  // Arrives while the sign-out is pending and cancels it.
  await handleMembershipChangedEnvelope({ added: ["home"], all_ids: ["home"] });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(signOut).not.toHaveBeenCalled();

  await handleMembershipChangedEnvelope({ removed: ["a"], all_ids: [] });
  // The sign-out is due after 4000 ms: at 3999 nothing has happened, and one more millisecond
  // triggers it.
  await vi.advanceTimersByTimeAsync(3_999);
  expect(signOut).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(signOut.mock.calls).toEqual([["organization_removed_from_all"]]);
});

test("refusals of the present organisation start one recovery; those of an old one none", async () => {
  // The workbench is in "a", so a refusal of "b" is out of date and doesn't even load the list.
  expect(await recoverFromInvalidOrganizationAccess("b")).toBe(false);
  expect(steps).toEqual([]);
  const reports = [recoverFromInvalidOrganizationAccess("a"), recoverFromInvalidOrganizationAccess("a")];
  expect(await Promise.all(reports)).toEqual([true, true]);
  // Both reports shared one run. It chose home because no primary id is known in a recovery.
  expect(steps).toEqual(["load", "select home with 3 spaces"]);
  expect(useOrganizationStore.getState().selectedOrganization).toBe(home);
  expect(useConnectionStateStore.getState().organizationAccessRecoveryInFlight).toBe(false);
});

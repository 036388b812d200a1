/*
 * Runs the organisation check against the real stores, with a reload that each case scripts and a
 * mocked recovery. It covers both the answer and the recovery mark, which must be set during a
 * slow reload and taken away again when the user stays.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { recoverFromInvalidOrganizationAccess } from "../membership/membershipChanges.ts";
import { type Organization, useOrganizationStore } from "../organizationStore.ts";
import { checkOrganizationBeforeManualReconnect } from "./organizationCheck.ts";

// The mock does nothing, so it leaves the mark in place; that is why the last expectation finds it
// set after a recovery.
vi.mock("../membership/membershipChanges.ts", () => ({ recoverFromInvalidOrganizationAccess: vi.fn() }));

const organization = { id: "o", name: "Team" } as Organization;
const isMarked = () => useConnectionStateStore.getState().organizationAccessRecoveryInFlight;

beforeEach(() => {
  vi.spyOn(console, "warn").mockReturnValue();
  // The stores outlive a case. A mark left over from one would count as somebody else's in the
  // next and would not be removed.
  useConnectionStateStore.setState({ organizationAccessRecoveryInFlight: false });
  useOrganizationStore.setState({
    organizations: [organization],
    selectedOrganization: organization,
    loadRetryCount: 0,
    lastLoadError: null,
  });
});

test.each([
  ["still the user's", {}, false],
  ["gone from the list", { organizations: [] }, true],
  ["refused", { loadRetryCount: 1, lastLoadError: "403 Forbidden" }, true],
  ["out of reach like everything", { loadRetryCount: 1, lastLoadError: "Network error" }, false],
])("an organisation that is %s", async (_what, reloaded, isLeft) => {
  vi.mocked(recoverFromInvalidOrganizationAccess).mockClear();
  const loadOrganizations = async () => {
    // The mark is set by a timer without a delay, so the reload must last long enough for it to
    // fire.
    await new Promise((resolve) => setTimeout(resolve, 5));
    expect(isMarked()).toBe(true);
    useOrganizationStore.setState(reloaded);
  };
  useOrganizationStore.setState({ loadOrganizations });
  const options = { markRecoveryInFlightDuringRefresh: true, recoverOnRefreshFailure: true };
  expect(await checkOrganizationBeforeManualReconnect(options)).toBe(isLeft);
  expect(recoverFromInvalidOrganizationAccess).toHaveBeenCalledTimes(isLeft ? 1 : 0);
  // a recovery takes the mark away when it ends
  expect(isMarked()).toBe(isLeft);
});

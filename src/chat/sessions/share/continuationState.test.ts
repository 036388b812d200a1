/*
 * Checks the phase of a hand-over and what either side can do in it, by one table. A row names the
 * fields that differ from a ready hand-over, the phase they lead to, and the commands for owner
 * and recipient, where null means there is nothing to do.
 */
import { expect, test } from "vitest";
import type { SessionContinuationDetail } from "#protocol/api/sessionShare.ts";
import { getContinuationCardAction, getContinuationCardPhase } from "./continuationState.ts";

/**
 * Holds just the fields that the phase is worked out from, hence the cast.
 */
const READY = {
  role: "recipient",
  status: "open",
  eligibility: { can_create: true },
  creation_status: "pending",
  transfer: { status: "ready", done: 0, total: 0 },
  context_status: "complete",
  resource_status: "complete",
} as unknown as SessionContinuationDetail;

/**
 * The rows are spread over `READY` one level deep, so `transfer` has to be given whole, with its
 * counts.
 */
const transfer = (status: string) => ({ transfer: { ...READY.transfer, status } }) as object;

test.each<[what: string, change: object, phase: string, owner: string | null, recipient: string | null]>([
  ["is ready", {}, "pending", "withdraw", "continue"],
  ["lacks its beginning", { context_status: "truncated" }, "truncated", "withdraw", "continue"],
  ["left files behind", { resource_status: "partial" }, "partial", "withdraw", "continue"],
  ["has nothing in it", { context_status: "empty" }, "empty", "withdraw", null],
  ["is on its way", transfer("preparing"), "sending", "withdraw", null],
  ["waits for a device", transfer("paused"), "createFailed", "sendAgain", "continue"],
  ["goes into a folder", transfer("restoring"), "creating", null, null],
  ["was taken on", { creation_status: "created" }, "created", null, "open"],
  ["was taken back", { status: "withdrawn" }, "invalid", null, null],
])("a handed-over task that %s", (_, change, phase, owner, recipient) => {
  const detail = { ...READY, ...change };
  expect(getContinuationCardPhase(detail, "loaded")).toBe(phase);
  // The role is passed separately, so the detail can stay the recipient's while the owner's
  // command is checked.
  expect(getContinuationCardAction(phase as never, "owner")).toBe(owner);
  expect(getContinuationCardAction(phase as never, "recipient")).toBe(recipient);
});

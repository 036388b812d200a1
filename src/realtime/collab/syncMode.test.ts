/*
 * Runs a table of inputs through `resolveCollabSyncMode` and compares the reason it gives for
 * saving the older way, where null stands for live collaboration.
 */
import { expect, it } from "vitest";
import { CollabCloseCode } from "../collabCloseCodes.ts";
import { CollabStatus } from "../collabStatus.ts";
import { type CollabSyncInput, resolveCollabSyncMode } from "./syncMode.ts";

const closed = { providerConfigured: true, status: CollabStatus.FORCE_CLOSED };

// Several rows meet two conditions at once and so fix the order of the checks: a closed document
// with collaboration disabled says flag_disabled, and a closed one that also timed out says
// force_closed. Five stuck attempts reach the limit and four do not; once the document is closed,
// even five count for nothing.
it.each<[string | null, CollabSyncInput]>([
  [null, { providerConfigured: true }],
  ["mine", { forcedLegacyReason: "mine", collabDisabled: true }],
  ["flag_disabled", { ...closed, collabDisabled: true }],
  ["module_not_migrated", { moduleMigrated: false, providerConfigured: true }],
  ["collab_unavailable", { shardingRequired: true }],
  ["sharding_unavailable", { providerConfigured: true, shardingRequired: true }],
  ["permission_denied", { ...closed, forceCloseCode: CollabCloseCode.PERMISSION_DENIED }],
  ["force_closed", { ...closed, forceCloseCode: CollabCloseCode.DOCUMENT_TOO_LARGE }],
  ["force_closed", { ...closed, disconnectTimedOut: true }],
  ["runtime_fallback", { providerConfigured: true, disconnectTimedOut: true }],
  ["stuck_connecting", { providerConfigured: true, watchdogTriggerCount: 5 }],
  [null, { providerConfigured: true, watchdogTriggerCount: 4 }],
  [null, { ...closed, watchdogTriggerCount: 5, forceCloseCode: CollabCloseCode.AUTH_FAILED }],
])("saves the older way for reason %s", (reason, input) => {
  expect(resolveCollabSyncMode(input)).toEqual(reason ? { mode: "legacy", reason } : { mode: "collab" });
});

import { CollabCloseCode, shouldFallbackToLegacySync } from "../collabCloseCodes.ts";
import { CollabStatus } from "../collabStatus.ts";

type CollabSyncReason =
  | "flag_disabled"
  | "module_not_migrated"
  | "collab_unavailable"
  | "sharding_unavailable"
  | "permission_denied"
  | "force_closed"
  | "runtime_fallback"
  | "stuck_connecting"
  | (string & {});

export interface CollabSyncInput {
  /** The caller's own reason against live collaboration. */
  forcedLegacyReason?: string | undefined;
  collabDisabled?: boolean | undefined;
  moduleMigrated?: boolean | undefined;
  providerConfigured?: boolean | undefined;
  shardingRequired?: boolean | undefined;
  shardingAvailable?: boolean | undefined;
  status?: CollabStatus | undefined;
  forceCloseCode?: number | undefined;
  disconnectTimedOut?: boolean | undefined;
  watchdogTriggerCount?: number | undefined;
}

export type CollabSyncMode = { mode: "collab" } | { mode: "legacy"; reason: CollabSyncReason };

/**
 * How often a connection may get stuck; above the count at which the host is asked to mend its network: that gets a
 * chance first.
 */
const STUCK_LIMIT = 5;

/** Whether a document is edited live or saved the older way, and why. */
export function resolveCollabSyncMode(input: CollabSyncInput): CollabSyncMode {
  const reason = legacyReason(input);
  return reason ? { mode: "legacy", reason } : { mode: "collab" };
}

function legacyReason(input: CollabSyncInput): CollabSyncReason | undefined {
  const { status = CollabStatus.INITIAL, forceCloseCode, disconnectTimedOut = false } = input;
  const isClosed = status === CollabStatus.FORCE_CLOSED;
  if (input.forcedLegacyReason) return input.forcedLegacyReason;
  if (input.collabDisabled) return "flag_disabled";
  if (input.moduleMigrated === false) return "module_not_migrated";
  if (!input.providerConfigured) return "collab_unavailable";
  if (input.shardingRequired && !input.shardingAvailable) return "sharding_unavailable";
  if (isClosed && forceCloseCode === CollabCloseCode.PERMISSION_DENIED) return "permission_denied";
  if (shouldFallbackToLegacySync(status, forceCloseCode, disconnectTimedOut))
    return isClosed ? "force_closed" : "runtime_fallback";
  if (!isClosed && (input.watchdogTriggerCount ?? 0) >= STUCK_LIMIT) return "stuck_connecting";
  return undefined;
}

import { APPROVAL_MODES, type ApprovalMode } from "./operations.ts";

/** How often a workspace's limit has gone below each mode, by its own settings or its organisation's. */
export type LoweredLimits = Partial<Record<ApprovalMode, number>>;

const isFreer = (mode: ApprovalMode, other: ApprovalMode) =>
  APPROVAL_MODES.indexOf(mode) > APPROVAL_MODES.indexOf(other);

export const withLowered = (known: LoweredLimits, from: ApprovalMode, to: ApprovalMode): LoweredLimits => ({
  ...known,
  ...Object.fromEntries(
    APPROVAL_MODES.filter((mode) => isFreer(mode, to) && !isFreer(mode, from)).map((mode) => [
      mode,
      (known[mode] ?? 0) + 1,
    ]),
  ),
});

/**
 * What is left of a choice. A limit that was lowered since has lowered it for good: a freer one, which somebody wants
 * for another conversation, doesn't bring it back.
 */
export const whatStands = (
  choice: ApprovalMode,
  then: LoweredLimits = {},
  now: LoweredLimits = {},
): ApprovalMode =>
  APPROVAL_MODES.findLast((mode) => !isFreer(mode, choice) && (then[mode] ?? 0) === (now[mode] ?? 0)) ??
  "always_ask";

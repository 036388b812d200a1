import type { Backend } from "../core/backend.ts";

/** What a plan may limit. */
export type Allowance = "members" | "documents" | "tables" | "groups" | "storage";

/** Refuses what would be more than the organisation's plan allows: `countAfterwards` is with what is being made. */
export function requireAllowance(
  _backend: Backend,
  _organizationId: string,
  _what: Allowance,
  _countAfterwards: number,
): void {
  // without plans, everything is allowed
}

import type { Allowances } from "#protocol/api/payment.ts";
import type { Backend } from "../core/backend.ts";
import { allowancesOf } from "./books/plans.ts";
import { billingFailure } from "./failures.ts";

export { allowancesOf };

const GIGABYTE = 1024 ** 3;

const LIMITS = {
  members: { name: "max_members", code: "ENTITLEMENT_MEMBER_LIMIT_EXCEEDED" },
  documents: { name: "max_documents", code: "ENTITLEMENT_DOCUMENT_LIMIT_EXCEEDED" },
  tables: { name: "max_tables", code: "ENTITLEMENT_TABLE_LIMIT_EXCEEDED" },
  groups: { name: "max_groups", code: "ENTITLEMENT_GROUP_LIMIT_EXCEEDED" },
  storage: { name: "storage_bytes", code: "ENTITLEMENT_STORAGE_LIMIT_EXCEEDED" },
} as const satisfies Record<string, { name: keyof Allowances; code: string }>;

/**
 * Refuses one more than the organisation's plan allows; of storage, bytes. Whatever was there before stays. The count is
 * asked only where somebody sells plans. Answers how much of the allowance is used then: 1 is all of it, null says that
 * there is no limit.
 */
export function requireAllowance(
  backend: Backend,
  organizationId: string,
  what: keyof typeof LIMITS,
  countAfterwards: () => number,
): number | null {
  if (backend.terms.plans.length === 0) return null;
  const { name, code } = LIMITS[what];
  const limit = allowancesOf(backend, organizationId)[name];
  if (limit === null) return null;
  const count = countAfterwards();
  if (count <= limit) return count / limit;
  throw billingFailure(code, {
    values: { limit: what === "storage" ? Math.round((limit / GIGABYTE) * 10) / 10 : limit },
  });
}

import { create } from "zustand";
import { MEMBER_BUDGET, type MemberUsageStatus } from "#protocol/api/billing.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { apiService } from "#src/services/api.ts";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";

type MemberLimitReason = "member_monthly_limit" | "member_daily_limit";

interface BillingState {
  /** The person's own budget in this organisation is used up. */
  memberLimit: { reason: MemberLimitReason; until: string } | null;
  /** Whether messages say how many credits they have cost. */
  showPerMessageCost: boolean;
  setMemberLimitReached(reached: false): void;
  setMemberLimitReached(reached: true, reason: MemberLimitReason, until: string): void;
  setShowPerMessageCost(show: boolean): void;
}

export const useBillingStore = create<BillingState>()((set) => ({
  memberLimit: null,
  showPerMessageCost: false,
  setMemberLimitReached: (reached: boolean, reason?: MemberLimitReason, until?: string) =>
    set({ memberLimit: reached ? { reason: reason!, until: until! } : null }),
  setShowPerMessageCost: (showPerMessageCost) => set({ showPerMessageCost }),
}));

registerStoreReset("billing", useBillingStore);
registerResetAction("billing", "reconnected", (organizationId) => refreshMemberLimitFlag(organizationId));

let timer: ReturnType<typeof setTimeout> | undefined;
/** A computer that sleeps loses the time of a longer one. */
const ASKS_AGAIN_MS = 600_000;

/** Asks whether the person may go on in this organisation. Without an answer, what was known holds. */
export async function refreshMemberLimitFlag(
  organizationId: string,
  isStillCurrent = () => accounts().organizationId() === organizationId,
): Promise<void> {
  const status = await apiService
    .call(MEMBER_BUDGET.MY_USAGE, { query: { organization_id: organizationId } })
    .catch(() => undefined);
  if (!status || !isStillCurrent()) return;
  const { setMemberLimitReached } = useBillingStore.getState();
  const limit = limitReached(status);
  clearTimeout(timer);
  if (!limit) return setMemberLimitReached(false);
  setMemberLimitReached(true, limit.reason, limit.until);
  const wait = Math.min(Math.max(0, Date.parse(limit.until) - Date.now()) + 1_000, ASKS_AGAIN_MS);
  timer = setTimeout(() => void refreshMemberLimitFlag(organizationId, isStillCurrent), wait);
}

/** The month's limit comes first, since it holds longer. One of 0 is none. */
export function limitReached(status: MemberUsageStatus): { reason: MemberLimitReason; until: string } | null {
  if (!status.policy_source) return null;
  const isUsedUp = (used: string, limit: string | null) => {
    const most = Number(limit ?? Infinity);
    return most > 0 && Number(used || "0") >= most;
  };
  if (isUsedUp(status.monthly_used, status.monthly_limit))
    return { reason: "member_monthly_limit", until: status.monthly_resets_at };
  return isUsedUp(status.daily_used, status.daily_limit)
    ? { reason: "member_daily_limit", until: status.daily_resets_at }
    : null;
}

import { useQuery } from "@tanstack/react-query";
import { MEMBERSHIP } from "#protocol/api/payment.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { apiService } from "#src/services/api.ts";
import { mayManageMembers } from "../members/rights.ts";

/** The keys of all that is known of plans and credits: what changes them marks all below "all" stale. */
export const membershipQueryKeys = {
  all: ["membership"],
  status: (organizationId: string | undefined) => ["membership", organizationId],
};
export const billingQueryKeys = {
  all: ["billing"],
  of: (organizationId: string, ...what: unknown[]) => ["billing", organizationId, ...what],
};

/** The organisation's plan, what is left of it, and what else it could have. */
export function useOrganizationMembership(organizationId: string | undefined) {
  const { mayBuy } = useBillingRights();
  return useQuery({
    // whoever loses the right to see amounts doesn't go on with those of before
    queryKey: [...membershipQueryKeys.status(organizationId), mayBuy],
    queryFn: () => apiService.call(MEMBERSHIP.OVERVIEW(organizationId!)),
    enabled: Boolean(organizationId),
    // agents use credits all the time
    refetchOnMount: "always",
  });
}

/** Owner and admins buy; the cash wallet, and what is paid from it by itself, is the owner's. */
export function useBillingRights(): { mayBuy: boolean; isOwner: boolean } {
  const role = useOrganizationStore((state) => state.currentUserRole);
  return { mayBuy: mayManageMembers(role), isOwner: role === "owner" };
}

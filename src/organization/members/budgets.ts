import { useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { type BudgetLimits, MEMBER_BUDGET, type MemberBudgetUse } from "#protocol/api/billing.ts";
import { ORGANIZATION_EVENT, type OrganizationRole } from "#protocol/api/organization.ts";
import { PAYMENT_EVENT } from "#protocol/api/payment.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { apiService } from "#src/services/api.ts";
import { inWords } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { limitReached } from "#src/chat/runtime/useBillingStore.ts";
import { mayActOn } from "./rights.ts";

/** A member's limits in credits; nothing is no limit. */
export interface Limits {
  monthly?: number | undefined;
  daily?: number | undefined;
}

/** What each member has used of their budget; for those who manage nobody only their own. */
export function useBudgets(organizationId: string): ReadonlyMap<string, MemberBudgetUse> {
  useEffect(() => {
    const readAgain = ({ organization_id }: { organization_id: string }) =>
      void readBudgetsAgain(organization_id);
    // somebody else who leads it may change them, and whoever joins has one
    const stops = [
      getGateway().on(PAYMENT_EVENT.CHANGED, readAgain),
      getGateway().on(ORGANIZATION_EVENT.MEMBERS_CHANGED, readAgain),
    ];
    return () => stops.forEach((stop) => stop());
  }, []);
  const { data } = useQuery({
    queryKey: keyOf(organizationId, "use"),
    queryFn: () =>
      apiService.call(MEMBER_BUDGET.USAGE_SUMMARY, { query: { organization_id: organizationId } }),
    select: byMember,
    refetchOnMount: "always",
  });
  return data ?? NOBODY;
}

const NOBODY: ReadonlyMap<string, MemberBudgetUse> = new Map();
const byMember = (all: MemberBudgetUse[]) => new Map(all.map((one) => [one.user_id, one]));

/** The budget of all who have none of their own, and whom none holds for. */
export function useCommonBudget(organizationId: string, isManager: boolean) {
  const query = { organization_id: organizationId };
  const policies = useQuery({
    queryKey: keyOf(organizationId, "policies"),
    queryFn: () => apiService.call(MEMBER_BUDGET.POLICIES, { query }),
    enabled: isManager,
  });
  const exempt = useQuery({
    queryKey: keyOf(organizationId, "exempt"),
    queryFn: () => apiService.call(MEMBER_BUDGET.EXEMPT_ROLES, { query }),
    enabled: isManager,
  });
  if (!policies.data || !exempt.data) return undefined;
  const common = policies.data.find(({ user_id }) => user_id === null);
  return {
    limits: limitsOf(common),
    ownLimits: (userId: string) => {
      const own = policies.data.find(({ user_id }) => user_id === userId);
      return own && limitsOf(own);
    },
    exemptRoles: exempt.data.exempt_roles,
  };
}

export type CommonBudget = NonNullable<ReturnType<typeof useCommonBudget>>;

function limitsOf(policy: BudgetLimits | undefined): Limits {
  const read = (limit: string | null | undefined) => (limit ? Number(limit) : undefined);
  return { monthly: read(policy?.monthly_limit), daily: read(policy?.daily_limit) };
}

/** Saves limits: nobody's are for everybody. */
export const saveLimits = (organizationId: string, userId: string | null, { monthly, daily }: Limits) =>
  change(organizationId, i18n.t("settings:memberBudget.errors.saveFailed"), () =>
    apiService.call(MEMBER_BUDGET.SAVE_POLICY, {
      method: "PUT",
      body: {
        organization_id: organizationId,
        user_id: userId,
        monthly_limit: monthly ? String(monthly) : null,
        daily_limit: daily ? String(daily) : null,
      },
    }),
  );

/** Takes away a member's own budget: from then on what holds for everybody holds for them, too. */
export const forgetOwnLimits = (organizationId: string, userId: string) =>
  change(organizationId, i18n.t("settings:memberBudget.errors.deleteFailed"), () =>
    apiService.call(MEMBER_BUDGET.DELETE_OF_MEMBER(organizationId, userId), { method: "DELETE" }),
  );

export const saveExemptRoles = (organizationId: string, exempt_roles: OrganizationRole[]) =>
  change(organizationId, i18n.t("settings:memberBudget.errors.saveFailed"), () =>
    apiService.call(MEMBER_BUDGET.SAVE_EXEMPT_ROLES, {
      method: "PATCH",
      body: { organization_id: organizationId, exempt_roles },
    }),
  );

/** A failure says in words what didn't work. */
async function change(organizationId: string, whatFailed: string, work: () => Promise<unknown>) {
  await inWords(work(), whatFailed);
  await readBudgetsAgain(organizationId);
}

/** Reads the budgets again, also after somebody got another role: it may have no limit. */
export const readBudgetsAgain = (organizationId: string) =>
  queryClient.invalidateQueries({ queryKey: keyOf(organizationId) });

const keyOf = (organizationId: string, ...rest: string[]) => ["member-budgets", organizationId, ...rest];

/** Whether somebody may set another one's limits: an owner everybody's, an admin those of people below them. */
export const mayLimit = (own: OrganizationRole | null, role: OrganizationRole): boolean =>
  own === "owner" || mayActOn(own, role);

export const isUsedUp = (budget: MemberBudgetUse): boolean =>
  !budget.is_exempt && limitReached(budget) !== null;

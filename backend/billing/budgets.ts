import { randomUUID } from "node:crypto";
import {
  BILLING_EVENT,
  type BudgetLimits,
  type BudgetSource,
  type MemberBudgetPolicy,
  type MemberBudgetUse,
  type MemberUsageStatus,
} from "#protocol/api/billing.ts";
import type { OrganizationRole } from "#protocol/api/organization.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";
import { partsOf, textOf } from "./amounts.ts";
import { dayAt } from "./calendar.ts";

interface BudgetRow {
  id: string;
  user_id: string | null;
  monthly_limit: number | null;
  daily_limit: number | null;
}

/** The roles that no budget holds for, until somebody says otherwise. */
const EXEMPT_AT_FIRST: OrganizationRole[] = ["owner"];

/** A member's limit, and what they have used of it. Amounts are millionths of credits. */
interface Budget {
  source: BudgetSource;
  monthlyLimit: number | null;
  dailyLimit: number | null;
  monthlyUsed: number;
  dailyUsed: number;
}

export function budgetOf(backend: Backend, organizationId: string, userId: string): Budget {
  const { db, now, sessions, terms } = backend;
  const { date, monthBegins } = dayAt(now(), terms.time_zone);
  const used = db.get<{ month: number; day: number }>`SELECT coalesce(sum(credits), 0) AS month,
      coalesce(sum(credits) FILTER (WHERE day = ${date}), 0) AS day
    FROM usage_days WHERE organization_id = ${organizationId} AND user_id = ${userId}
      AND day BETWEEN ${monthBegins} AND ${date} AND is_private = 0`!;
  const role = sessions.roleIn(organizationId, userId);
  const isExempt = !role || exemptRoles(backend, organizationId).includes(role);
  const policy = isExempt
    ? undefined
    : db.get<BudgetRow>`SELECT * FROM member_budgets WHERE organization_id = ${organizationId}
        AND (user_id = ${userId} OR user_id IS NULL) ORDER BY user_id IS NULL LIMIT 1`;
  return {
    source: policy ? (policy.user_id ? "member" : "default") : null,
    monthlyLimit: policy?.monthly_limit ?? null,
    dailyLimit: policy?.daily_limit ?? null,
    monthlyUsed: used.month,
    dailyUsed: used.day,
  };
}

/** Which limit somebody has reached; that of the month comes first, since it holds longer. */
export function reachedLimit(budget: Budget): "month" | "day" | undefined {
  const { monthlyLimit, dailyLimit, monthlyUsed, dailyUsed } = budget;
  if (monthlyLimit !== null && monthlyUsed >= monthlyLimit) return "month";
  return dailyLimit !== null && dailyUsed >= dailyLimit ? "day" : undefined;
}

export function statusOf(backend: Backend, organizationId: string, userId: string): MemberUsageStatus {
  const budget = budgetOf(backend, organizationId, userId);
  const { ends, monthEnds } = dayAt(backend.now(), backend.terms.time_zone);
  return {
    policy_source: budget.source,
    monthly_used: textOf(budget.monthlyUsed),
    monthly_limit: limitText(budget.monthlyLimit),
    monthly_resets_at: isoTime(monthEnds),
    daily_used: textOf(budget.dailyUsed),
    daily_limit: limitText(budget.dailyLimit),
    daily_resets_at: isoTime(ends),
  };
}

export function memberBudgets(
  backend: Backend,
  organizationId: string,
  userIds: string[],
): MemberBudgetUse[] {
  const exempt = exemptRoles(backend, organizationId);
  return userIds.map((userId) => ({
    user_id: userId,
    is_exempt: exempt.includes(backend.sessions.roleIn(organizationId, userId)!),
    ...statusOf(backend, organizationId, userId),
  }));
}

export function policiesOf({ db }: Backend, organizationId: string): MemberBudgetPolicy[] {
  return db.all<BudgetRow>`SELECT * FROM member_budgets WHERE organization_id = ${organizationId}
    ORDER BY user_id IS NOT NULL, user_id`.map(policyOf);
}

/** Takes the place of what held for the same person, or for everybody. */
export function savePolicy(
  { db }: Backend,
  organizationId: string,
  limits: BudgetLimits,
): MemberBudgetPolicy {
  const { user_id, monthly_limit, daily_limit } = limits;
  return policyOf(
    db.get<BudgetRow>`INSERT INTO member_budgets (id, organization_id, user_id, monthly_limit, daily_limit)
      VALUES (${randomUUID()}, ${organizationId}, ${user_id}, ${monthly_limit && partsOf(monthly_limit)},
        ${daily_limit && partsOf(daily_limit)})
      ON CONFLICT (organization_id, coalesce(user_id, '')) DO UPDATE
        SET monthly_limit = excluded.monthly_limit, daily_limit = excluded.daily_limit
      RETURNING *`!,
  );
}

export function exemptRoles({ db }: Backend, organizationId: string): OrganizationRole[] {
  const row = db.get<{ roles: string }>`SELECT roles FROM budget_exemptions
    WHERE organization_id = ${organizationId}`;
  return row ? JSON.parse(row.roles) : EXEMPT_AT_FIRST;
}

export function saveExemptRoles({ db }: Backend, organizationId: string, roles: OrganizationRole[]): void {
  db.run`INSERT INTO budget_exemptions (organization_id, roles) VALUES (${organizationId}, ${JSON.stringify(roles)})
    ON CONFLICT DO UPDATE SET roles = excluded.roles`;
}

/** Has a person's windows ask anew whether they may go on. */
export function tellLimit({ events }: Backend, organizationId: string, userIds: Iterable<string>): void {
  for (const userId of userIds)
    events.publish({
      type: BILLING_EVENT.MEMBER_LIMIT,
      payload: { organization_id: organizationId },
      audience: { userId },
      organizationId,
      isPassing: true,
    });
}

const policyOf = ({ id, user_id, monthly_limit, daily_limit }: BudgetRow): MemberBudgetPolicy => ({
  id,
  user_id,
  monthly_limit: limitText(monthly_limit),
  daily_limit: limitText(daily_limit),
});

const limitText = (limit: number | null) => (limit === null ? null : textOf(limit));

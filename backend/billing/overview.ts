import type { MembershipOverview, MembershipRecord, PlanOffer, PlanRecord } from "#protocol/api/payment.ts";
import type { Backend } from "../core/backend.ts";
import { textIn } from "../core/failure.ts";
import { DAY, isoTime } from "../core/time.ts";
import { fenOf, partsOf, textOf, yuanOf } from "./amounts.ts";
import { creditsLeft } from "./books/holds.ts";
import { balanceOf } from "./books/ledger.ts";
import {
  allowancesOf,
  bringUpToDate,
  daysLeft,
  extensionsOf,
  freePlan,
  GRACE,
  type Membership,
  membershipOf,
  type Plan,
  sellsCredits,
} from "./books/plans.ts";
import type { OrderRow } from "./orders/orders.ts";
import { orderRecordOf } from "./orders/records.ts";

interface Reader {
  organizationId: string;
  /** Whether the reader sees amounts, as owner and admins do. */
  seesAmounts: boolean;
  language: string;
  openOrder: OrderRow | undefined;
}

/** All that the page about an organisation's plan shows. */
export function overviewOf(
  backend: Backend,
  { organizationId, seesAmounts, language, openOrder }: Reader,
): MembershipOverview {
  const { now, terms } = backend;
  bringUpToDate(backend, organizationId);
  const membership = membershipOf(backend, organizationId);
  const next = membership?.next_plan;
  const canBuy = Boolean(terms.payments);
  return {
    membership: membershipRecordOf(membership, freePlan(terms), now()),
    // after the end nothing follows by itself
    scheduled_change:
      next && membership.ends_at > now()
        ? { target_tier: tierOf(next), effective_at: isoTime(membership.ends_at) }
        : null,
    has_credits: !sellsCredits(terms) || creditsLeft(backend, organizationId) > 0,
    ...(seesAmounts && amountsOf(backend, organizationId)),
    allowances: allowancesOf(backend, organizationId),
    extensions: extensionsOf(backend, organizationId).map(({ id, extension, ends_at, auto_renew }) => ({
      id,
      name: extension.name,
      adds: extension.adds,
      end_date: isoTime(ends_at),
      auto_renew: Boolean(auto_renew),
    })),
    offers: offersFor(terms.plans, membership, now()).map((offer) => ({
      ...offer,
      button: {
        label: textIn(language, ACTIONS[offer.action]),
        disabled: offer.current || (!canBuy && (offer.action === "new" || offer.action === "upgrade")),
      },
    })),
    payments: { methods: terms.payments?.methods ?? [] },
    open_order: seesAmounts && openOrder ? orderRecordOf(backend, openOrder) : null,
    auto_renew: Boolean(membership?.auto_renew),
    ...(terms.contact && { contact: terms.contact }),
    ...(terms.website && { website: terms.website }),
  };
}

const ACTIONS: Record<PlanOffer["action"], { zh: string; en: string }> = {
  new: { zh: "购买", en: "Buy" },
  upgrade: { zh: "升级", en: "Upgrade" },
  downgrade: { zh: "下周期降级", en: "Downgrade next period" },
  switch: { zh: "切换", en: "Switch" },
};

/** What an organisation can do with each plan. After its own has expired it buys one anew. */
function offersFor(
  plans: Plan[],
  membership: Pick<Membership, "plan" | "ends_at"> | undefined,
  now: number,
): Omit<PlanOffer, "button">[] {
  const paid = membership && membership.ends_at > now ? membership.plan : undefined;
  const price = paid ? fenOf(paid.monthly_price) : 0;
  return plans.map((plan) => {
    const difference = fenOf(plan.monthly_price) - price;
    const dearer = paid ? "upgrade" : "new";
    const action = difference > 0 ? dearer : difference < 0 ? "downgrade" : "switch";
    const current = paid ? plan.id === paid.id : fenOf(plan.monthly_price) === 0;
    return { ...planRecordOf(plan), current, action };
  });
}

export function planRecordOf(plan: Plan): PlanRecord {
  const { id, name, tier_type, monthly_price, recommended, included_credits } = plan;
  const { max_members, storage_bytes, max_documents, max_tables, max_groups } = plan;
  const limits = { max_members, storage_bytes, max_documents, max_tables, max_groups };
  return {
    id,
    name,
    tier_type,
    monthly_price: yuanOf(fenOf(monthly_price)),
    recommended,
    entitlements: { included_credits: textOf(partsOf(included_credits)), ...limits },
  };
}

function membershipRecordOf(
  membership: Membership | undefined,
  free: Plan | undefined,
  now: number,
): MembershipRecord {
  if (!membership)
    return {
      lifecycle_state: "free",
      tier: free ? tierOf(free) : null,
      billing_cycle: "monthly",
      is_expired: false,
      in_grace_period: false,
    };
  const { id, plan, begun_at, ends_at } = membership;
  const graceLeft = ends_at + GRACE - now;
  const isExpired = ends_at <= now;
  return {
    membership_id: id,
    lifecycle_state: isExpired ? "expired" : "active",
    tier: tierOf(plan),
    start_date: isoTime(begun_at),
    end_date: isoTime(ends_at),
    days_until_expiry: daysLeft(membership, now),
    billing_cycle: "monthly",
    is_expired: isExpired,
    in_grace_period: isExpired && graceLeft > 0,
    ...(isExpired && { grace_days_remaining: Math.max(0, Math.ceil(graceLeft / DAY)) }),
  };
}

function getsFreeCredits(backend: Backend, organizationId: string): boolean {
  const free = freePlan(backend.terms);
  return Boolean(free && partsOf(free.included_credits) > 0 && !membershipOf(backend, organizationId));
}

const tierOf = ({ id, name, tier_type, monthly_price }: Plan) => ({
  id,
  name,
  tier_type,
  price: yuanOf(fenOf(monthly_price)),
});

function amountsOf(
  backend: Backend,
  organizationId: string,
): Required<Pick<MembershipOverview, "credits" | "wallet">> {
  const { db } = backend;
  const lots = db.get<{ included: number; plan: number; bought: number }>`SELECT
      coalesce(sum(amount - taken_back) FILTER (WHERE source = 'plan' AND ends_at > ${backend.now()}), 0) AS included,
      coalesce(sum(rest) FILTER (WHERE source = 'plan'), 0) AS plan,
      coalesce(sum(rest) FILTER (WHERE source <> 'plan'), 0) AS bought
    FROM credit_lots WHERE organization_id = ${organizationId}`!;
  const holds = db.get<{ held: number; spent: number }>`SELECT coalesce(sum(held), 0) AS held,
      coalesce(sum(spent), 0) AS spent
    FROM credit_holds WHERE organization_id = ${organizationId}`!;
  const remaining = Math.max(0, lots.plan - holds.spent);
  const reserved = reservedOf(lots, holds);
  return {
    credits: {
      included: textOf(lots.included),
      consumed: textOf(lots.included - remaining),
      remaining: textOf(remaining),
      are_elsewhere: lots.included === 0 && getsFreeCredits(backend, organizationId),
    },
    wallet: {
      available_credits_precise: textOf(lots.bought - reserved),
      credits_frozen_precise: textOf(reserved),
      available_cny: yuanOf(balanceOf(backend, organizationId, "cash")),
    },
  };
}

/**
 * What agents at work hold and use of the credits that were bought. The plan's come first, and what isn't there can't
 * be held: the run that held the last ones may end after another that has used them.
 */
export function reservedOf(
  { plan, bought }: { plan: number; bought: number },
  { held, spent }: { held: number; spent: number },
): number {
  return Math.max(0, spent - plan, Math.min(held - plan, bought));
}

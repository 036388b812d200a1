import type { OrderType } from "#protocol/api/payment.ts";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../../core/backend.ts";
import type { Terms } from "../../core/terms.ts";
import { DAY } from "../../core/time.ts";
import { fenOf, partsOf } from "../amounts.ts";
import { addMonths } from "../calendar.ts";
import { addLot, takeBackLots } from "../books/lots.ts";
import {
  beginOfPeriod,
  beginPlan,
  daysLeft,
  type Extension,
  type Membership,
  membershipOf,
  type Plan,
} from "../books/plans.ts";

/** What somebody buys, as it was offered to them. */
export type Goods =
  | { type: "membership"; plan: Plan; from?: PlanBefore }
  | { type: "credits"; pack: Terms["credit_packages"][number] }
  | { type: "billing_addon" | "storage_package"; extension: Extension }
  | { type: "cash_wallet" };

/** An upgrade holds for the period in which it was offered. */
interface PlanBefore {
  id: string;
  periods: number;
  plan: Plan;
  /** The credits that come in addition for the days that are left, in millionths. */
  credits: number;
}

/** An upgrade for the difference of the days that are left, rounded down. */
export function upgradeOf(membership: Membership, plan: Plan, now: number, timeZone: string) {
  const all = Math.round((membership.ends_at - beginOfPeriod(membership, timeZone)) / DAY);
  const days = Math.min(all, daysLeft(membership, now));
  const part = (more: number) => Math.max(0, Math.floor((more * days) / all));
  const { id, periods, plan: before } = membership;
  const credits = part(Number(plan.included_credits) - Number(before.included_credits)) * 1_000_000;
  const goods: Goods = { type: "membership", plan, from: { id, periods, plan: before, credits } };
  return { goods, days, amount: part(fenOf(plan.monthly_price) - fenOf(before.monthly_price)) };
}

/** The same thing ordered again has the same name. */
export function nameOf(goods: Goods): string {
  switch (goods.type) {
    case "membership":
      return `${goods.plan.id} ${goods.from?.id ?? ""} ${goods.from?.periods ?? ""}`;
    case "credits":
      return goods.pack.id;
    case "cash_wallet":
      return "";
    default:
      return goods.extension.id;
  }
}

export function titleOf(goods: Goods): string {
  switch (goods.type) {
    case "membership":
      return goods.plan.name;
    case "credits":
      return goods.pack.name;
    case "cash_wallet":
      return "";
    default:
      return goods.extension.name;
  }
}

/** Whether an extension adds this alone. What an installation doesn't name, its terms have as null. */
const addsOnly = ({ adds }: Pick<Extension, "adds">, wanted: keyof Extension["adds"]): boolean =>
  Object.entries(adds).every(([name, more]) => name === wanted || !more);

export const typeOf = (extension: Extension): Extract<OrderType, "billing_addon" | "storage_package"> =>
  addsOnly(extension, "storage_bytes") ? "storage_package" : "billing_addon";

/** Whether an extension makes room for others, which a personal account has no use for. */
export const isForTeams = (extension: Extension): boolean => addsOnly(extension, "max_members");

interface Bought {
  organizationId: string;
  orderNo: string;
  goods: Goods;
}

/**
 * Gives an organisation what it has paid for, but for money, which the caller books. False when it no longer can be: the
 * plan is another one by now, or the organisation has gone.
 */
export function grant(backend: Backend, { organizationId, orderNo, goods }: Bought): boolean {
  const { db, now, terms } = backend;
  if (!db.get`SELECT 1 FROM organizations WHERE id = ${organizationId}`) return false;
  switch (goods.type) {
    case "cash_wallet":
      return true;

    case "credits": {
      const { name: description, credits } = goods.pack;
      const amount = partsOf(credits);
      addLot(backend, { type: "recharge", organizationId, amount, cause: orderNo, description, orderNo });
      return true;
    }

    case "membership": {
      const { plan, from } = goods;
      const membership = membershipOf(backend, organizationId);
      const isActive = membership && membership.ends_at > now();
      if (!from) {
        if (isActive) return false;
        beginPlan(backend, organizationId, plan, orderNo);
        return true;
      }
      const isAsBefore =
        isActive &&
        membership.id === from.id &&
        membership.periods === from.periods &&
        membership.plan.id === from.plan.id;
      if (!isAsBefore) return false;
      db.run`UPDATE memberships SET plan = ${JSON.stringify(plan)}, next_plan = NULL
        WHERE organization_id = ${organizationId}`;
      addLot(backend, {
        type: "grant",
        organizationId,
        amount: from.credits,
        cause: orderNo,
        description: plan.name,
        endsAt: membership.ends_at,
        orderNo,
      });
      return true;
    }

    default: {
      const { extension } = goods;
      const ends = addMonths(now(), extension.months, terms.time_zone);
      db.run`INSERT INTO held_extensions (id, organization_id, extension, begun_at, periods, ends_at, auto_renew,
          order_no)
        VALUES (${newId(now())}, ${organizationId}, ${JSON.stringify(extension)}, ${now()}, 1, ${ends}, 0,
          ${orderNo})`;
      return true;
    }
  }
}

/** Money went back, by its share of the order's amount. Plans and extensions end when it was all of it. */
export function takeBack(
  backend: Backend,
  { organizationId, orderNo, goods }: Bought,
  refund: { cause: string; share: number; isAll: boolean },
): void {
  const { db, now } = backend;
  takeBackLots(backend, { orderNo, description: titleOf(goods), ...refund });
  if (!refund.isAll) return;
  if (goods.type === "membership")
    takeBackPlan(backend, organizationId, goods.from ?? { id: orderNo, periods: 1 });
  // later periods were paid from the wallet
  db.run`UPDATE held_extensions SET ends_at = min(ends_at, ${now()}), auto_renew = 0
    WHERE order_no = ${orderNo} AND periods = 1`;
}

/**
 * An organisation has what the last order of its period has bought, of those that weren't refunded, in whichever order
 * that happened. Without one it has the plan with which the period began, if that was renewed and not ordered.
 */
function takeBackPlan(
  backend: Backend,
  organizationId: string,
  { id, periods }: Pick<PlanBefore, "id" | "periods">,
): void {
  const { db } = backend;
  const membership = membershipOf(backend, organizationId);
  if (membership?.id !== id || membership.periods !== periods) return;
  const ordered = db.all<{
    order_no: string;
    goods: string;
    amount: number;
    is_refunded: number;
  }>`SELECT order_no, goods, amount, amount <=
      (SELECT coalesce(sum(amount), 0) FROM refunds WHERE order_no = orders.order_no AND status = 'refunded')
      AS is_refunded FROM orders
    WHERE organization_id = ${organizationId} AND order_type = 'membership' AND benefit_status = 'granted'
    ORDER BY paid_at, id`
    .map((order) => ({ ...order, ...(JSON.parse(order.goods) as Goods & { type: "membership" }) }))
    .filter(({ order_no, from }) => (from ? from.id === id && from.periods === periods : order_no === id));
  // an upgrade that cost nothing, as on the last day, goes with what it was made from
  const isPaid = (index: number): boolean => {
    const order = ordered[index];
    return order?.amount === 0 ? isPaid(index - 1) : !order?.is_refunded;
  };
  const left = ordered.findLast((_, index) => isPaid(index))?.plan ?? ordered[0]?.from?.plan;
  if (left)
    db.run`UPDATE memberships SET plan = ${JSON.stringify(left)} WHERE organization_id = ${organizationId}`;
  else db.run`DELETE FROM memberships WHERE organization_id = ${organizationId}`;
}

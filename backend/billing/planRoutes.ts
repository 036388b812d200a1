/*
 * Registers the HTTP routes through which an organization's plan is shown, bought and changed. A
 * first purchase becomes an order at once, while a change takes two steps: a preview answers with
 * a quote token, and the confirming request hands that token back to be checked against the plan
 * and membership of that moment. An upgrade then becomes an order to be paid, and a downgrade is
 * noted in the membership row for later. Both previews and both confirmations go through the same
 * pair of helpers, quote and agreed, so what one writes into a ticket the other must compare.
 */
import type { Context } from "hono";
import { z } from "zod";
import { MEMBERSHIP, type PlanQuote } from "#protocol/api/payment.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, languageOf, readBody, route } from "../core/http.ts";
import { isoTime, MINUTE } from "../core/time.ts";
import { admit } from "../organizations/rights.ts";
import { fenOf, yuanOf } from "./amounts.ts";
import { tellChange } from "./books/changes.ts";
import { bringUpToDate, daysLeft, type Membership, membershipOf } from "./books/plans.ts";
import { billingFailure } from "./failures.ts";
import { type Goods, upgradeOf } from "./orders/goods.ts";
import type { Orders } from "./orders/orders.ts";
import { orderRecordOf } from "./orders/records.ts";
import { overviewOf, planRecordOf } from "./overview.ts";
import { buyer, method } from "./orderRoutes.ts";

/**
 * Counted from the moment of the preview; the ticket is given this end when quote creates it.
 */
const QUOTES_HOLD = 10 * MINUTE;

const requests = {
  update: z.object({ auto_renew: z.boolean() }),
  order: z.object({ tier_id: z.string(), payment_method: method }),
  preview: z.object({ target_tier_id: z.string() }),
  change: z.object({ target_tier_id: z.string(), quote_token: z.string(), payment_method: method }),
};

/** What somebody has agreed to pay, or to have from the next period on. */
interface Quote {
  organizationId: string;
  /** The membership and its period, for which it holds. */
  membership: [id: string, periods: number, planId: string];
  planId: string;
  /**
   * The plan's monthly price as text, just as the terms had it; agreed compares it with the
   * present text, so any change of price ends the quote.
   */
  price: string;
  /**
   * Present for an upgrade only, with the amount in fen. Its absence marks the quote of a
   * downgrade, and the confirming routes tell the two kinds apart by it.
   */
  upgrade?: { goods: Goods; amount: number };
}

/** Plans, as whoever runs the installation offers them. */
export function planRoutes(backend: Backend, orders: Orders): void {
  const { api, db, now, terms, tickets } = backend;

  api.get(MEMBERSHIP.TIERS, (c) => {
    backend.sessions.signedIn(c.req);
    return answer<typeof MEMBERSHIP.TIERS>(c, terms.plans.map(planRecordOf));
  });

  api.get(route(MEMBERSHIP.OVERVIEW, "id"), (c) => {
    const { id, role } = admit(backend, c);
    // Any role that admit lets in may look, but amounts are shown to owner and admins only.
    return answer<typeof MEMBERSHIP.OVERVIEW>(c, overview(c, id, role === "owner" || role === "admin"));
  });

  api.patch(route(MEMBERSHIP.UPDATE, "id"), async (c) => {
    const { auto_renew } = await readBody(c, requests.update);
    const { id } = admit(backend, c, "owner");
    // The column is an INTEGER in a STRICT table, so true is stored as 1 and false as 0. Without a
    // membership row this changes nothing, and the overview is answered all the same.
    db.run`UPDATE memberships SET auto_renew = ${Number(auto_renew)} WHERE organization_id = ${id}`;
    tellChange(backend, id);
    return answer<typeof MEMBERSHIP.UPDATE>(c, overview(c, id));
  });

  // Both paths order a plan in the same way, so they share one handler.
  for (const path of [MEMBERSHIP.PAYMENT_ORDERS, MEMBERSHIP.ORGANIZATION_PURCHASE])
    api.post(route(path, "id"), async (c) => {
      const { tier_id, payment_method } = await readBody(c, requests.order);
      const who = buyer(backend, c, payment_method);
      // Has to come before membershipOf, as the check below relies on the end of the current
      // period.
      bringUpToDate(backend, who.organizationId);
      const plan = planCalled(tier_id);
      const membership = membershipOf(backend, who.organizationId);
      // A plan that costs nothing can't be ordered, nor can any plan while a membership runs: that
      // is what upgrade and downgrade are for. A membership that ends exactly now counts as over,
      // as it does in runningPlan.
      if (fenOf(plan.monthly_price) === 0 || (membership && membership.ends_at > now()))
        throw billingFailure("PLAN_CHANGE_UNAVAILABLE");
      const goods: Goods = { type: "membership", plan };
      const order = await orders.create({ ...who, goods, amount: fenOf(plan.monthly_price) });
      return answer<typeof path>(c, orderRecordOf(backend, order));
    });

  api.post(route(MEMBERSHIP.ORGANIZATION_UPGRADE_PREVIEW, "id"), async (c) => {
    const { target_tier_id } = await readBody(c, requests.preview);
    const { id } = admit(backend, c, "admin");
    const [membership, plan] = [runningPlan(id), planCalled(target_tier_id)];
    // Compared as numbers in fen, because as text "99" would come after "199". An equal price is
    // refused here and accepted by the downgrade preview, so each target fits exactly one of the
    // two.
    if (fenOf(plan.monthly_price) <= fenOf(membership.plan.monthly_price))
      throw billingFailure("PLAN_CHANGE_UNAVAILABLE");
    const { goods, amount } = upgradeOf(membership, plan, now(), terms.time_zone);
    return answer<typeof MEMBERSHIP.ORGANIZATION_UPGRADE_PREVIEW>(
      c,
      quote(id, membership, { planId: plan.id, price: plan.monthly_price, upgrade: { goods, amount } }),
    );
  });

  api.post(route(MEMBERSHIP.ORGANIZATION_UPGRADE, "id"), async (c) => {
    const { quote_token, target_tier_id, payment_method } = await readBody(c, requests.change);
    const who = buyer(backend, c, payment_method);
    // The amount to pay comes from the quote and isn't worked out again, so the buyer pays what
    // the preview showed even if some minutes have passed.
    const { upgrade } = agreed(who.organizationId, target_tier_id, quote_token);
    // A token from the downgrade preview passes agreed as well, but it holds no goods or amount to
    // make an order of.
    if (!upgrade) throw billingFailure("QUOTE_OUTDATED");
    const order = await orders.create({ ...who, ...upgrade });
    return answer<typeof MEMBERSHIP.ORGANIZATION_UPGRADE>(c, orderRecordOf(backend, order));
  });

  api.post(route(MEMBERSHIP.DOWNGRADE_PREVIEW, "id"), async (c) => {
    const { target_tier_id } = await readBody(c, requests.preview);
    const { id } = admit(backend, c, "admin");
    const [membership, plan] = [runningPlan(id), planCalled(target_tier_id)];
    // An equal price has to pass, since choosing the current plan again is how a planned change is
    // taken back.
    if (fenOf(plan.monthly_price) > fenOf(membership.plan.monthly_price))
      throw billingFailure("PLAN_CHANGE_UNAVAILABLE");
    return answer<typeof MEMBERSHIP.DOWNGRADE_PREVIEW>(
      c,
      quote(id, membership, { planId: plan.id, price: plan.monthly_price }),
    );
  });

  api.post(route(MEMBERSHIP.DOWNGRADE, "id"), async (c) => {
    const { quote_token, target_tier_id } = await readBody(c, requests.change);
    const { id } = admit(backend, c, "admin");
    // Besides checking the quote, agreed makes sure that a membership is running; the non-null
    // membershipOf below depends on that.
    const { planId, upgrade } = agreed(id, target_tier_id, quote_token);
    // A quote for an upgrade has to be paid for, so it can't be used up here without an order.
    if (upgrade) throw billingFailure("QUOTE_OUTDATED");
    // whoever chooses the plan that they have takes an earlier change back
    const next = planId === membershipOf(backend, id)!.plan.id ? null : JSON.stringify(planCalled(planId));
    // Only the next plan is written, and the current one stays in force. The whole plan is stored
    // as JSON rather than its id, so later changes to the terms don't reach it; null clears a
    // change planned before.
    db.run`UPDATE memberships SET next_plan = ${next} WHERE organization_id = ${id}`;
    tellChange(backend, id);
    return answer<typeof MEMBERSHIP.DOWNGRADE>(c, overview(c, id));
  });

  // The handlers above may name this const ahead of its line because they run on requests, after
  // planRoutes has set it. Amounts are shown by default, which suits the routes that have already
  // asked for owner or admin.
  const overview = (c: Context, organizationId: string, seesAmounts = true) =>
    overviewOf(backend, {
      organizationId,
      seesAmounts,
      language: languageOf(c),
      openOrder: orders.openOrderOf(organizationId),
    });

  function planCalled(id: string) {
    const plan = terms.plans.find((one) => one.id === id);
    if (!plan) throw failure("NOT_FOUND");
    return plan;
  }

  // Brings the membership up to date before reading it, then refuses if there is none or if its
  // end has been reached. Callers can therefore rely on a period that still has time left.
  function runningPlan(organizationId: string): Membership {
    bringUpToDate(backend, organizationId);
    const membership = membershipOf(backend, organizationId);
    if (!membership || membership.ends_at <= now()) throw billingFailure("PLAN_CHANGE_UNAVAILABLE");
    return membership;
  }

  // Puts the offer into a ticket together with the organization and the membership's place, and
  // describes its effect. An upgrade shows its amount and takes effect now; a downgrade shows an
  // amount of 0 and takes effect when the current period ends.
  function quote(
    organizationId: string,
    membership: Membership,
    offer: Pick<Quote, "planId" | "price" | "upgrade">,
  ): PlanQuote {
    const of: Quote = { organizationId, membership: placeOf(membership), ...offer };
    return {
      quote_token: tickets.give("plan quote", of, now() + QUOTES_HOLD),
      amount: yuanOf(offer.upgrade?.amount ?? 0),
      impact: {
        remaining_days: daysLeft(membership, now()),
        effective_at: isoTime(offer.upgrade ? now() : membership.ends_at),
      },
    };
  }

  /** What was quoted, if plan and price are still the same. */
  function agreed(organizationId: string, planId: string, token: string): Quote {
    const quoted = tickets.read<Quote>("plan quote", token);
    // Looked up without planCalled, so that a plan no longer offered makes the quote outdated
    // instead of not found: its price is then undefined and equals no quoted one.
    const plan = terms.plans.find((one) => one.id === planId);
    // A token that yields nothing fails at the first comparison. The membership comes last because
    // runningPlan can throw a failure of its own, and it is asked only when everything else
    // matches.
    const holds =
      quoted?.organizationId === organizationId &&
      quoted.planId === planId &&
      quoted.price === plan?.monthly_price &&
      String(quoted.membership) === String(placeOf(runningPlan(organizationId)));
    if (!holds) throw billingFailure("QUOTE_OUTDATED");
    return quoted;
  }
}

/**
 * Names one period of one membership on one plan. As text, ["m1", 3, "pro"] becomes "m1,3,pro";
 * once periods is 4 or the plan is another, the texts differ and a quote made before no longer
 * holds.
 */
const placeOf = ({ id, periods, plan }: Membership): Quote["membership"] => [id, periods, plan.id];

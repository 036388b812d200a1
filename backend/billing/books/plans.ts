import type { Allowances, CashMove } from "#protocol/api/payment.ts";
import type { Backend } from "../../core/backend.ts";
import type { Terms } from "../../core/terms.ts";
import { DAY } from "../../core/time.ts";
import { notify } from "../../notifications/notify.ts";
import { fenOf, partsOf, yuanOf } from "../amounts.ts";
import { addMonths, dayAt } from "../calendar.ts";
import { tellChange } from "./changes.ts";
import { endHoldsOf } from "./holds.ts";
import { balanceOf, book } from "./ledger.ts";
import { addLot, endLots, hasEndedLots } from "./lots.ts";
import { isKnownPrice, type OwnPayment } from "./prices.ts";

export type Plan = Terms["plans"][number];
export type Extension = Terms["extensions"][number];

/** How long all stays as it was when nobody has renewed a plan. */
export const GRACE = 7 * DAY;

interface MembershipRow {
  organization_id: string;
  id: string;
  plan: string;
  next_plan: string | null;
  begun_at: number;
  periods: number;
  ends_at: number;
  auto_renew: number;
}

/** A plan that an organisation has paid for. */
export interface Membership extends Omit<MembershipRow, "plan" | "next_plan"> {
  plan: Plan;
  next_plan: Plan | null;
}

interface ExtensionRow {
  id: string;
  organization_id: string;
  extension: string;
  begun_at: number;
  periods: number;
  ends_at: number;
  auto_renew: number;
}

/** Whether credits are worth anything here: where there are none to be had, models are for everybody. */
export const sellsCredits = ({ plans, credit_packages }: Terms): boolean =>
  plans.length + credit_packages.length > 0;

export const freePlan = ({ plans }: Terms): Plan | undefined =>
  plans.find(({ monthly_price }) => fenOf(monthly_price) === 0);

/**
 * Does what has fallen due since somebody last asked: renews or ends plans and extensions, gives a new period its
 * credits, and takes those of the last one.
 */
export function bringUpToDate(backend: Backend, organizationId: string): void {
  const { db, now, terms } = backend;
  db.transaction(() => {
    renewPlan(backend, organizationId);
    renewExtensions(backend, organizationId);
    if (hasEndedLots(backend, organizationId)) {
      // what was used of them counts first
      endHoldsOf(backend, organizationId);
      endLots(backend, organizationId);
    }
    const free = freePlan(terms);
    const membership = membershipOf(backend, organizationId);
    if (!free || (membership && membership.ends_at + GRACE > now())) return;
    const { monthBegins, monthEnds } = dayAt(now(), terms.time_zone);
    addLot(backend, {
      type: "grant",
      organizationId,
      amount: partsOf(free.included_credits),
      cause: `${whoseFreeCredits(backend, organizationId)}/${monthBegins}`,
      description: free.name,
      endsAt: monthEnds,
    });
  });
}

/**
 * Free credits come once a month for each person's own account, and once for all the organisations that they own: the
 * first that is at work gets them. Else whoever makes ten organisations had ten times as many.
 */
function whoseFreeCredits({ db }: Pick<Backend, "db">, organizationId: string): string {
  const team = db.get<{ owner_id: string }>`SELECT owner_id FROM organizations
    WHERE id = ${organizationId} AND type = 'team'`;
  return team?.owner_id ?? organizationId;
}

/** An organisation's plan, also one that has expired. */
export function membershipOf({ db }: Pick<Backend, "db">, organizationId: string): Membership | undefined {
  const row = db.get<MembershipRow>`SELECT * FROM memberships WHERE organization_id = ${organizationId}`;
  return row && { ...row, plan: JSON.parse(row.plan), next_plan: row.next_plan && JSON.parse(row.next_plan) };
}

/** The first period begins now, with its credits. The membership bears its order's number. */
export function beginPlan(backend: Backend, organizationId: string, plan: Plan, orderNo: string): void {
  const { db, now, terms } = backend;
  const ends = addMonths(now(), 1, terms.time_zone);
  db.run`INSERT INTO memberships (organization_id, id, plan, begun_at, periods, ends_at, auto_renew)
    VALUES (${organizationId}, ${orderNo}, ${JSON.stringify(plan)}, ${now()}, 1, ${ends}, 0)
    ON CONFLICT (organization_id) DO UPDATE SET id = excluded.id, plan = excluded.plan, next_plan = NULL,
      begun_at = excluded.begun_at, periods = 1, ends_at = excluded.ends_at`;
  grantPeriod(backend, membershipOf(backend, organizationId)!, orderNo);
}

function grantPeriod(backend: Backend, membership: Membership, orderNo?: string): void {
  const { organization_id: organizationId, id, periods, plan, ends_at: endsAt } = membership;
  addLot(backend, {
    type: "grant",
    organizationId,
    amount: partsOf(plan.included_credits),
    cause: `${id}/${periods}`,
    description: plan.name,
    endsAt,
    orderNo,
  });
}

function renewPlan(backend: Backend, organizationId: string): void {
  const { db, now, terms } = backend;
  const membership = membershipOf(backend, organizationId);
  if (!membership || membership.ends_at > now()) return;
  const { ends_at, periods, begun_at, auto_renew, next_plan } = membership;
  const isLapsed = ends_at + GRACE <= now();
  const isGivenUp = next_plan !== null && fenOf(next_plan.monthly_price) === 0;
  // nobody owes anything for it: from now on the organisation lives by the free plan, as after a planned change
  if (isGivenUp || (isLapsed && freePlan(terms))) {
    db.run`DELETE FROM memberships WHERE organization_id = ${organizationId}`;
    return tellChange(backend, organizationId);
  }
  const next = planAfter(backend, membership);
  // nobody pays for a time in which nobody could use it
  if (!auto_renew || !next || isLapsed) return;
  if (!payRenewal(backend, "purchase_membership", next.payment)) return;
  const ends = addMonths(begun_at, periods + 1, terms.time_zone);
  db.run`UPDATE memberships SET plan = ${JSON.stringify(next.plan)}, next_plan = NULL, periods = ${periods + 1},
    ends_at = ${ends} WHERE organization_id = ${organizationId}`;
  grantPeriod(backend, membershipOf(backend, organizationId)!);
}

function renewExtensions(backend: Backend, organizationId: string): void {
  const { db, now, terms } = backend;
  const ended = db.all<ExtensionRow>`SELECT * FROM held_extensions WHERE organization_id = ${organizationId}
    AND auto_renew = 1 AND ends_at BETWEEN ${now() - GRACE} AND ${now()}`;
  for (const held of ended) {
    const next = extensionAfter(backend, held);
    if (!next || !payRenewal(backend, "purchase_addon_package", next.payment)) continue;
    const { id, begun_at, periods } = held;
    const ends = addMonths(begun_at, (periods + 1) * next.extension.months, terms.time_zone);
    db.run`UPDATE held_extensions SET extension = ${JSON.stringify(next.extension)}, periods = ${periods + 1},
      ends_at = ${ends} WHERE id = ${id}`;
  }
}

/**
 * The plan that follows by itself, as it is offered now: it may cost something else by then, or not be there any more.
 */
function planAfter({ terms }: Backend, { organization_id, id, periods, plan, next_plan }: Membership) {
  const wanted = next_plan ?? plan;
  const offered = terms.plans.find((one) => one.id === wanted.id);
  if (!offered) return undefined;
  const [price, agreed] = [fenOf(offered.monthly_price), fenOf(wanted.monthly_price)];
  const cause = `${id}/${periods + 1}`;
  return {
    plan: offered,
    payment: { organizationId: organization_id, cause, name: offered.name, price, agreed },
  };
}

function extensionAfter({ terms }: Backend, { organization_id, id, periods, extension }: ExtensionRow) {
  const held = JSON.parse(extension) as Extension;
  const offered = terms.extensions.find((one) => one.id === held.id);
  if (!offered) return undefined;
  const [price, agreed] = [fenOf(offered.price), fenOf(held.price)];
  const cause = `${id}/${periods + 1}`;
  return {
    extension: offered,
    payment: { organizationId: organization_id, cause, name: offered.name, price, agreed },
  };
}

/** Owners hear in time of what will be renewed at a higher price. */
export function tellRaisedPrices(backend: Backend): void {
  const { db, now } = backend;
  const soon = now() + GRACE;
  const plans = db.all<{ organization_id: string }>`SELECT organization_id FROM memberships
    WHERE auto_renew = 1 AND ends_at BETWEEN ${now()} AND ${soon}`.map(({ organization_id }) =>
    planAfter(backend, membershipOf(backend, organization_id)!),
  );
  const extensions = db.all<ExtensionRow>`SELECT * FROM held_extensions
    WHERE auto_renew = 1 AND ends_at BETWEEN ${now()} AND ${soon}`.map((held) =>
    extensionAfter(backend, held),
  );
  for (const next of [...plans, ...extensions]) if (next) isKnownPrice(backend, next.payment);
}

/** Renews a plan; false when there isn't enough money, or it costs more than the owner knows. */
function payRenewal(backend: Backend, type: CashMove, payment: OwnPayment): boolean {
  const { organizationId, cause, name, price } = payment;
  if (!isKnownPrice(backend, payment) || balanceOf(backend, organizationId, "cash") < price) return false;
  book(backend, "cash", type, { organizationId, amount: -price, cause, description: name });
  tellRenewal(backend, payment);
  return true;
}

function tellRenewal(backend: Backend, { organizationId, name, price }: OwnPayment): void {
  const owner = backend.db.get<{ owner_id: string }>`SELECT owner_id FROM organizations
    WHERE id = ${organizationId}`;
  const paid = `¥${yuanOf(price)}`;
  if (owner)
    notify(backend, owner.owner_id, {
      type: "billing.renewed",
      title: { zh: `「${name}」已续期`, en: `“${name}” was renewed` },
      body: { zh: `已从现金钱包支付 ${paid}。`, en: `${paid} was paid from the cash wallet.` },
      metadata: { organization_id: organizationId, name, amount: yuanOf(price) },
      organizationId,
    });
  tellChange(backend, organizationId);
}

export const extensionsOf = ({ db, now }: Pick<Backend, "db" | "now">, organizationId: string) =>
  db.all<ExtensionRow>`SELECT * FROM held_extensions
    WHERE organization_id = ${organizationId} AND ends_at > ${now()} ORDER BY ends_at, id`.map((row) => ({
    ...row,
    extension: JSON.parse(row.extension) as Extension,
  }));

const UNLIMITED: Allowances = {
  max_members: null,
  storage_bytes: null,
  max_documents: null,
  max_tables: null,
  max_groups: null,
};

/** What an organisation may have by its plan and what extends it. */
export function allowancesOf(backend: Backend, organizationId: string): Allowances {
  const membership = membershipOf(backend, organizationId);
  const holds = membership && membership.ends_at + GRACE > backend.now();
  const plan: Allowances | undefined = holds ? membership.plan : freePlan(backend.terms);
  const allowances = { ...UNLIMITED };
  if (!plan) return allowances;
  const added = extensionsOf(backend, organizationId).map(({ extension }) => extension.adds);
  for (const name of Object.keys(UNLIMITED) as (keyof Allowances)[]) {
    const limit = plan[name];
    allowances[name] = limit === null ? null : added.reduce((sum, adds) => sum + (adds[name] ?? 0), limit);
  }
  return allowances;
}

/** Days of the running period, of which the last has begun. */
export function daysLeft({ ends_at }: Pick<Membership, "ends_at">, now: number): number {
  return Math.max(0, Math.ceil((ends_at - now) / DAY));
}

export const beginOfPeriod = ({ begun_at, periods }: Membership, timeZone: string): number =>
  addMonths(begun_at, periods - 1, timeZone);

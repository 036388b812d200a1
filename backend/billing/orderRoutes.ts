/*
 * Turns web requests about buying, paying and looking up orders into calls on Orders, and rows
 * back into records. A purchase checks the caller's role and the payment method, finds the goods
 * in the terms, works out the price in fen and hands all of it to orders.create, so a client names
 * a package but never its price. Requests about an existing order find its row first and pass it
 * through orderFor, which decides who may see it. The notice of the payment service has no
 * signed-in user and is checked by its signature instead. Reads may also start orders.settle,
 * which brings a stored order in line with that service.
 */
import type { Context } from "hono";
import { z } from "zod";
import { BILLING_ORGANIZATION } from "#protocol/api/billing.ts";
import {
  type EntryQuery,
  type ExtensionRecord,
  ORDER_STATUSES,
  ORDER_TYPES,
  PAYMENT,
  WALLET,
} from "#protocol/api/payment.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, limitBody, pathId, readBody, readQuery, route } from "../core/http.ts";
import { HOUR } from "../core/time.ts";
import { requireTeam } from "../organizations/membership.ts";
import { admit, requireRole } from "../organizations/rights.ts";
import { fenOf, partsOf, textOf, yuanOf } from "./amounts.ts";
import { tellChange } from "./books/changes.ts";
import type { Extension } from "./books/plans.ts";
import { isForTeams, typeOf } from "./orders/goods.ts";
import { FROM_WALLET, type OrderRow, type Orders } from "./orders/orders.ts";
import { findEntries, orderRecordOf } from "./orders/records.ts";
import { isSigned } from "./orders/signature.ts";

/**
 * Applied before the signature is checked, since that check needs the whole text.
 */
const MOST_NOTICE_BYTES = 10_000;

/**
 * Left out, it lets orders.create go on with the method of an equal open order, or else take the
 * first configured one. Which names are accepted depends on the terms, so requireMethod decides
 * that and not this schema.
 */
export const method = z.string().max(64).optional();
const orderNo = z.object({ order_no: z.string().max(64) });
const requests = {
  pack: z.object({ package_id: z.string(), payment_method: method }),
  credits: z.object({ package_id: z.string(), payment_method: method, organization_id: z.string() }),
  /** An amount of money, read as text: a fraction isn't exact. */
  cash: z.object({
    amount_cny: z
      .string()
      .regex(/^\d{1,7}(\.\d{1,2})?$/)
      .refine((text) => fenOf(text) > 0),
    payment_method: method,
  }),
  method: z.object({ payment_method: z.string().max(64) }),
  entries: z.object({
    organization_id: z.string().optional(),
    order_type: z.enum(ORDER_TYPES).optional(),
    status: z.enum(ORDER_STATUSES).optional(),
    limit: z.coerce.number().int().min(1).max(100).default(20),
    offset: z.coerce.number().int().min(0).default(0),
  }),
};

/** Who buys something for the organisation of the path. Its cash wallet is its owner's alone. */
export function buyer(
  backend: Backend,
  c: Context,
  payment_method: string | undefined,
  isForWallet = payment_method === FROM_WALLET,
) {
  // A top-up passes isForWallet as true, so it needs the owner even when the money comes from
  // outside.
  const { id, userId } = admit(backend, c, isForWallet ? "owner" : "admin");
  requireMethod(backend, payment_method);
  return { organizationId: id, userId, method: payment_method };
}

/**
 * With payments off nothing is refused here: orders.create then fails with PAYMENTS_OFF, which
 * says more than a validation error would.
 */
function requireMethod({ terms }: Backend, payment_method: string | undefined): void {
  const known = [undefined, FROM_WALLET, ...(terms.payments?.methods ?? [])];
  if (terms.payments && !known.includes(payment_method)) throw failure("VALIDATION_ERROR");
}

/** Packages of credits, extensions and money, and what has become of orders. */
export function orderRoutes(backend: Backend, orders: Orders): void {
  const { api, db, now, sessions, terms } = backend;

  api.get(WALLET.PACKAGES, (c) => {
    sessions.signedIn(c.req);
    const packages = terms.credit_packages.map(({ id, name, credits, price }) => ({
      id,
      name,
      credits: textOf(partsOf(credits)),
      price: yuanOf(fenOf(price)),
    }));
    return answer<typeof WALLET.PACKAGES>(c, packages);
  });

  api.post(WALLET.RECHARGE, async (c) => {
    // The organisation stands in the body and not in the path, so buyer can't be used and its two
    // checks are repeated here.
    const { package_id, payment_method, organization_id } = await readBody(c, requests.credits);
    const { userId } = sessions.signedIn(c.req);
    requireRole(backend, organization_id, userId, payment_method === FROM_WALLET ? "owner" : "admin");
    requireMethod(backend, payment_method);
    const pack = terms.credit_packages.find(({ id }) => id === package_id);
    if (!pack) throw failure("NOT_FOUND");
    // The whole pack goes into the order, which stores it as JSON. A later change of the terms
    // therefore doesn't alter what this order grants.
    const order = await orders.create({
      organizationId: organization_id,
      userId,
      method: payment_method,
      goods: { type: "credits", pack },
      amount: fenOf(pack.price),
    });
    return answer<typeof WALLET.RECHARGE>(c, orderRecordOf(backend, order));
  });

  api.post(route(WALLET.ORGANIZATION_CASH_WALLET_RECHARGE, "id"), async (c) => {
    const { amount_cny, payment_method } = await readBody(c, requests.cash);
    const who = buyer(backend, c, payment_method, true);
    const order = await orders.create({ ...who, goods: { type: "cash_wallet" }, amount: fenOf(amount_cny) });
    return answer<typeof WALLET.ORGANIZATION_CASH_WALLET_RECHARGE>(c, orderRecordOf(backend, order));
  });

  const extensions = [
    {
      type: "billing_addon",
      list: BILLING_ORGANIZATION.ADDON_PACKAGES,
      purchase: BILLING_ORGANIZATION.ADDON_PACKAGE_PURCHASE,
    },
    {
      type: "storage_package",
      list: BILLING_ORGANIZATION.STORAGE_PACKAGES,
      purchase: BILLING_ORGANIZATION.STORAGE_PACKAGE_PURCHASE,
    },
  ] as const;
  for (const { type, list, purchase } of extensions) {
    // An extension that adds storage alone is a storage_package, any other a billing_addon. As the
    // purchase below searches this same list, an id of the other kind ends in NOT_FOUND.
    const offered = terms.extensions.filter((extension) => typeOf(extension) === type);
    api.get(list, (c) => {
      sessions.signedIn(c.req);
      return answer<typeof list>(c, offered.map(extensionRecordOf));
    });
    api.post(route(purchase, "id"), async (c) => {
      const { package_id, payment_method } = await readBody(c, requests.pack);
      const who = buyer(backend, c, payment_method);
      const extension = offered.find(({ id }) => id === package_id);
      if (!extension) throw failure("NOT_FOUND");
      // Concerns extensions that add members and nothing else; one that adds storage as well
      // passes without this check.
      if (isForTeams(extension)) requireTeam(db, who.organizationId);
      const order = await orders.create({
        ...who,
        goods: { type, extension },
        amount: fenOf(extension.price),
      });
      return answer<typeof purchase>(c, orderRecordOf(backend, order));
    });
  }

  const renewals = [
    { path: BILLING_ORGANIZATION.STORAGE_CANCEL, renews: 0 },
    { path: BILLING_ORGANIZATION.STORAGE_ENABLE_AUTO_RENEW, renews: 1 },
  ];
  for (const { path, renews } of renewals)
    api.post(route(path, "id", "extensionId"), (c) => {
      const { id } = admit(backend, c, "owner");
      // The conditions stand in the update itself: an extension of another organisation, or one
      // that has already ended, matches no row and is answered as NOT_FOUND.
      const changed = db.run`UPDATE held_extensions SET auto_renew = ${renews}
        WHERE id = ${pathId(c, "extensionId")} AND organization_id = ${id} AND ends_at > ${now()}`;
      if (!changed) throw failure("NOT_FOUND");
      tellChange(backend, id);
      return answer(c);
    });

  // ---- Orders

  api.get(PAYMENT.MY_ORDERS, (c) => {
    const { userId } = sessions.signedIn(c.req);
    return answer<typeof PAYMENT.MY_ORDERS>(c, listed(readQuery(c, requests.entries), { userId }));
  });

  api.get(route(PAYMENT.ORGANIZATION_TRANSACTIONS, "id"), (c) => {
    const { id } = admit(backend, c, "admin");
    const wanted = readQuery(c, requests.entries);
    // The id of the path comes last and replaces an organization_id from the query, so the role
    // that was checked belongs to the organisation that is listed.
    return answer<typeof PAYMENT.ORGANIZATION_TRANSACTIONS>(c, listed({ ...wanted, organization_id: id }));
  });

  api.get(PAYMENT.QUERY, async (c) => {
    const order = orderFor(c, orders.findByNo(readQuery(c, orderNo).order_no));
    // While the order is still open, a failure to ask the service is passed on, because the stored
    // state may be out of date. One that has been paid or has ended is answered as it was stored.
    const settled = await orders.settle(order.order_no).catch((error: unknown) => {
      if (order.status === "paying") throw error;
      return order;
    });
    // settle answers undefined when the row has been deleted in the meantime; the row read before
    // then stands in.
    const record = orderRecordOf(backend, settled ?? order);
    return answer<typeof PAYMENT.QUERY>(c, { ...record, status: record.payment_status });
  });

  api.post(PAYMENT.CANCEL, async (c) => {
    const order = orderFor(c, orders.findByNo((await readBody(c, orderNo)).order_no));
    // An order that turns out to be paid makes cancel throw ORDER_PAID, while one that had already
    // ended comes back unchanged.
    return answer<typeof PAYMENT.CANCEL>(c, orderRecordOf(backend, await orders.cancel(order)));
  });

  api.get(route(PAYMENT.ORDER, "orderId"), (c) =>
    answer<typeof PAYMENT.ORDER>(c, orderRecordOf(backend, orderFor(c, orders.find(pathId(c, "orderId"))))),
  );

  api.post(route(PAYMENT.CHANGE_METHOD, "orderId"), async (c) => {
    const { payment_method } = await readBody(c, requests.method);
    const order = orderFor(c, orders.find(pathId(c, "orderId")));
    const { userId } = sessions.signedIn(c.req);
    const isFromWallet = payment_method === FROM_WALLET || order.order_type === "cash_wallet";
    // orderFor also lets in the person who placed the order, whatever their role is by now, so the
    // right to spend is checked separately.
    requireRole(backend, order.organization_id, userId, isFromWallet ? "owner" : "admin");
    requireMethod(backend, payment_method);
    // This can be another order with its own number: the old one is closed and a new one created.
    // If the old one was paid before it could be closed, that one comes back instead.
    const changed = await orders.changeMethod(order, userId, payment_method);
    return answer<typeof PAYMENT.CHANGE_METHOD>(c, orderRecordOf(backend, changed));
  });

  // a hint to ask, and nothing more: what it says of the payment doesn't count
  api.post(PAYMENT.NOTIFY, async (c) => {
    await limitBody(c, MOST_NOTICE_BYTES);
    // The signature is checked against the text as it arrived, so parsing waits until afterwards.
    const text = await c.req.text();
    const { secret } = terms.payments ?? {};
    if (!secret || !isSigned(secret, c.req.header(), now(), text)) throw failure("UNAUTHORIZED");
    const { order_no } = orderNo.parse(JSON.parse(text));
    // Passing true skips the two-second pause between questions. Nobody waits for the result, and
    // a failure is dropped here, as lookAround asks about open orders again.
    void orders.settle(order_no, true).catch(() => undefined);
    return answer<typeof PAYMENT.NOTIFY>(c);
  });

  /** The order, for those who may see it: whoever pays does, wherever they belong by now. */
  function orderFor(c: Context, order: OrderRow | undefined): OrderRow {
    const { userId } = sessions.signedIn(c.req);
    const role = order && sessions.roleIn(order.organization_id, userId);
    // A missing order and a forbidden one get the same answer, so nobody learns from it which
    // orders exist.
    if (!order || !(order.user_id === userId || role === "owner" || role === "admin"))
      throw failure("NOT_FOUND");
    return order;
  }

  function listed({ organization_id, ...wanted }: EntryQuery, who: { userId?: string } = {}) {
    const page = findEntries(backend, { ...wanted, ...who, organizationId: organization_id });
    // refunds begin elsewhere, some pay days after the end, and not every installation hears of it
    for (const { no } of page.entries.filter(({ kind }) => kind === "order")) {
      const order = orders.findByNo(no)!;
      // The absolute difference also covers a clock that was set back: asked at 10:00 with the
      // clock now at 08:00 gives two hours, so it is asked again. The page was read before and
      // isn't awaited on, so news shows at the next listing.
      if (Math.abs(now() - order.asked_at) > HOUR) void orders.settle(no).catch(() => undefined);
    }
    return page;
  }
}

/**
 * The price passes through fen, so it goes out in the same form as the amounts of orders.
 */
const extensionRecordOf = ({ id, name, adds, months, price }: Extension): ExtensionRecord => ({
  id,
  name,
  adds,
  months,
  price: yuanOf(fenOf(price)),
});

import { randomInt } from "node:crypto";
import type { CashMove, OrderRecord, OrderStatus, OrderType } from "#protocol/api/payment.ts";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../../core/backend.ts";
import { inTurn } from "../../core/inTurn.ts";
import { DAY, HOUR, isoTime, MINUTE, SECOND } from "../../core/time.ts";
import { notify } from "../../notifications/notify.ts";
import { yuanOf } from "../amounts.ts";
import { tellChange } from "../books/changes.ts";
import { balanceOf, book } from "../books/ledger.ts";
import { bringUpToDate } from "../books/plans.ts";
import { billingFailure } from "../failures.ts";
import { type Goods, grant, nameOf, takeBack, titleOf } from "./goods.ts";
import { type OrderNews, type PaymentService, paymentService } from "./paymentService.ts";

/** The organisation pays from what lies in its cash wallet, at once. */
export const FROM_WALLET = "organization_wallet";

const PAYABLE_FOR = 15 * MINUTE;
/** How often the payment service is asked at most: whoever waits for an order asks again and again. */
const ASKED_AT_MOST_EVERY = 2 * SECOND;
/** How many are asked about in one turn of the clock. */
const AT_ONCE = 20;

export interface OrderRow {
  id: string;
  order_no: string;
  organization_id: string;
  user_id: string;
  order_type: OrderType;
  goods: string;
  amount: number;
  method: string;
  status: OrderStatus;
  benefit_status: OrderRecord["benefit_status"];
  payment_data: string | null;
  created_at: number;
  expires_at: number;
  paid_at: number | null;
  payment_no: string | null;
  failure_reason: string | null;
  asked_at: number;
}

interface Wish {
  organizationId: string;
  userId: string;
  goods: Goods;
  /** The amount in fen. */
  amount: number;
  method?: string | undefined;
}

/** All that can be bought is ordered, paid and granted here. */
export function createOrders(backend: Backend, service: PaymentService = paymentService(backend)) {
  const { db, now, terms } = backend;

  return {
    create: (wish: Wish) => inTurn(`orders of ${wish.organizationId}`, () => create(wish)),
    changeMethod: (order: OrderRow, userId: string, method: string) =>
      inTurn(`orders of ${order.organization_id}`, () => changeMethod(order, userId, method)),
    cancel,
    settle,

    find: (id: string) => db.get<OrderRow>`SELECT * FROM orders WHERE id = ${id}`,
    findByNo,

    /** The last one that can still be paid. */
    openOrderOf: (organizationId: string) =>
      db.get<OrderRow>`SELECT * FROM orders WHERE organization_id = ${organizationId} AND status = 'paying'
        AND payment_data IS NOT NULL AND expires_at > ${now()} ORDER BY created_at DESC, id DESC LIMIT 1`,

    /**
     * Asks about those of which news may have come: an open one twice a minute, one that has ended, hourly for a day, and
     * a paid one, for refunds, daily. A service that doesn't answer is left alone until the next time.
     */
    async lookAround(): Promise<void> {
      // Norvane ended before the payment service answered, so nobody has seen how to pay them
      db.run`DELETE FROM orders WHERE status = 'paying' AND payment_data IS NULL AND expires_at <= ${now()}`;
      const due = db.all<OrderRow>`SELECT * FROM orders WHERE method <> ${FROM_WALLET} AND (
          (status = 'paying' AND payment_data IS NOT NULL
            AND asked_at <= ${now()} - iif(expires_at > ${now() - HOUR}, ${30 * SECOND}, ${HOUR}))
          OR (status IN ('cancelled', 'expired', 'failed') AND expires_at > ${now() - DAY}
            AND asked_at <= ${now() - HOUR})
          OR (paid_at > ${now() - 90 * DAY} AND asked_at <= ${now() - DAY}))
        ORDER BY asked_at LIMIT ${AT_ONCE}`;
      for (const order of due) await settle(order.order_no);
    },
  };

  async function create(wish: Wish): Promise<OrderRow> {
    const { organizationId, goods, amount } = wish;
    const methods = terms.payments?.methods;
    if (!methods) throw billingFailure("PAYMENTS_OFF");
    const same =
      db.all<OrderRow>`SELECT * FROM orders WHERE organization_id = ${organizationId} AND status = 'paying'
        AND order_type = ${goods.type} AND amount = ${amount} AND expires_at > ${now()}`.find(
        (order) => nameOf(JSON.parse(order.goods)) === nameOf(goods),
      );
    // whoever names no method goes on with the one that was chosen
    const method = wish.method ?? same?.method ?? methods[0]!;
    if (same && same.method !== method) return changeMethod(same, wish.userId, method);
    if (same?.payment_data) return same;
    // the service heard of it, and Norvane ended before its answer came
    if (same) return offer(same);
    if (goods.type === "membership") await endOtherPlans(organizationId);
    return amount === 0 || method === FROM_WALLET
      ? payFromWallet(wish)
      : offer(insert({ ...wish, method }, "paying"));
  }

  /** Ends open orders of other plans, as from two windows: the last choice counts, unless the first is paid by now. */
  async function endOtherPlans(organizationId: string): Promise<void> {
    const open = db.all<OrderRow>`SELECT * FROM orders WHERE organization_id = ${organizationId}
      AND order_type = 'membership' AND status = 'paying' AND payment_data IS NOT NULL`;
    for (const order of open) if ((await close(order)).paid_at) throw billingFailure("QUOTE_OUTDATED");
  }

  function insert({ organizationId, userId, goods, amount, method }: Wish, status: OrderStatus): OrderRow {
    const at = now();
    const orderNo =
      isoTime(at).slice(0, 10).replaceAll("-", "") + String(randomInt(10 ** 12)).padStart(12, "0");
    const isPaid = status === "completed";
    return db.get<OrderRow>`INSERT INTO orders (id, order_no, organization_id, user_id, order_type, goods, amount,
        method, status, benefit_status, created_at, expires_at, paid_at, asked_at)
      VALUES (${newId(at)}, ${orderNo}, ${organizationId}, ${userId}, ${goods.type}, ${JSON.stringify(goods)},
        ${amount}, ${method!}, ${status}, ${isPaid ? "granted" : "pending"}, ${at}, ${at + PAYABLE_FOR},
        ${isPaid ? at : null}, ${at}) RETURNING *`!;
  }

  /** Nothing remains of an order that the payment service never answered. */
  async function offer(order: OrderRow): Promise<OrderRow> {
    try {
      const { pay_url, code } = await service.order({
        order_no: order.order_no,
        amount_fen: order.amount,
        subject: titleOf(JSON.parse(order.goods)) || "Norvane",
        method: order.method,
        expires_at: isoTime(order.expires_at),
      });
      const data = { ...(pay_url && { pay_url }), ...(code && { qr_image: await pictureOf(code) }) };
      const offered = db.get<OrderRow>`UPDATE orders SET payment_data = ${JSON.stringify(data)}
        WHERE id = ${order.id} RETURNING *`!;
      tellChange(backend, order.organization_id);
      return offered;
    } catch (error) {
      db.run`DELETE FROM orders WHERE id = ${order.id} AND payment_data IS NULL AND status = 'paying'`;
      throw error;
    }
  }

  function payFromWallet(wish: Wish): OrderRow {
    const { organizationId, goods, amount } = wish;
    if (goods.type === "cash_wallet") throw billingFailure("CASH_INSUFFICIENT");
    return db.transaction(() => {
      bringUpToDate(backend, organizationId);
      if (balanceOf(backend, organizationId, "cash") < amount) throw billingFailure("CASH_INSUFFICIENT");
      const order = insert({ ...wish, method: FROM_WALLET }, "completed");
      payWithCash(backend, order, MOVES[goods.type]);
      if (!grant(backend, { organizationId, orderNo: order.order_no, goods }))
        throw billingFailure("PLAN_CHANGE_UNAVAILABLE");
      tellChange(backend, organizationId);
      return order;
    });
  }

  /** The old order is closed first, so that nobody pays both; if somebody was faster, it is paid, and stays. */
  async function changeMethod(order: OrderRow, userId: string, method: string): Promise<OrderRow> {
    if (order.method === method && order.status === "paying") return order;
    const goods = JSON.parse(order.goods) as Goods;
    const { organization_id: organizationId, amount } = order;
    if (method === FROM_WALLET) {
      const there = balanceOf(backend, organizationId, "cash");
      if (goods.type === "cash_wallet" || there < amount) throw billingFailure("CASH_INSUFFICIENT");
    }
    const closed = await close(order);
    if (closed.paid_at) return closed;
    if (closed.status !== "cancelled") throw billingFailure("ORDER_ENDED");
    return create({ organizationId, userId, goods, amount, method });
  }

  async function cancel(order: OrderRow): Promise<OrderRow> {
    const closed = await close(order);
    if (closed.paid_at) throw billingFailure("ORDER_PAID");
    return closed;
  }

  async function close(order: OrderRow): Promise<OrderRow> {
    const current = findByNo(order.order_no) ?? order;
    if (current.status !== "paying") return current;
    return take(order.order_no, await service.close(order.order_no));
  }

  /** Brings an order in line with what the payment service says; it is asked at once when it has news itself. */
  async function settle(orderNo: string, hasNews = false): Promise<OrderRow | undefined> {
    return inTurn(`order ${orderNo}`, async () => {
      const order = findByNo(orderNo);
      if (!order || order.method === FROM_WALLET || !terms.payments) return order;
      // a clock that was set back keeps nobody waiting
      const wasAsked = order.asked_at !== order.created_at;
      if (!hasNews && wasAsked && Math.abs(now() - order.asked_at) < ASKED_AT_MOST_EVERY) return order;
      db.run`UPDATE orders SET asked_at = ${now()} WHERE id = ${order.id}`;
      const hasEnded = order.status === "paying" && order.expires_at <= now();
      return take(orderNo, await (hasEnded ? service.close(orderNo) : service.read(orderNo)));
    });
  }

  /** Whatever comes twice, late or out of order: each order is granted once, or its money lies in the wallet. */
  function take(orderNo: string, news: OrderNews): OrderRow {
    return db.transaction(() => {
      const order = findByNo(orderNo)!;
      if (news.status === "paid" && !order.paid_at) takePayment(order, news);
      else if (order.status === "paying" && (news.status === "closed" || news.status === "failed"))
        end(order, news);
      for (const refund of news.refunds) takeRefund(findByNo(orderNo)!, refund);
      return findByNo(orderNo)!;
    });
  }

  function takePayment(order: OrderRow, { amount_fen = 0, payment_no, paid_at = now() }: OrderNews) {
    const { id, order_no: orderNo, organization_id: organizationId, user_id, status, amount } = order;
    const goods = JSON.parse(order.goods) as Goods;
    bringUpToDateIfThere(organizationId);
    const isGranted =
      status === "paying" && amount_fen === amount && grant(backend, { organizationId, orderNo, goods });
    if (amount_fen !== amount)
      console.error(`[backend] order ${orderNo} costs ${amount} fen, and ${amount_fen} were paid.`);
    if ((!isGranted || goods.type === "cash_wallet") && amount_fen > 0)
      book(backend, "cash", "recharge", {
        organizationId,
        amount: amount_fen,
        cause: orderNo,
        description: titleOf(goods),
        orderNo,
        userId: user_id,
      });
    db.run`UPDATE orders SET status = ${isGranted ? "completed" : "paid"}, paid_at = ${after(order, paid_at)},
      benefit_status = ${isGranted ? "granted" : "to_wallet"}, payment_no = ${payment_no ?? null} WHERE id = ${id}`;
    if (!isGranted) tellWhereMoneyIs(order, amount_fen);
    tellChange(backend, organizationId);
  }

  /** Whoever paid hears of it, wherever they belong by now, and the owner, who alone can spend it. */
  function tellWhereMoneyIs({ order_no, organization_id: organizationId, user_id }: OrderRow, fen: number) {
    const owner = db.get<{
      owner_id: string;
    }>`SELECT owner_id FROM organizations WHERE id = ${organizationId}`;
    const amount = yuanOf(fen);
    const about = {
      metadata: { organization_id: organizationId, order_no, amount },
      key: `order/${order_no}`,
    };
    if (!owner)
      return notify(backend, user_id, {
        ...about,
        type: "billing.to_nobody",
        title: { zh: "你的付款可以退回", en: "Your payment can be refunded" },
        body: {
          zh: `订单 ${order_no} 付款时，组织已被删除。请联系服务方退回 ¥${amount}。`,
          en: `The organization was gone when order ${order_no} was paid. Ask whoever runs this service to refund ¥${amount}.`,
        },
      });
    for (const userId of new Set([user_id, owner.owner_id]))
      notify(backend, userId, {
        ...about,
        type: "billing.to_wallet",
        title: { zh: "付款已存入现金钱包", en: "A payment is in the cash wallet" },
        body: {
          zh: `订单 ${order_no} 付款时已无法开通，¥${amount} 已存入组织的现金钱包。`,
          en: `Order ${order_no} could no longer be filled, so ¥${amount} went to the organization’s cash wallet.`,
        },
        organizationId,
      });
  }

  function end({ id, organization_id, expires_at }: OrderRow, { status, reason }: OrderNews) {
    const ended = status === "failed" ? "failed" : expires_at <= now() ? "expired" : "cancelled";
    db.run`UPDATE orders SET status = ${ended}, benefit_status = 'none', failure_reason = ${reason ?? null}
      WHERE id = ${id}`;
    tellChange(backend, organization_id);
  }

  function takeRefund(order: OrderRow, refund: OrderNews["refunds"][number]) {
    const { refund_no, amount_fen, status, reason = null, created_at, refunded_at = null } = refund;
    const { order_no: orderNo, organization_id: organizationId } = order;
    const known = db.get<{ order_no: string; status: string }>`SELECT * FROM refunds
      WHERE refund_no = ${refund_no}`;
    if (!order.paid_at || known?.status === "refunded" || known?.status === status) return;
    if (known && known.order_no !== orderNo) return;
    const doneAt = status === "refunded" ? after(order, refunded_at ?? now()) : null;
    db.run`INSERT INTO refunds (refund_no, order_no, amount, status, reason, created_at, refunded_at)
      VALUES (${refund_no}, ${orderNo}, ${amount_fen}, ${status}, ${reason},
        ${after(order, created_at)}, ${doneAt})
      ON CONFLICT (refund_no) DO UPDATE SET amount = excluded.amount, status = excluded.status,
        reason = excluded.reason, refunded_at = excluded.refunded_at`;
    tellChange(backend, organizationId);
    if (status !== "refunded") return;
    if (order.benefit_status === "to_wallet" || order.order_type === "cash_wallet") {
      const amount = Math.min(amount_fen, Math.max(0, balanceOf(backend, organizationId, "cash")));
      if (amount > 0)
        book(backend, "cash", "refund", {
          organizationId,
          amount: -amount,
          cause: refund_no,
          description: titleOf(JSON.parse(order.goods)),
          orderNo,
        });
      return;
    }
    const { total } = db.get<{ total: number }>`SELECT sum(amount) AS total FROM refunds
      WHERE order_no = ${orderNo} AND status = 'refunded'`!;
    takeBack(
      backend,
      { organizationId, orderNo, goods: JSON.parse(order.goods) },
      { cause: refund_no, share: Math.min(1, amount_fen / order.amount), isAll: total >= order.amount },
    );
  }

  /** Nobody pays before they order, or tomorrow; and a time of 0 would say that nobody has paid at all. */
  function after({ created_at }: OrderRow, time: number): number {
    return Math.max(created_at, Math.min(now(), time));
  }

  function bringUpToDateIfThere(organizationId: string) {
    if (db.get`SELECT 1 FROM organizations WHERE id = ${organizationId}`)
      bringUpToDate(backend, organizationId);
  }

  function findByNo(orderNo: string): OrderRow | undefined {
    return db.get<OrderRow>`SELECT * FROM orders WHERE order_no = ${orderNo}`;
  }
}

export type Orders = ReturnType<typeof createOrders>;

const MOVES: Record<Exclude<OrderType, "cash_wallet">, CashMove> = {
  membership: "purchase_membership",
  credits: "purchase_credit_package",
  billing_addon: "purchase_addon_package",
  storage_package: "purchase_addon_package",
};

function payWithCash(backend: Backend, order: OrderRow, type: CashMove): void {
  if (order.amount === 0) return;
  book(backend, "cash", type, {
    organizationId: order.organization_id,
    amount: -order.amount,
    cause: order.order_no,
    description: titleOf(JSON.parse(order.goods)),
    orderNo: order.order_no,
    userId: order.user_id,
  });
}

/** Some codes are no addresses, and open an app that only the phone knows. */
async function pictureOf(code: string): Promise<string> {
  const { toDataURL } = await import("qrcode");
  return toDataURL(code, { width: 300, margin: 1 });
}

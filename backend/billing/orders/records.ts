import type {
  BillingOrderEntry,
  EntryPage,
  EntryQuery,
  EntryStatus,
  OrderRecord,
  OrderStatus,
} from "#protocol/api/payment.ts";
import type { Backend } from "../../core/backend.ts";
import { isoTime } from "../../core/time.ts";
import { textOf, partsOf, yuanOf } from "../amounts.ts";
import { type Goods, titleOf } from "./goods.ts";
import { FROM_WALLET, type OrderRow } from "./orders.ts";

export function orderRecordOf({ terms }: Pick<Backend, "terms">, order: OrderRow): OrderRecord {
  const isOpen = order.status === "paying";
  const methods = [FROM_WALLET, ...(terms.payments?.methods ?? [])];
  return {
    order_id: order.id,
    order_no: order.order_no,
    order_type: order.order_type,
    title: titleOf(JSON.parse(order.goods)),
    amount: yuanOf(order.amount),
    created_at: isoTime(order.created_at),
    expired_at: isoTime(order.expires_at),
    payment_method: order.method,
    payment_status: order.status,
    benefit_status: order.benefit_status,
    payment_data: JSON.parse(order.payment_data ?? "{}"),
    allowed_actions: Object.fromEntries(
      methods.map((method) => [
        method,
        isOpen && !(method === FROM_WALLET && order.order_type === "cash_wallet"),
      ]),
    ),
    ...(order.failure_reason && { failure_reason: order.failure_reason }),
  };
}

interface RefundRow {
  refund_no: string;
  order_no: string;
  amount: number;
  status: "refunding" | "refunded" | "refund_failed";
  reason: string | null;
  created_at: number;
  refunded_at: number | null;
}

type Wanted = Omit<EntryQuery, "organization_id"> & {
  organizationId?: string | undefined;
  userId?: string | undefined;
  /** Finds only orders that were paid or given back between these times. */
  from?: number;
  to?: number;
};

/** Orders and refunds in one list, the newest first. */
export function findEntries(
  { db }: Pick<Backend, "db">,
  { organizationId, userId, order_type, status, limit = 20, offset = 0, from, to }: Wanted,
): EntryPage {
  const organization = organizationId ?? null;
  const person = userId ?? null;
  const [type, state] = [order_type ?? null, status ?? null];
  // whoever looks for what was paid also means what was bought with it
  const alsoMeant = state === "paid" ? "completed" : state;
  const [after, before] = [from ?? null, to ?? null];
  const found = db.all<{ kind: BillingOrderEntry["kind"]; no: string; total: number }>`
    WITH wanted AS (SELECT * FROM orders WHERE payment_data IS NOT NULL OR method = ${FROM_WALLET}),
    mine AS (SELECT * FROM wanted WHERE (${organization} IS NULL OR organization_id = ${organization})
      AND (${person} IS NULL OR user_id = ${person}) AND (${type} IS NULL OR order_type = ${type}))
    SELECT *, count(*) OVER () AS total FROM (
      SELECT 'order' AS kind, order_no AS no, created_at AS at FROM mine
        WHERE (${state} IS NULL OR status IN (${state}, ${alsoMeant}))
          AND (${after} IS NULL OR (paid_at >= ${after} AND paid_at < ${before}))
      UNION ALL
      SELECT 'refund', refund_no, refunds.created_at FROM refunds JOIN mine USING (order_no)
        WHERE ${state} IS NULL
          AND (${after} IS NULL OR (refunds.refunded_at >= ${after} AND refunds.refunded_at < ${before})))
    ORDER BY at DESC, no DESC LIMIT ${limit} OFFSET ${offset}`;
  return {
    entries: found.map(({ kind, no }) => (kind === "order" ? orderEntry(db, no) : refundEntry(db, no))),
    total: found[0]?.total ?? 0,
  };
}

function orderEntry(db: Backend["db"], orderNo: string): BillingOrderEntry {
  // what was paid isn't always what it costs: then it lies in the wallet
  const order = db.get<OrderRow>`SELECT orders.*, coalesce(ledger.amount, orders.amount) AS amount FROM orders
    LEFT JOIN ledger ON account = 'cash' AND type = 'recharge' AND cause = orders.order_no
    WHERE orders.order_no = ${orderNo}`!;
  const { refunded } = db.get<{ refunded: number }>`SELECT coalesce(sum(amount), 0) AS refunded FROM refunds
    WHERE order_no = ${orderNo} AND status = 'refunded'`!;
  return {
    kind: "order",
    id: order.id,
    no: orderNo,
    status: statusOf(order, refunded),
    ...sharedBy(order),
    amount: yuanOf(order.amount),
    occurred_at: isoTime(order.paid_at ?? order.created_at),
    created_at: isoTime(order.created_at),
    business_data: contentOf(JSON.parse(order.goods)),
    ...(order.payment_no && { third_party_no: order.payment_no }),
    ...(order.failure_reason && { failure_reason: order.failure_reason }),
    ...(order.benefit_status === "to_wallet" && { is_in_wallet: true }),
    ...(order.paid_at && { paid_at: isoTime(order.paid_at) }),
  };
}

function refundEntry(db: Backend["db"], refundNo: string): BillingOrderEntry {
  const refund = db.get<RefundRow>`SELECT * FROM refunds WHERE refund_no = ${refundNo}`!;
  const order = db.get<OrderRow>`SELECT * FROM orders WHERE order_no = ${refund.order_no}`!;
  const { status, reason, created_at, refunded_at } = refund;
  return {
    kind: "refund",
    id: refundNo,
    no: refundNo,
    status,
    ...sharedBy(order),
    amount: yuanOf(refund.amount),
    occurred_at: isoTime(refunded_at ?? created_at),
    created_at: isoTime(created_at),
    related_order_no: refund.order_no,
    ...(reason && { reason }),
    ...(refunded_at && { refunded_at: isoTime(refunded_at) }),
  };
}

const sharedBy = ({ order_type, goods, method }: OrderRow) => ({
  order_type,
  title: titleOf(JSON.parse(goods)),
  payment_method: method,
});

const STATUSES: Record<OrderStatus, EntryStatus> = {
  paying: "pending",
  paid: "paid",
  completed: "paid",
  failed: "payment_failed",
  cancelled: "closed",
  expired: "closed",
};

function statusOf({ status, amount }: OrderRow, refunded: number): EntryStatus {
  if (refunded === 0) return STATUSES[status];
  return refunded >= amount ? "refunded" : "partially_refunded";
}

function contentOf(goods: Goods): BillingOrderEntry["business_data"] {
  switch (goods.type) {
    case "membership":
      return { package_name: goods.plan.name, duration_months: 1 };
    case "credits":
      return { package_name: goods.pack.name, total_credits: textOf(partsOf(goods.pack.credits)) };
    case "cash_wallet":
      return {};
    default:
      return { package_name: goods.extension.name, duration_months: goods.extension.months };
  }
}

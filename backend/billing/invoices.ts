import type { InvoiceDetail, InvoiceRecord } from "#protocol/api/payment.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";
import { textOf, yuanOf } from "./amounts.ts";
import { beginOf, dayAt } from "./calendar.ts";
import { FROM_WALLET } from "./orders/orders.ts";
import { findEntries } from "./orders/records.ts";

/** What an organisation paid and used in a month, such as "2026-03". What came from its own wallet was paid before. */
export function invoiceOf({ db, terms }: Backend, organizationId: string, month: string): InvoiceRecord {
  const { from, to } = timesOf(month, terms.time_zone);
  const { paid } = db.get<{
    paid: number;
  }>`SELECT coalesce(sum(coalesce(ledger.amount, orders.amount)), 0) AS paid
    FROM orders LEFT JOIN ledger ON account = 'cash' AND type = 'recharge' AND cause = orders.order_no
    WHERE orders.organization_id = ${organizationId} AND method <> ${FROM_WALLET} AND paid_at >= ${from} AND paid_at < ${to}`!;
  const { refunded } = db.get<{ refunded: number }>`SELECT coalesce(sum(refunds.amount), 0) AS refunded
    FROM refunds JOIN orders USING (order_no)
    WHERE organization_id = ${organizationId} AND refunded_at >= ${from} AND refunded_at < ${to}`!;
  const { credits } = db.get<{ credits: number }>`SELECT coalesce(sum(credits), 0) AS credits FROM usage_days
    WHERE organization_id = ${organizationId} AND day BETWEEN ${`${month}-01`} AND ${`${month}-31`}
      AND charge_status = 'charged'`!;
  return {
    id: month,
    paid: yuanOf(paid),
    refunded: yuanOf(refunded),
    credits_used: textOf(credits),
  };
}

export function invoiceDetail(backend: Backend, organizationId: string, month: string): InvoiceDetail {
  const { entries } = findEntries(backend, {
    organizationId,
    limit: 1000,
    ...timesOf(month, backend.terms.time_zone),
  });
  return { ...invoiceOf(backend, organizationId, month), entries };
}

/** The last months, this one first. */
export function lastMonths({ now, terms }: Backend, count: number): string[] {
  const [year = 0, month = 1] = dayAt(now(), terms.time_zone).date.split("-").map(Number);
  return Array.from({ length: count }, (_, index) =>
    new Date(Date.UTC(year, month - 1 - index)).toISOString().slice(0, 7),
  );
}

/** Months in which something was paid or used, the last first. */
export function busyMonths(backend: Backend, organizationId: string): string[] {
  const { db, terms } = backend;
  const { first } = db.get<{ first: number | null }>`SELECT min(paid_at) AS first FROM orders
    WHERE organization_id = ${organizationId}`!;
  const { day } = db.get<{ day: string | null }>`SELECT min(day) AS day FROM usage_days
    WHERE organization_id = ${organizationId}`!;
  const begins = [first && dayAt(first, terms.time_zone).date, day].flatMap((date) => date || []).sort()[0];
  if (!begins) return [];
  return lastMonths(backend, 1200)
    .filter((month) => month >= begins.slice(0, 7))
    .filter((month) => {
      const { paid, refunded, credits_used } = invoiceOf(backend, organizationId, month);
      return [paid, refunded, credits_used].some((amount) => Number(amount) !== 0);
    });
}

function timesOf(month: string, timeZone: string) {
  const [year = 0, number = 1] = month.split("-").map(Number);
  const next = isoTime(Date.UTC(year, number)).slice(0, 10);
  return { from: beginOf(`${month}-01`, timeZone), to: beginOf(next, timeZone) };
}

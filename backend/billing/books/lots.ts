import type { Backend } from "../../core/backend.ts";
import { book, type Move, wasBooked } from "./ledger.ts";

type Storage = Pick<Backend, "db" | "now">;

interface Lot {
  id: number;
  rest: number;
}

interface NewLot extends Move {
  type: "recharge" | "grant";
  /** What isn't used by then is gone. */
  endsAt?: number;
}

/** Credits that came together; what the organisation owes takes of them first. Does nothing the second time. */
export function addLot(storage: Storage, { type, endsAt, ...move }: NewLot): void {
  const { db } = storage;
  const { organizationId, amount, cause, orderNo = null } = move;
  if (amount === 0 || wasBooked(storage, "credits", type, cause)) return;
  db.transaction(() => {
    book(storage, "credits", type, move);
    const debt = db.get<Lot>`SELECT id, rest FROM credit_lots
      WHERE organization_id = ${organizationId} AND rest < 0`;
    const owed = Math.min(amount, -(debt?.rest ?? 0));
    if (debt) db.run`UPDATE credit_lots SET rest = rest + ${owed} WHERE id = ${debt.id}`;
    db.run`INSERT INTO credit_lots (organization_id, source, amount, rest, ends_at, order_no)
      VALUES (${organizationId}, ${type === "grant" ? "plan" : "package"}, ${amount}, ${amount - owed},
        ${endsAt ?? null}, ${orderNo})`;
  });
}

/**
 * What was used goes from the plan's credits first, then from packages, the next to end first. What nobody has paid
 * for is owed.
 */
export function takeFromLots({ db }: Pick<Backend, "db">, organizationId: string, amount: number): void {
  let rest = amount;
  const lots = db.all<Lot>`SELECT id, rest FROM credit_lots WHERE organization_id = ${organizationId} AND rest > 0
    ORDER BY source <> 'plan', ends_at IS NULL, ends_at, id`;
  for (const lot of lots) {
    const taken = Math.min(rest, lot.rest);
    if (taken === 0) return;
    db.run`UPDATE credit_lots SET rest = rest - ${taken} WHERE id = ${lot.id}`;
    rest -= taken;
  }
  if (rest === 0) return;
  const owes = db.run`UPDATE credit_lots SET rest = rest - ${rest}
    WHERE organization_id = ${organizationId} AND rest < 0`;
  if (!owes)
    db.run`INSERT INTO credit_lots (organization_id, source, amount, rest)
      VALUES (${organizationId}, 'debt', 0, ${-rest})`;
}

export const hasEndedLots = ({ db, now }: Storage, organizationId: string): boolean =>
  Boolean(
    db.get`SELECT 1 FROM credit_lots WHERE organization_id = ${organizationId} AND rest > 0 AND ends_at <= ${now()}`,
  );

export function endLots(storage: Storage, organizationId: string): void {
  const { db, now } = storage;
  const ended = db.all<Lot>`SELECT id, rest FROM credit_lots
    WHERE organization_id = ${organizationId} AND rest > 0 AND ends_at <= ${now()}`;
  for (const { id, rest } of ended) {
    book(storage, "credits", "expire", { organizationId, amount: -rest, cause: String(id) });
    db.run`UPDATE credit_lots SET rest = 0 WHERE id = ${id}`;
  }
}

/** Takes back this share of the credits that came by an order, as far as they are still there. */
export function takeBackLots(
  storage: Storage,
  {
    orderNo,
    share,
    cause,
    description,
  }: { orderNo: string; share: number; cause: string; description: string },
): void {
  const { db } = storage;
  const lots = db.all<Lot & { organization_id: string; amount: number }>`SELECT * FROM credit_lots
    WHERE order_no = ${orderNo}`;
  for (const { id, organization_id: organizationId, amount, rest } of lots) {
    const taken = Math.min(rest, Math.ceil(amount * share));
    if (taken <= 0) continue;
    const move = { organizationId, amount: -taken, cause: `${cause}/${id}`, description, orderNo };
    book(storage, "credits", "refund", move);
    db.run`UPDATE credit_lots SET rest = rest - ${taken}, taken_back = taken_back + ${taken} WHERE id = ${id}`;
  }
}

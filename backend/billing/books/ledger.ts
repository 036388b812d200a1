import type { CashMove, CreditMove } from "#protocol/api/payment.ts";
import type { Backend } from "../../core/backend.ts";

type Storage = Pick<Backend, "db" | "now">;

interface Moves {
  credits: CreditMove;
  cash: CashMove;
}
export type Account = keyof Moves;

export interface Move {
  organizationId: string;
  /** Credits in millionths, or money in fen; below zero when it goes. */
  amount: number;
  /** Why: the same never moves anything twice. */
  cause: string;
  description?: string | undefined;
  orderNo?: string | undefined;
  userId?: string | undefined;
}

/** Rows are only ever added; a mistake gets one that undoes it. Fails where this has been booked before. */
export function book<Of extends Account>(
  { db, now }: Storage,
  account: Of,
  type: Moves[Of],
  { organizationId, amount, cause, description = "", orderNo, userId }: Move,
): void {
  const balance = balanceOf({ db }, organizationId, account) + amount;
  db.run`INSERT INTO ledger (organization_id, account, type, amount, balance_after, cause, description, order_no,
      user_id, at)
    VALUES (${organizationId}, ${account}, ${type}, ${amount}, ${balance}, ${cause}, ${description},
      ${orderNo ?? null}, ${userId ?? null}, ${now()})`;
}

export const wasBooked = <Of extends Account>(
  { db }: Pick<Backend, "db">,
  account: Of,
  type: Moves[Of],
  cause: string,
): boolean =>
  Boolean(db.get`SELECT 1 FROM ledger WHERE account = ${account} AND type = ${type} AND cause = ${cause}`);

export function balanceOf({ db }: Pick<Backend, "db">, organizationId: string, account: Account): number {
  const last = db.get<{ balance_after: number }>`SELECT balance_after FROM ledger
    WHERE organization_id = ${organizationId} AND account = ${account} ORDER BY id DESC LIMIT 1`;
  return last?.balance_after ?? 0;
}

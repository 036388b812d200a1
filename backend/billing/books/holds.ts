import { newId } from "#protocol/ids.ts";
import type { Backend } from "../../core/backend.ts";
import { MINUTE } from "../../core/time.ts";
import { balanceOf, book } from "./ledger.ts";
import { takeFromLots } from "./lots.ts";

type Storage = Pick<Backend, "db" | "now">;

interface Hold {
  id: string;
  organization_id: string;
  user_id: string;
  holder: string;
  model_display_name: string;
  held: number;
  spent: number;
  promised: number;
  is_over: number;
}

export interface Holder {
  organizationId: string;
  userId: string;
  runId?: string | undefined;
  model: string;
}

/** The first request of a run holds this many times what it may cost: then all the run needs two rows more. */
const TIMES_HELD = 10;
const SILENT = 10 * MINUTE;

/** What an organisation could still spend if all that is being answered costs what it may. */
export function creditsLeft({ db }: Pick<Backend, "db">, organizationId: string): number {
  const { held } = db.get<{ held: number }>`SELECT coalesce(sum(held - spent - promised), 0) AS held
    FROM credit_holds WHERE organization_id = ${organizationId}`!;
  return balanceOf({ db }, organizationId, "credits") + held;
}

/** The same without what is being answered. */
export function creditsUnspent({ db }: Pick<Backend, "db">, organizationId: string): number {
  const { held } = db.get<{ held: number }>`SELECT coalesce(sum(held - spent), 0) AS held
    FROM credit_holds WHERE organization_id = ${organizationId}`!;
  return balanceOf({ db }, organizationId, "credits") + held;
}

/** A request begins that may cost so much. */
export function promise(storage: Storage, by: Holder, amount: number): void {
  const { db, now } = storage;
  const { organizationId, userId, model } = by;
  db.transaction(() => {
    const hold =
      db.get<Hold>`INSERT INTO credit_holds (id, organization_id, user_id, holder, model_display_name,
        held, spent, promised, used_at)
      VALUES (${newId(now())}, ${organizationId}, ${userId}, ${nameOf(by)}, ${model}, 0, 0, ${amount}, ${now()})
      ON CONFLICT (organization_id, holder) DO UPDATE SET promised = promised + excluded.promised,
        used_at = excluded.used_at, model_display_name = excluded.model_display_name
      RETURNING *`!;
    if (hold.held >= hold.spent + hold.promised) return;
    const there = balanceOf(storage, organizationId, "credits");
    const more = Math.min(there, TIMES_HELD * amount);
    if (more <= 0) return;
    book(storage, "credits", "freeze", {
      organizationId,
      amount: -more,
      cause: `${hold.id}/${hold.held}`,
      description: model,
      userId,
    });
    db.run`UPDATE credit_holds SET held = held + ${more} WHERE id = ${hold.id}`;
  });
}

/**
 * The request has ended and cost so much. Its run may be over by now, and its hold gone; what belongs to no run, such as
 * the naming of a task, holds nothing any longer.
 */
export function spend(storage: Storage, by: Holder, promised: number, spent: number): void {
  const { db, now } = storage;
  const { organizationId, userId, model } = by;
  const hold =
    db.get<Hold>`INSERT INTO credit_holds (id, organization_id, user_id, holder, model_display_name, held,
      spent, promised, is_over, used_at)
    VALUES (${newId(now())}, ${organizationId}, ${userId}, ${nameOf(by)}, ${model}, 0, ${spent}, 0, 1, ${now()})
    ON CONFLICT (organization_id, holder) DO UPDATE SET spent = spent + excluded.spent,
      promised = max(0, promised - ${promised}), used_at = excluded.used_at
    RETURNING *`!;
  if ((hold.is_over || !by.runId) && hold.promised === 0) endHold(storage, hold);
}

/** Ends a run in the books: what it took is booked in one row, and what it still waits for comes along. */
export function endRun(storage: Storage, runId: string): void {
  const { db } = storage;
  const holds = db.all<Hold>`UPDATE credit_holds SET is_over = 1 WHERE holder = ${runId} RETURNING *`;
  for (const hold of holds) if (hold.promised === 0) endHold(storage, hold);
}

export function endHoldsOf(storage: Storage, organizationId: string): void {
  const { db } = storage;
  for (const hold of db.all<Hold>`SELECT * FROM credit_holds WHERE organization_id = ${organizationId}`)
    endHold(storage, hold);
}

/** Ends holds of which nothing was heard for a while; at a start all, since nothing is being answered any more. */
export function endSilentHolds(storage: Storage, isStart = false): void {
  const { db, now } = storage;
  const holds = isStart
    ? db.all<Hold>`SELECT * FROM credit_holds`
    : db.all<Hold>`SELECT * FROM credit_holds WHERE promised = 0 AND used_at < ${now() - SILENT}`;
  for (const hold of holds) endHold(storage, hold);
}

function endHold(storage: Storage, hold: Hold): void {
  const { db } = storage;
  const { id, organization_id: organizationId, user_id: userId, held, spent } = hold;
  const row = { organizationId, cause: id, description: hold.model_display_name, userId };
  db.transaction(() => {
    if (held > 0) book(storage, "credits", "unfreeze", { ...row, amount: held });
    if (spent > 0) {
      book(storage, "credits", "consume", { ...row, amount: -spent });
      takeFromLots(storage, organizationId, spent);
    }
    db.run`DELETE FROM credit_holds WHERE id = ${id}`;
  });
}

const nameOf = ({ runId, userId }: Holder) => runId ?? `person:${userId}`;

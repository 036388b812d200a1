import { setTimeout as sleep } from "node:timers/promises";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { fieldsOf } from "../fields.ts";
import type { Admitted } from "../rights.ts";
import { findTable } from "../schema.ts";
import { takeGroupBack } from "./undo.ts";

/** By this the next start finds what a crash has left of work that goes piece by piece. */
export interface BegunWork {
  tableId: string;
  /** The group to which all changes of the work belong. */
  groupId: string;
}

const LARGE_CHANGE = "table-large-change";
const RETRY_MS = 5_000;

/** Changes many records piece by piece, all or none: what breaks off is taken back, right away or at the next start. */
export async function writeWhole(
  backend: Backend,
  { who, table }: Admitted,
  work: (groupId: string, signal: AbortSignal) => Promise<void>,
): Promise<void> {
  const about: BegunWork = { tableId: table.id, groupId: newId(backend.now()) };
  await allOrNothing(backend, LARGE_CHANGE, who, about, (signal) => work(about.groupId, signal));
}

/** Does a work whole. Fails as the work does, after what it had done was taken back. */
export async function allOrNothing<Result>(
  backend: Backend,
  kind: string,
  who: Actor,
  about: BegunWork,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const told = Promise.withResolvers<never>();
  const whole = backend.jobs.run(kind, { userId: who.userId, about }, async ({ signal }) => {
    try {
      return { result: await work(signal) };
    } catch (error) {
      // the backend ends: its next start takes it back
      if (signal.aborted) throw error;
      for (;;) {
        try {
          await takeBegunBack(backend, who, about);
          return { error };
        } catch (problem) {
          // a full disk has no room for that either: it is done as soon as there is some, and nobody waits for it
          told.reject(error);
          console.error("[backend] what broke off is still to be taken back:", problem);
          await sleep(RETRY_MS, undefined, { signal, ref: false });
        }
      }
    }
  });
  const outcome = await Promise.race([whole, told.promise]);
  if ("error" in outcome) throw outcome.error;
  return outcome.result;
}

/** Takes back half-done changes. To be called at the start. */
export function takeHalfChangesBack(backend: Backend) {
  backend.jobs.resume<BegunWork>(LARGE_CHANGE, ({ userId, about }) =>
    takeBegunBack(backend, { userId }, about),
  );
}

export async function takeBegunBack(backend: Backend, who: Actor, { tableId, groupId }: BegunWork) {
  const { db } = backend;
  const table = findTable(db, tableId);
  if (!table) return;
  const own = `${groupId} back`;
  const admitted: Admitted = { who, table, role: "manager" };
  await takeGroupBack(backend, admitted, groupId, {
    direction: "undo",
    groupId: own,
    mayChange: () => fieldsOf(db, tableId),
  });
  // nobody wants to do half of it again
  db.run`UPDATE table_history SET undone_by = ${groupId} WHERE table_id = ${tableId} AND group_id = ${own}`;
}

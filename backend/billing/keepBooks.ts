import { isActiveRun } from "#protocol/api/chat.ts";
import type { Backend } from "../core/backend.ts";
import { every, HOUR, MINUTE, SECOND } from "../core/time.ts";
import { requireAllowance } from "./allowance.ts";
import { tellChange } from "./books/changes.ts";
import { endRun, endSilentHolds } from "./books/holds.ts";
import { balanceOf } from "./books/ledger.ts";
import { bringUpToDate, GRACE, sellsCredits, tellRaisedPrices } from "./books/plans.ts";
import { tellRaisedTopUps } from "./books/wishes.ts";
import { billingFailure } from "./failures.ts";
import type { Orders } from "./orders/orders.ts";

/** What the books do by themselves, until the function that it answers is called. */
export function keepBooks(backend: Backend, orders: Orders): () => void {
  const { db, hooks, now, terms } = backend;
  let isLooking = false;
  // nothing is being answered any more
  endSilentHolds(backend, true);
  // prices change with the file, which is read at a start
  tellRaisedTopUps(backend);

  hooks.on("runChanged", ({ run }) => {
    if (!isActiveRun(run)) endRun(backend, run.run_id);
  });
  hooks.on("memberJoins", ({ organizationId, count }) =>
    requireAllowance(backend, organizationId, "members", () => count),
  );
  hooks.on("organizationEnds", ({ organizationId }) => {
    const isOpen = orders.openOrderOf(organizationId) || balanceOf(backend, organizationId, "cash") > 0;
    if (isOpen) throw billingFailure("BILLING_NOT_SETTLED");
  });

  const ends = [
    every(MINUTE, () => endSilentHolds(backend)),
    ...(terms.payments ? [every(30 * SECOND, () => void lookAround())] : []),
    // whoever doesn't look in hears of a renewal all the same
    ...(sellsCredits(terms) ? [every(HOUR, renewDue)] : []),
  ];
  return () => {
    for (const end of ends) end();
  };

  async function lookAround() {
    if (isLooking) return;
    isLooking = true;
    // what went wrong stands in the log
    await orders.lookAround().catch(() => undefined);
    isLooking = false;
  }

  function renewDue() {
    tellRaisedPrices(backend);
    // once more after the last day of grace
    const [from, to] = [now() - GRACE - HOUR, now()];
    const due = db.all<{ organization_id: string }>`SELECT organization_id FROM memberships
      WHERE ends_at BETWEEN ${from} AND ${to} UNION SELECT organization_id FROM held_extensions
      WHERE auto_renew = 1 AND ends_at BETWEEN ${from} AND ${to}`;
    for (const { organization_id } of due) {
      bringUpToDate(backend, organization_id);
      // nobody pressed anything: windows say that it has expired, and how long it holds all the same
      tellChange(backend, organization_id);
    }
  }
}

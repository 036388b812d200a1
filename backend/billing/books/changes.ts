import { PAYMENT_EVENT } from "#protocol/api/payment.ts";
import type { Backend } from "../../core/backend.ts";

/** The organisation's windows show its plan, credits and orders anew. */
export function tellChange({ db, events }: Pick<Backend, "db" | "events">, organizationId: string): void {
  db.afterCommit(() =>
    events.publish({
      type: PAYMENT_EVENT.CHANGED,
      payload: { organization_id: organizationId },
      audience: { organizationId },
      organizationId,
      isPassing: true,
    }),
  );
}

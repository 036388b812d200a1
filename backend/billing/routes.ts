import type { BackendPart } from "../core/backend.ts";
import { BILLING_MIGRATIONS } from "./schema.ts";

/** What people use, how much of it they may, and what it costs. */
export const billing: BackendPart = (backend) => {
  backend.db.migrate("billing", BILLING_MIGRATIONS);
};

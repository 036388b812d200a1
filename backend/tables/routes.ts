import type { BackendPart } from "../core/backend.ts";
import { TABLE_MIGRATIONS } from "./schema.ts";

/** Smart tables: their fields, views and records, who may do what with them, and what windows hear of it. */
export const tables: BackendPart = ({ db }) => {
  db.migrate("tables", TABLE_MIGRATIONS);
};

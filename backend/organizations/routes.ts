import type { BackendPart } from "../core/backend.ts";
import { ORGANIZATION_MIGRATIONS } from "./schema.ts";

export const organizations: BackendPart = ({ db }) => {
  db.migrate("organizations", ORGANIZATION_MIGRATIONS);
};

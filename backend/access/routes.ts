import type { BackendPart } from "../core/backend.ts";
import { ACCESS_MIGRATIONS } from "./schema.ts";

export const access: BackendPart = (backend) => {
  backend.db.migrate("access", ACCESS_MIGRATIONS);
};

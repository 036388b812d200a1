import type { BackendPart } from "../core/backend.ts";
import { COMMENT_MIGRATIONS } from "./schema.ts";

/** What people say about records, documents and tasks. Each area has addresses of its own for it. */
export const comments: BackendPart = ({ db }) => db.migrate("comments", COMMENT_MIGRATIONS);

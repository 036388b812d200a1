import { RESOURCE_TYPES, type ResourceType } from "#protocol/api/resource.ts";
import { roleOn } from "../access/roles.ts";
import type { BackendPart } from "../core/backend.ts";
import { DAY, isoTime } from "../core/time.ts";
import { COMMENT_MIGRATIONS, FILE_CONTEXT, type ThreadRow } from "./schema.ts";

const UNSENT_LIFE = 7 * DAY;

/** What people say about records, documents and tasks. Each area has addresses of its own for it. */
export const comments: BackendPart = (backend) => {
  const { db, resources, storage, now } = backend;
  db.migrate("comments", COMMENT_MIGRATIONS);
  // with comments that were never sent
  storage.discardUnclaimed(FILE_CONTEXT, isoTime(now() - UNSENT_LIFE));
  storage.judge(FILE_CONTEXT, (userId, commentId) => {
    const thread = db.get<ThreadRow>`SELECT comment_threads.* FROM comments
      JOIN comment_threads ON comment_threads.id = thread_id WHERE comments.id = ${commentId}`;
    const type = RESOURCE_TYPES.find((known) => known === thread?.place_type) as ResourceType | undefined;
    const facts = type && resources.facts(type, thread!.place_id);
    return facts !== undefined && roleOn(backend, userId, facts) !== null;
  });
};

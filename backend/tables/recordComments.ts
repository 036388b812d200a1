/*
 * Puts the routes for comments on table records onto the backend's api. A request is checked
 * against its schema, the person is admitted to the table and the record, and the work is left to
 * the comment functions, which know a record only as a place with a type, an id and a part. Writes
 * are then announced to those who have the table open. Counting is the exception: it covers many
 * records at once, so it admits to the table alone.
 */
import type { Context } from "hono";
import { z } from "zod";
import { COMMENT_MAX_LENGTH, type CommentQuery } from "#protocol/api/comment.ts";
import { RECORD_COMMENT, RECORD_COMMENT_MESSAGE, type RecordCommentMessage } from "#protocol/api/table.ts";
import { mentionable, mentionQuery, tellMentioned } from "../comments/mentions.ts";
import type { Commenter, CommentPlace } from "../comments/place.ts";
import { countThreads, readComment, readComments } from "../comments/readComments.ts";
import { addComment, deleteComment, setThreadStatus } from "../comments/writeComments.ts";
import type { Backend } from "../core/backend.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { tableFailure } from "./failures.ts";
import { tellOpenTable } from "./live/names.ts";
import { admitToTable } from "./rights.ts";
import { findRecord, type TableRow } from "./schema.ts";

const MOST_COUNTED = 200;
const status = z.enum(["open", "resolved"]);
/**
 * Query values arrive as text, hence the coerced `limit`; zero is allowed, for a page with nothing
 * before its mark. `record_ids` is split at commas before it is measured, so "a,,b" counts as two
 * ids.
 */
const requests = {
  list: z.object({
    status: status.optional(),
    limit: z.coerce.number().int().min(0).max(200).optional(),
    anchor: z.string().optional(),
    before: z.string().optional(),
  }),
  create: z.object({
    body: z.string().trim().min(1).max(COMMENT_MAX_LENGTH),
    parent_id: z.string().optional(),
    mention_user_ids: z.array(z.string()).max(100).optional(),
    client_request_id: z.string().max(100).optional(),
  }),
  status: z.object({ status }),
  counts: z.object({
    record_ids: z
      .string()
      .transform((text) => text.split(",").filter(Boolean))
      .pipe(z.array(z.string()).max(MOST_COUNTED)),
    status: status.optional(),
  }),
};

/** What people say about a record, as long as it is there. */
export function recordComments(backend: Backend) {
  const { api, db, resources } = backend;

  api.get(route(RECORD_COMMENT.LIST, "id", "record"), (c) => {
    const { place, commenter } = admit(c);
    const query = readQuery(c, requests.list) as CommentQuery;
    return answer<typeof RECORD_COMMENT.LIST>(c, readComments(backend, place, commenter, query));
  });

  api.post(route(RECORD_COMMENT.CREATE, "id", "record"), async (c) => {
    // The body is awaited before the rights are looked up, so nothing else can run between that
    // check and the transaction.
    const request = await readBody(c, requests.create);
    const { place, commenter, table } = admit(c);
    // Comment and notices belong to one transaction: if telling those mentioned fails, the comment
    // isn't kept either.
    const { id } = db.transaction(() => {
      const added = addComment(backend, place, commenter, {
        body: request.body,
        parentId: request.parent_id,
        mentions: request.mention_user_ids ?? [],
        clientRequestId: request.client_request_id,
      });
      const facts = resources.facts("kivdata", table.id)!;
      const comment = { id: added.id, body: request.body, by: commenter.who.userId };
      // Goes by the people `addComment` returns, not by the list in the request, which may name
      // unknown ids or the author.
      tellMentioned(backend, facts, comment, added.mentioned, { record_id: place.part });
      tell(table, { record_id: place.part, comment_id: added.id, action: "created" });
      return added;
    });
    // Read again for this commenter, so that the answer carries the rights they have on it.
    return answer<typeof RECORD_COMMENT.CREATE>(c, readComment(backend, place, commenter, id));
  });

  api.delete(route(RECORD_COMMENT.DELETE, "id", "record", "comment"), (c) => {
    const { place, commenter, table } = admit(c);
    const id = pathId(c, "comment");
    deleteComment(backend, place, commenter, id);
    tell(table, { record_id: place.part, comment_id: id, action: "deleted" });
    return answer<typeof RECORD_COMMENT.DELETE>(c);
  });

  api.patch(route(RECORD_COMMENT.THREAD_STATUS, "id", "record", "thread"), async (c) => {
    const request = await readBody(c, requests.status);
    const { place, commenter, table } = admit(c);
    const id = pathId(c, "thread");
    setThreadStatus(backend, place, commenter, id, request.status);
    // Here `comment_id` carries the id of the thread, which is that of its first comment.
    tell(table, { record_id: place.part, comment_id: id, action: "updated" });
    return answer<typeof RECORD_COMMENT.THREAD_STATUS>(c);
  });

  api.get(route(RECORD_COMMENT.MENTION_CANDIDATES, "id", "record"), (c) => {
    // Only the table is used, but admitting also makes sure that the record is there.
    const { table } = admit(c);
    const candidates = mentionable(
      backend,
      resources.facts("kivdata", table.id)!,
      readQuery(c, mentionQuery),
    );
    return answer<typeof RECORD_COMMENT.MENTION_CANDIDATES>(c, { candidates });
  });

  api.get(route(RECORD_COMMENT.COUNTS, "id"), (c) => {
    const { table } = admitToTable(backend, c, pathId(c, "id"), "viewer");
    const { record_ids, status } = readQuery(c, requests.counts);
    // The ids are passed on without looking up each record; the place is limited to this table.
    const thread_counts = countThreads(backend, { type: "kivdata", id: table.id }, record_ids, status);
    return answer<typeof RECORD_COMMENT.COUNTS>(c, { thread_counts });
  });

  // Viewing the table is enough to get in, for writes too. Whether someone may resolve or delete
  // is decided later, from the role and identity in `commenter`.
  function admit(c: Context): { table: TableRow; place: CommentPlace; commenter: Commenter } {
    const { table, who, role } = admitToTable(backend, c, pathId(c, "id"), "viewer");
    const recordId = pathId(c, "record");
    // The record is found by its id alone, so its table has to be compared with the one in the
    // path, for which the rights were checked. An unknown record gives undefined and fails the
    // same comparison.
    if (findRecord(db, recordId)?.table.id !== table.id) throw tableFailure("RECORD_GONE");
    // Any state but "active" closes the comments, which leaves them readable but refuses changes.
    return {
      table,
      place: { organization_id: table.organization_id, type: "kivdata", id: table.id, part: recordId },
      commenter: { who, role, isClosed: resources.stateOf("kivdata", table.id) !== "active" },
    };
  }

  // Waits for the commit, so that nobody is told of a comment that is rolled back or can't be read
  // yet.
  const tell = (table: TableRow, message: Omit<RecordCommentMessage, "type">) =>
    db.afterCommit(() => tellOpenTable(backend, table, { type: RECORD_COMMENT_MESSAGE, ...message }));
}

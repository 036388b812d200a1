import type { ThreadStatus } from "#protocol/api/comment.ts";
import { newId } from "#protocol/ids.ts";
import { accessFailure } from "../access/failures.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { isoTime } from "../core/time.ts";
import { withdraw } from "../notifications/notify.ts";
import { commentFailure } from "./failures.ts";
import { mentionKey } from "./mentions.ts";
import { type Commenter, type CommentPlace, mayDelete, mayResolve } from "./place.ts";
import type { CommentRow, ThreadRow } from "./schema.ts";

export interface NewComment {
  body: string;
  /** The comment that it answers. Begins a thread without it. */
  parentId?: string | undefined;
  /** Of people. Whoever isn't in the organisation is left out. */
  mentions?: readonly string[];
  clientRequestId?: string | undefined;
  /** Where exactly a new thread stands, as its area says it; `selected_text` shows in all lists. */
  about?: object;
}

/** Answers the comment's id, and whom it calls. Sent again, as after a lost answer, it does nothing. */
export function addComment(
  { db, sessions, now }: Backend,
  place: CommentPlace,
  { who, isClosed }: Commenter,
  { body, parentId, mentions = [], clientRequestId, about = {} }: NewComment,
): { id: string; mentioned: string[] } {
  if (isClosed) throw accessFailure("RESOURCE_ARCHIVED");
  return db.transaction(() => {
    const sent = clientRequestId
      ? db.get<{
          id: string;
        }>`SELECT comments.id FROM comments JOIN comment_threads ON comment_threads.id = thread_id
          WHERE author_id = ${who.userId} AND client_request_id = ${clientRequestId}
            AND place_type = ${place.type} AND place_id = ${place.id}`
      : undefined;
    if (sent) return { id: sent.id, mentioned: [] };

    const id = newId(now());
    const time = isoTime(now());
    const parent = parentId === undefined ? undefined : findComment(db, place, parentId);
    if (parent?.deleted_at) throw commentFailure("COMMENT_GONE");
    if (parent) db.run`UPDATE comment_threads SET updated_at = ${time} WHERE id = ${parent.thread_id}`;
    else
      db.run`INSERT INTO comment_threads (id, organization_id, place_type, place_id, part_id, about, created_by,
          created_at, updated_at)
        VALUES (${id}, ${place.organization_id}, ${place.type}, ${place.id}, ${place.part}, ${JSON.stringify(about)},
          ${who.userId}, ${time}, ${time})`;
    const members = [...new Set(mentions)].filter((userId) => sessions.roleIn(place.organization_id, userId));
    db.run`INSERT INTO comments (id, thread_id, parent_id, author_id, agent_run_id, agent_session_id, body, mentions,
        client_request_id, created_at, updated_at)
      VALUES (${id}, ${parent?.thread_id ?? id}, ${parent?.id ?? null}, ${who.userId}, ${who.run?.id ?? null},
        ${who.run?.session_id ?? null}, ${body}, ${JSON.stringify(members)}, ${clientRequestId ?? null}, ${time},
        ${time})`;
    return { id, mentioned: members.filter((userId) => userId !== who.userId) };
  });
}

/** Its words are gone at once. Where others answer it, its place stays. */
export function deleteComment(
  backend: Pick<Backend, "db" | "now" | "events">,
  place: CommentPlace,
  commenter: Commenter,
  id: string,
) {
  const { db, now } = backend;
  db.transaction(() => {
    const comment = findComment(db, place, id);
    if (comment.deleted_at) return;
    if (!mayDelete(commenter, comment)) throw refusal(commenter);
    for (const userId of JSON.parse(comment.mentions) as string[]) withdraw(backend, userId, mentionKey(id));
    db.run`UPDATE comments SET deleted_at = ${isoTime(now())}, body = '', mentions = '[]', files = '[]' WHERE id = ${id}`;
    // it may have been the last answer to others that are deleted, too
    while (
      db.run`DELETE FROM comments WHERE thread_id = ${comment.thread_id} AND deleted_at IS NOT NULL
        AND NOT EXISTS (SELECT 1 FROM comments AS answers WHERE answers.parent_id = comments.id)`
    );
    db.run`DELETE FROM comment_threads WHERE id = ${comment.thread_id}
      AND NOT EXISTS (SELECT 1 FROM comments WHERE thread_id = comment_threads.id)`;
  });
}

export function setThreadStatus(
  { db, now }: Pick<Backend, "db" | "now">,
  place: CommentPlace,
  commenter: Commenter,
  threadId: string,
  status: ThreadStatus,
) {
  const thread = db.get<ThreadRow>`SELECT * FROM comment_threads WHERE id = ${threadId}
    AND place_type = ${place.type} AND place_id = ${place.id} AND part_id = ${place.part}`;
  if (!thread) throw commentFailure("COMMENT_GONE");
  if (!mayResolve(commenter)) throw refusal(commenter);
  const [by, at] = status === "resolved" ? [commenter.who.userId, isoTime(now())] : [null, null];
  db.run`UPDATE comment_threads SET status = ${status}, resolved_by = ${by}, resolved_at = ${at},
    updated_at = ${isoTime(now())} WHERE id = ${threadId}`;
}

/** The place was deleted for good. */
export const dropComments = ({ db }: Pick<Backend, "db">, { type, id }: Pick<CommentPlace, "type" | "id">) =>
  void db.run`DELETE FROM comment_threads WHERE place_type = ${type} AND place_id = ${id}`;

function findComment(db: Backend["db"], place: CommentPlace, id: string): CommentRow {
  const comment = db.get<CommentRow>`SELECT comments.* FROM comments
    JOIN comment_threads ON comment_threads.id = thread_id
    WHERE comments.id = ${id} AND place_type = ${place.type} AND place_id = ${place.id} AND part_id = ${place.part}`;
  if (!comment) throw commentFailure("COMMENT_GONE");
  return comment;
}

const refusal = ({ isClosed }: Commenter) =>
  isClosed ? accessFailure("RESOURCE_ARCHIVED") : failure("PERMISSION_DENIED");

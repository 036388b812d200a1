import type { ThreadStatus } from "#protocol/api/comment.ts";
import { newId } from "#protocol/ids.ts";
import { accessFailure } from "../access/failures.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { isoTime } from "../core/time.ts";
import { reword, withdraw } from "../notifications/notify.ts";
import { commentFailure } from "./failures.ts";
import { mentionKey, quoted } from "./mentions.ts";
import { type Commenter, type CommentPlace, mayDelete, mayEdit, mayResolve } from "./place.ts";
import { type CommentRow, FILE_CONTEXT, type ThreadRow } from "./schema.ts";

export interface NewComment {
  body: string;
  /** The comment that it answers. Begins a thread without it. */
  parentId?: string | undefined;
  /** The ids of mentioned people. Whoever isn't in the organisation is left out. */
  mentions?: readonly string[];
  clientRequestId?: string | undefined;
  /** The ids of files that this person has uploaded for the comment. */
  files?: readonly string[];
  /** Where exactly a new thread stands, as its area says it; `selected_text` shows in all lists. */
  about?: object;
}

/** Adds a comment, and answers its id and whom it calls. Sent again, as after a lost answer, it does nothing. */
export function addComment(
  { db, sessions, storage, now }: Backend,
  place: CommentPlace,
  { who, isClosed }: Commenter,
  { body, parentId, mentions = [], clientRequestId, files = [], about = {} }: NewComment,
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
    if (parent) db.run`UPDATE comment_threads SET updated_at = ${time} WHERE id = ${parent.thread_id}`;
    else
      db.run`INSERT INTO comment_threads (id, organization_id, place_type, place_id, part_id, about, created_by,
          created_at, updated_at)
        VALUES (${id}, ${place.organization_id}, ${place.type}, ${place.id}, ${place.part}, ${JSON.stringify(about)},
          ${who.userId}, ${time}, ${time})`;
    for (const fileId of files) storage.claim(fileId, who.userId, FILE_CONTEXT, id);
    const members = membersAmong(sessions, place, mentions);
    db.run`INSERT INTO comments (id, thread_id, parent_id, author_id, agent_run_id, agent_session_id, body, mentions,
        files, client_request_id, created_at, updated_at)
      VALUES (${id}, ${parent?.thread_id ?? id}, ${parent?.id ?? null}, ${who.userId}, ${who.run?.id ?? null},
        ${who.run?.session_id ?? null}, ${body}, ${JSON.stringify(members)}, ${JSON.stringify(files)}, ${clientRequestId ?? null}, ${time},
        ${time})`;
    return { id, mentioned: members.filter((userId) => userId !== who.userId) };
  });
}

/**
 * Answers whom it calls that it didn't before; whom it calls no longer, as after a wrong name, loses the notice. Those
 * it called stay when they are left out.
 */
export function editComment(
  backend: Pick<Backend, "db" | "events" | "sessions" | "now">,
  place: CommentPlace,
  commenter: Commenter,
  id: string,
  { body, mentions }: { body: string; mentions?: readonly string[] | undefined },
): string[] {
  const { db, sessions, now } = backend;
  const comment = findComment(db, place, id);
  if (comment.deleted_at) throw commentFailure("COMMENT_GONE");
  if (!mayEdit(commenter, comment)) throw refusal(commenter);
  const before = JSON.parse(comment.mentions) as string[];
  const called = mentions ? membersAmong(sessions, place, mentions) : before;
  db.run`UPDATE comments SET body = ${body}, mentions = ${JSON.stringify(called)}, updated_at = ${isoTime(now())}
    WHERE id = ${id}`;
  for (const userId of before)
    if (called.includes(userId)) reword(backend, userId, mentionKey(id), quoted(body));
    else withdraw(backend, userId, mentionKey(id));
  return called.filter((userId) => !before.includes(userId) && userId !== commenter.who.userId);
}

/** Deletes a comment: its words are gone at once, but its place stays where others answer it. */
export function deleteComment(backend: Backend, place: CommentPlace, commenter: Commenter, id: string) {
  const { db, storage, now } = backend;
  db.transaction(() => {
    const comment = findComment(db, place, id);
    if (comment.deleted_at) return;
    if (!mayDelete(commenter, comment)) throw refusal(commenter);
    storage.drop(FILE_CONTEXT, id);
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
  findThread(db, place, threadId);
  if (!mayResolve(commenter)) throw refusal(commenter);
  const [by, at] = status === "resolved" ? [commenter.who.userId, isoTime(now())] : [null, null];
  db.run`UPDATE comment_threads SET status = ${status}, resolved_by = ${by}, resolved_at = ${at},
    updated_at = ${isoTime(now())} WHERE id = ${threadId}`;
}

/** Notes where a thread has moved, as its area says it; what is missing stays. */
export function moveThread(
  { db, now }: Pick<Backend, "db" | "now">,
  place: CommentPlace,
  commenter: Commenter,
  threadId: string,
  about: object,
) {
  const thread = findThread(db, place, threadId);
  if (!mayResolve(commenter) && !mayEdit(commenter, { author_id: thread.created_by }))
    throw refusal(commenter);
  const next = { ...(JSON.parse(thread.about) as object), ...about };
  db.run`UPDATE comment_threads SET about = ${JSON.stringify(next)}, updated_at = ${isoTime(now())}
    WHERE id = ${threadId}`;
}

/** Deletes a thread with all answers. */
export function deleteThread(backend: Backend, place: CommentPlace, commenter: Commenter, threadId: string) {
  const thread = findThread(backend.db, place, threadId);
  if (!mayDelete(commenter, { author_id: thread.created_by })) throw refusal(commenter);
  backend.db.transaction(() => dropThreads(backend, [threadId]));
}

/** The place was deleted for good. */
export function dropComments(backend: Backend, { type, id }: Pick<CommentPlace, "type" | "id">) {
  const threads = backend.db.all<{ id: string }>`SELECT id FROM comment_threads
    WHERE place_type = ${type} AND place_id = ${id}`;
  dropThreads(
    backend,
    threads.map((thread) => thread.id),
  );
}

function dropThreads(backend: Backend, threadIds: readonly string[]) {
  const { db, storage } = backend;
  const ids = JSON.stringify(threadIds);
  const comments = db.all<CommentRow>`SELECT * FROM comments
    WHERE thread_id IN (SELECT value FROM json_each(${ids})) AND (files <> '[]' OR mentions <> '[]')`;
  for (const { id, mentions } of comments) {
    storage.drop(FILE_CONTEXT, id);
    for (const userId of JSON.parse(mentions) as string[]) withdraw(backend, userId, mentionKey(id));
  }
  db.run`DELETE FROM comment_threads WHERE id IN (SELECT value FROM json_each(${ids}))`;
}

function findThread(db: Backend["db"], place: CommentPlace, id: string): ThreadRow {
  const thread = db.get<ThreadRow>`SELECT * FROM comment_threads WHERE id = ${id}
    AND place_type = ${place.type} AND place_id = ${place.id} AND part_id = ${place.part}`;
  if (!thread) throw commentFailure("COMMENT_GONE");
  return thread;
}

function findComment(db: Backend["db"], place: CommentPlace, id: string): CommentRow {
  const comment = db.get<CommentRow>`SELECT comments.* FROM comments
    JOIN comment_threads ON comment_threads.id = thread_id
    WHERE comments.id = ${id} AND place_type = ${place.type} AND place_id = ${place.id} AND part_id = ${place.part}`;
  if (!comment) throw commentFailure("COMMENT_GONE");
  return comment;
}

const refusal = ({ isClosed }: Commenter) =>
  isClosed ? accessFailure("RESOURCE_ARCHIVED") : failure("PERMISSION_DENIED");

const membersAmong = (
  sessions: Backend["sessions"],
  { organization_id }: CommentPlace,
  people: readonly string[],
): string[] => [...new Set(people)].filter((userId) => sessions.roleIn(organization_id, userId));

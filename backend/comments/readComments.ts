import type {
  CommentAttachment,
  CommentPage,
  CommentQuery,
  CommentRecord,
  ThreadStatus,
} from "#protocol/api/comment.ts";
import type { StoredFileRecord } from "#protocol/api/storage.ts";
import type { Backend } from "../core/backend.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { type Commenter, type CommentPlace, mayDelete, mayResolve } from "./place.ts";
import { type CommentRow, FILE_CONTEXT, type ThreadRow } from "./schema.ts";

const PAGE = 50;
const ALL = -1;
/** A text that comes behind every id. */
const LAST = "z";

type Found = CommentRow & Pick<ThreadRow, "status" | "about">;

/** A stretch of what was said there, from the oldest to the newest. */
export function readComments(
  backend: Backend,
  place: CommentPlace,
  reader: Commenter,
  { status, limit = PAGE, anchor, before }: CommentQuery,
): CommentPage {
  const within = (from: string, to: string, count: number) =>
    commentsWithin(backend, place, { status, from, to, count });

  // what came after the anchor comes along as a whole, so that the list has no gap
  const later = anchor ? within(anchor, LAST, ALL).reverse() : [];
  const most = anchor ? Math.ceil(limit / 2) : limit;
  const found = within("", anchor ?? before ?? LAST, most + 1);
  const comments = [...found.slice(0, most).reverse(), ...later];
  return {
    comments: recordsOf(backend, place, reader, comments),
    next_before: found.length > most ? (comments[0]?.id ?? anchor ?? null) : null,
  };
}

/** One comment as this person sees it. */
export function readComment(
  backend: Backend,
  place: CommentPlace,
  reader: Commenter,
  id: string,
): CommentRecord {
  const rows = backend.db.all<Found>`SELECT comments.*, status, about FROM comments
    JOIN comment_threads ON comment_threads.id = thread_id WHERE comments.id = ${id}`;
  return recordsOf(backend, place, reader, rows)[0]!;
}

export interface CommentThread extends ThreadRow {
  /** The comments from the oldest to the newest. */
  comments: CommentRecord[];
}

/** Everything that was said there, in the order in which its threads began. */
export function readThreads(backend: Backend, place: CommentPlace, reader: Commenter): CommentThread[] {
  const threads = backend.db.all<ThreadRow>`SELECT * FROM comment_threads
    WHERE place_type = ${place.type} AND place_id = ${place.id} AND part_id = ${place.part} ORDER BY id`;
  const rows = commentsWithin(backend, place, { from: "", to: LAST, count: ALL }).reverse();
  const comments = recordsOf(backend, place, reader, rows);
  const byThread = Map.groupBy(comments, ({ thread_id }) => thread_id);
  return threads.map((thread) => ({ ...thread, comments: byThread.get(thread.id) ?? [] }));
}

/** How many threads of this kind stand on each of these parts; those without any are left out. */
export function countThreads(
  { db }: Pick<Backend, "db">,
  { type, id }: Pick<CommentPlace, "type" | "id">,
  parts: readonly string[],
  status?: ThreadStatus,
): Record<string, number> {
  const counts = db.all<{ part_id: string; threads: number }>`SELECT part_id, count(*) AS threads
    FROM comment_threads WHERE place_type = ${type} AND place_id = ${id}
      AND part_id IN (SELECT value FROM json_each(${JSON.stringify(parts)}))
      AND status = coalesce(${status ?? null}, status) GROUP BY part_id`;
  return Object.fromEntries(counts.map(({ part_id, threads }) => [part_id, threads]));
}

/** The last ones of those between these ids, beginning with the latest. */
const commentsWithin = (
  { db }: Backend,
  place: CommentPlace,
  {
    status = null,
    from,
    to,
    count,
  }: { status?: ThreadStatus | null | undefined; from: string; to: string; count: number },
): Found[] =>
  db.all<Found>`SELECT comments.*, status, about FROM comments
    JOIN comment_threads ON comment_threads.id = thread_id
    WHERE place_type = ${place.type} AND place_id = ${place.id} AND part_id = ${place.part}
      AND status = coalesce(${status}, status) AND comments.id >= ${from} AND comments.id < ${to}
    ORDER BY comments.id DESC LIMIT ${count}`;

function recordsOf(
  backend: Backend,
  place: CommentPlace,
  reader: Commenter,
  comments: readonly Found[],
): CommentRecord[] {
  const { db } = backend;
  const answered = db.all<CommentRow>`SELECT * FROM comments
    WHERE id IN (SELECT value FROM json_each(${JSON.stringify(comments.map(({ parent_id }) => parent_id))}))`;
  const parents = new Map(answered.map((parent) => [parent.id, parent]));
  const authors = new Set([...comments, ...answered].map(({ author_id }) => author_id));
  const profiles = new Map(
    profilesIn(db, place.organization_id, [...authors]).map((profile) => [profile.id, profile]),
  );
  const personOf = ({ author_id }: CommentRow) => profiles.get(author_id)?.nickname ?? "";
  const agentOf = ({ agent_run_id, agent_session_id }: CommentRow) =>
    agent_run_id && agent_session_id
      ? backend.resources.workOf(reader.who.userId, [{ id: agent_run_id, session_id: agent_session_id }])
          .agent_name
      : null;

  return comments.map((comment) => {
    const { id, thread_id, parent_id, status } = comment;
    const parent = parent_id ? parents.get(parent_id) : undefined;
    const agent = agentOf(comment);
    const isFirst = id === thread_id;
    return {
      id,
      thread_id,
      parent_id,
      thread_status: status,
      author_type: agent === null ? "user" : "agent",
      author_user_id: comment.author_id,
      author_name: agent ?? personOf(comment),
      author_account_name: agent === null ? (profiles.get(comment.author_id)?.username ?? "") : "",
      author_avatar: agent === null ? (profiles.get(comment.author_id)?.avatar ?? "") : "",
      authorization_subject_name: agent === null ? null : personOf(comment),
      agent_run_id: comment.agent_run_id,
      body: comment.body,
      mention_user_ids: JSON.parse(comment.mentions) as string[],
      selected_text: isFirst
        ? ((JSON.parse(comment.about) as { selected_text?: string }).selected_text ?? "")
        : "",
      reply_to: parent
        ? {
            author_name: agentOf(parent) ?? personOf(parent),
            body: parent.body,
            is_deleted: parent.deleted_at !== null,
          }
        : null,
      is_deleted: comment.deleted_at !== null,
      attachments: comment.files === "[]" ? [] : attachmentsOf(backend, id),
      can_delete: comment.deleted_at === null && mayDelete(reader, comment),
      can_resolve: status === "open" && mayResolve(reader),
      can_reopen: status === "resolved" && mayResolve(reader),
      client_request_id: comment.client_request_id,
      created_at: comment.created_at,
      updated_at: comment.updated_at,
    };
  });
}

const attachmentsOf = ({ storage }: Backend, commentId: string) =>
  storage.filesOf(FILE_CONTEXT, commentId).map(toAttachment);

export const toAttachment = (file: StoredFileRecord): CommentAttachment => ({
  file_id: file.file_id,
  type: file.content_type.startsWith("image/") ? "image" : "file",
  metadata: { file_name: file.file_name, mime_type: file.content_type, file_size: file.file_size },
  preview_url: file.access_url,
});

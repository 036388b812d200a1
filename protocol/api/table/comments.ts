import type {
  CommentPage,
  CommentQuery,
  CommentRecord,
  CreateCommentRequest,
  MentionCandidateRecord,
  ThreadStatus,
} from "../comment.ts";
import { get, patch, post, remove } from "../path.ts";

/** Comments on records. Whoever may read a table may comment on its records. */
export const RECORD_COMMENT = {
  LIST: (tableId: string, recordId: string) =>
    get<CommentPage, CommentQuery>`/kivdata/tables/${tableId}/records/${recordId}/comments`,
  CREATE: (tableId: string, recordId: string) =>
    post<CommentRecord, CreateCommentRequest>`/kivdata/tables/${tableId}/records/${recordId}/comments`,
  DELETE: (tableId: string, recordId: string, commentId: string) =>
    remove`/kivdata/tables/${tableId}/records/${recordId}/comments/${commentId}`,
  THREAD_STATUS: (tableId: string, recordId: string, threadId: string) =>
    patch<
      null,
      { status: ThreadStatus }
    >`/kivdata/tables/${tableId}/records/${recordId}/comment-threads/${threadId}/status`,
  /** Members of the organisation; those who may read the table come first. */
  MENTION_CANDIDATES: (tableId: string, recordId: string) =>
    get<
      { candidates: MentionCandidateRecord[] },
      { q?: string; limit?: number }
    >`/kivdata/tables/${tableId}/records/${recordId}/comment-mention-candidates`,
  /** The numbers of comments of up to 200 records at once, their ids with commas between them. */
  COUNTS: (tableId: string) =>
    get<
      { thread_counts: Record<string, number> },
      { record_ids: string; status?: ThreadStatus }
    >`/kivdata/tables/${tableId}/record-comment-counts`,
} as const;

/**
 * Reaches all who have the table open, beside its shared document (`onStatelessEvent`), whenever somebody has commented,
 * resolved or deleted.
 */
export const RECORD_COMMENT_MESSAGE = "table.comment.changed";

export interface RecordCommentMessage {
  type: typeof RECORD_COMMENT_MESSAGE;
  record_id: string;
  comment_id: string;
  action: "created" | "updated" | "deleted";
}

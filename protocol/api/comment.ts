import type { ProfileRecord } from "./organization.ts";

/** A comment as all lists of comments show it: on records, documents and tasks. */
export interface CommentRecord {
  id: string;
  /** The id of the comment that began the thread. */
  thread_id: string;
  /** The comment that it answers; null for the one that began the thread. */
  parent_id: string | null;
  thread_status: ThreadStatus;
  author_type: "user" | "agent";
  /** Who has written it: the person, also when an agent wrote it for them. */
  author_user_id: string;
  author_name: string;
  author_avatar: string;
  /** How the person signs in; empty for an agent. */
  author_account_name: string;
  /** The person in whose name an agent wrote the comment. */
  authorization_subject_name: string | null;
  agent_run_id: string | null;
  /** The comment's text; empty once it is deleted. */
  body: string;
  /** The people whom the comment mentions, in the order in which the text names them. */
  mention_user_ids: string[];
  /** What the thread is about, such as a marked passage; empty for the whole. */
  selected_text: string;
  reply_to: { author_name: string; body: string; is_deleted: boolean } | null;
  /** Whether the comment was deleted; it stays as long as others answer it. */
  is_deleted: boolean;
  attachments: CommentAttachment[];
  /** What whoever asks may do. */
  can_delete: boolean;
  can_resolve: boolean;
  can_reopen: boolean;
  /** An id chosen by the window that sent the comment. */
  client_request_id: string | null;
  created_at: string;
  updated_at: string;
}

export interface CommentAttachment {
  file_id: string;
  type: "image" | "file";
  metadata: { file_name?: string; mime_type?: string; file_size?: number };
  /** Where a preview of the file can be read; the address expires. */
  preview_url: string;
}

export type ThreadStatus = "open" | "resolved";

export interface CommentQuery {
  status?: ThreadStatus;
  /** How many at most; 50 unless given. */
  limit?: number;
  /** Answers this comment with some before it and all that came after. Counts before `before`. */
  anchor?: string;
  before?: string;
}

/** Somebody who can be mentioned. Whoever may not read the place learns only that somebody asks for them there. */
export interface MentionCandidateRecord extends ProfileRecord {
  can_read: boolean;
}

/** A page of comments, from the oldest to the newest. */
export interface CommentPage {
  comments: CommentRecord[];
  /** Asked `before` this one, the server answers the earlier ones; null when there are none. */
  next_before: string | null;
}

export const COMMENT_MAX_LENGTH = 5000;

export interface CreateCommentRequest {
  body: string;
  /** The comment that this one answers; without it, a thread begins. */
  parent_id?: string;
  mention_user_ids?: string[];
  /** The files that were uploaded for the comment, where comments take any. */
  attachment_ids?: string[];
  /** Sent again with the same one, it answers the comment that stands. */
  client_request_id?: string;
}

/** Why a comment is refused, beside what all requests and all resources may be refused with. */
export type CommentErrorCode = "COMMENT_GONE";

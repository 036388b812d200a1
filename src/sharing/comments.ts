/** What somebody has said about a document, a table's record or a task, as `CommentsSection` reads it. */
export interface ResourceComment {
  id: string;
  /** That of the thread; none, or the comment's own id, for the one that began it. */
  thread_id?: string | null;
  thread_status?: ThreadStatus;
  can_resolve?: boolean;
  can_reopen?: boolean;
  /** Unless it is said, whoever wrote it may delete it. */
  can_delete?: boolean;
  author_user_id?: string | null;
  author_name: string;
  author_avatar?: string | null;
  author_type?: "user" | "agent";
  /** For whom the agent works that wrote it, and in which run. */
  authorization_subject_name?: string | null;
  agent_run_id?: string | null;
  created_at?: string | null;
  /** The passage that it is about. */
  selected_text?: string | null;
  reply_to?: { author_name: string; body: string; is_deleted: boolean } | null;
  body: string;
  /** In the order in which they stand in the body. */
  mention_user_ids?: readonly string[];
  is_deleted?: boolean;
}

export type ThreadStatus = "open" | "resolved";

/** Somebody who can be mentioned. */
export interface MentionCandidate {
  userId: string;
  displayName: string;
  accountName?: string;
  avatar?: string;
}

export interface WrittenComment {
  body: string;
  mention_user_ids: string[];
  /** The same when the same words are sent again, so that they count once. */
  client_request_id: string;
  /** The comment that it answers; null begins a thread. */
  reply_to: ResourceComment | null;
}

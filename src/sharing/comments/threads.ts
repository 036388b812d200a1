import type { CommentRecord } from "#protocol/api/comment.ts";

export interface CommentThread {
  id: string;
  comments: CommentRecord[];
}

/**
 * Threads in the order in which they began, as far as that is known: a long one's first comments may still be on the
 * server.
 */
export function threadsOf(comments: readonly CommentRecord[]): CommentThread[] {
  const threads = new Map<string, CommentThread>();
  for (const comment of comments) {
    const id = comment.thread_id;
    const thread = threads.get(id) ?? { id, comments: [] };
    threads.set(id, thread);
    thread.comments.push(comment);
  }
  return [...threads.values()];
}

/** What a comment answers, unless one reads it right above. */
export function answeredBy(comment: CommentRecord, above: CommentRecord | undefined) {
  return above?.id === comment.parent_id ? null : comment.reply_to;
}

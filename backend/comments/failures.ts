/*
 * Builds the bilingual 404 failure for missing comments.
 */
import type { CommentErrorCode } from "#protocol/api/comment.ts";
import { failuresOf } from "../core/failure.ts";

/**
 * Threads not found at the given place throw COMMENT_GONE, too.
 */
export const commentFailure = failuresOf<CommentErrorCode>({
  COMMENT_GONE: {
    status: 404,
    zh: "评论不存在或已被删除",
    en: "This comment doesn’t exist or was deleted.",
  },
});

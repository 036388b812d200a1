/*
 * Turns what callers want to do with a record's comments into calls to the server, each addressed
 * by table and record. Answers are unwrapped to what callers use: bare candidates, bare counts, or
 * nothing. Nothing is kept or caught here, so a failing call rejects for the caller.
 */
import type {
  CommentPage,
  CommentQuery,
  CommentRecord,
  CreateCommentRequest,
  ThreadStatus,
} from "#protocol/api/comment.ts";
import { RECORD_COMMENT } from "#protocol/api/table.ts";
import { apiService } from "#src/services/api.ts";
import { type MentionCandidate, mentionCandidate } from "#src/sharing/mentionCandidate.ts";

/** One record of one table. */
export interface CommentedRecord {
  tableId: string;
  recordId: string;
}

/**
 * The most candidates that one request asks for.
 */
const MENTIONS = 50;

export const RecordCommentApiService = {
  listComments: ({ tableId, recordId }: CommentedRecord, query: CommentQuery): Promise<CommentPage> =>
    apiService.call(RECORD_COMMENT.LIST(tableId, recordId), { query: { ...query } }),

  createComment: (
    { tableId, recordId }: CommentedRecord,
    body: CreateCommentRequest,
  ): Promise<CommentRecord> => apiService.call(RECORD_COMMENT.CREATE(tableId, recordId), { body }),

  async deleteComment({ tableId, recordId }: CommentedRecord, commentId: string): Promise<void> {
    await apiService.call(RECORD_COMMENT.DELETE(tableId, recordId, commentId), { method: "DELETE" });
  },

  async updateThreadStatus(
    { tableId, recordId }: CommentedRecord,
    threadId: string,
    status: ThreadStatus,
  ): Promise<void> {
    const change = { method: "PATCH", body: { status } } as const;
    await apiService.call(RECORD_COMMENT.THREAD_STATUS(tableId, recordId, threadId), change);
  },

  async listMentionCandidates(
    { tableId, recordId }: CommentedRecord,
    words: string,
  ): Promise<MentionCandidate[]> {
    const q = words.trim();
    // Blank words leave `q` out, as spreading an empty string adds nothing: " an " gives { limit:
    // 50, q: "an" }, and "  " gives { limit: 50 }.
    const query = { limit: MENTIONS, ...(q && { q }) };
    const answer = await apiService.call(RECORD_COMMENT.MENTION_CANDIDATES(tableId, recordId), { query });
    return answer.candidates.map(mentionCandidate);
  },

  /** How many threads of each record are open; those without any are missing. */
  async listCounts(tableId: string, recordIds: readonly string[]): Promise<Record<string, number>> {
    // The ids travel as one text, ["a", "b"] as "a,b", so the address grows with them; whoever
    // asks about many records has to split them up first.
    const query = { record_ids: recordIds.join(","), status: "open" as const };
    return (await apiService.call(RECORD_COMMENT.COUNTS(tableId), { query })).thread_counts;
  },
};

import { useEffect, useState } from "react";
import { keptDrafts } from "#src/services/keptDrafts.ts";
import type { CommentRecord } from "#protocol/api/comment.ts";
import { type CommentSegment, textOf } from "./segments.ts";

export interface CommentDraft {
  segments: readonly CommentSegment[];
  replyTo: CommentRecord | null;
  /** Of the attempt to send exactly this; nobody knows whether it has arrived. */
  requestId?: string;
}

export const NO_DRAFT: CommentDraft = { segments: [], replyTo: null };

const drafts = keptDrafts<CommentDraft>("comment");

/** What somebody writes there, letter by letter, also in another window. */
export function useCommentDraft(key: string) {
  const [draft, setDraft] = useState(() => drafts.read(key) ?? NO_DRAFT);
  useEffect(() => drafts.watch((id, next) => id === key && setDraft(next ?? NO_DRAFT)), [key]);
  const change = (next: CommentDraft) => {
    setDraft(next);
    drafts.keep(key, textOf(next.segments).trim() || next.replyTo ? next : null);
  };
  return [draft, change] as const;
}

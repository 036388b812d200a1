import { useEffect, useEffectEvent, useRef, useState } from "react";
import { keptDrafts } from "#src/services/keptDrafts.ts";
import type { CommentAttachment, CommentRecord } from "#protocol/api/comment.ts";
import { type CommentSegment, textOf } from "./segments.ts";

export interface CommentDraft {
  segments: readonly CommentSegment[];
  replyTo: CommentRecord | null;
  images?: readonly CommentAttachment[];
  /** The id of the attempt to send exactly this; nobody knows whether it has arrived. */
  requestId?: string;
}

export const NO_DRAFT: CommentDraft = { segments: [], replyTo: null };

/** Whether there is something to send. */
export const canSubmitCommentComposer = ({ segments, images = [] }: CommentDraft) =>
  textOf(segments).trim() !== "" || images.length > 0;

const drafts = keptDrafts<CommentDraft>("comment");

/** Keeps what somebody writes in a comment, letter by letter, also in another window. */
export function useCommentDraft(key: string, initial = NO_DRAFT) {
  const [draft, setDraft] = useState(() => drafts.read(key) ?? initial);
  /** The draft as it is now: several pictures may arrive before it is drawn again. */
  const latest = useRef(draft);
  const show = (next: CommentDraft) => setDraft((latest.current = next));
  const showOther = useEffectEvent(show);
  useEffect(() => drafts.watch((id, next) => id === key && showOther(next ?? NO_DRAFT)), [key]);
  const change = (changed: (now: CommentDraft) => CommentDraft) => {
    const next = changed(latest.current);
    show(next);
    drafts.keep(key, canSubmitCommentComposer(next) || next.replyTo ? next : null);
  };
  return [draft, change] as const;
}

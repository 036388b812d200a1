import type { Editor } from "@tiptap/core";
import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { type RefObject, useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { useStore } from "zustand";
import type { CreateCommentRequest } from "#protocol/api/comment.ts";
import { DOCUMENT_COMMENT } from "#protocol/api/document.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { mentionCandidate } from "#src/sharing/mentionCandidate.ts";
import { bringIntoSight } from "../editor/bringIntoSight.ts";
import { usePaneActions } from "../editor/paneActions.ts";
import type { DocumentSession } from "../session/session.ts";
import { buildCommentAnchor, buildCommentAnchorFromSelection, type CommentPlace } from "./buildAnchor.ts";
import { commentFilesOf } from "./commentApi.ts";
import { MARK, placeOfThread, setCommentDecorationThreads, threadAt } from "./commentMarks.ts";
import { keepPlaces } from "./keepPlaces.ts";
import { NEW_THREAD, useNewPlace } from "./newPlace.ts";
import { useThreads } from "./useThreads.ts";

export type DocumentComments = ReturnType<typeof useDocumentComments>;

/** A comment that a notice leads to, and when: it may lead there again. */
export interface WantedComment {
  commentId?: string | undefined;
  openedAt?: string | undefined;
}

const log = createLogger("KivDoc");

/** The comments on an open document: which thread the person is at, and what they are about to say. */
export function useDocumentComments(
  { documentId, store }: DocumentSession,
  editor: Editor,
  scrollerRef: RefObject<HTMLElement | null>,
  { commentId, openedAt }: WantedComment,
) {
  const canComment = useStore(
    store,
    ({ status, document }) => status === "ready" && document?.status === "active",
  );
  const { threads, move, create, ...rest } = useThreads(documentId);
  const [isOpen, setOpen] = useState(false);
  const [activeId, setActiveId] = useState<string | null>(null);
  const [highlightedId, setHighlightedId] = useState<string | null>(null);
  const [place, setPlace] = useNewPlace(documentId);
  /** Another object each time that the person wants to write a comment. */
  const [focusRequest, setFocusRequest] = useState<{ field: "new" | "answer" } | null>(null);
  const [mentionQuery, setMentionQuery] = useState("");

  const isWriting = isOpen && place !== null;
  const marked = useMemo(
    () => (isWriting ? [...threads, { id: NEW_THREAD, status: "open" as const, ...place }] : threads),
    [threads, isWriting, place],
  );
  const markedId = isWriting ? NEW_THREAD : activeId;
  useEffect(() => setCommentDecorationThreads(editor, marked, markedId), [editor, marked, markedId]);
  const tellMoved = useEffectEvent((threadId: string, { anchor }: CommentPlace) => {
    if (threadId !== NEW_THREAD)
      move(threadId, { anchor }).catch((error: unknown) =>
        log.warn("a comment has moved here alone:", error),
      );
  });
  useEffect(() => keepPlaces(editor, (threadId, moved) => tellMoved(threadId, moved)), [editor]);

  const select = (threadId: string, wantedId: string | null = null) => {
    setActiveId(threadId);
    setHighlightedId(wantedId);
    const range = placeOfThread(editor.state, threadId);
    if (range) bringIntoSight(editor, scrollerRef.current, range);
  };
  const openThread = (threadId: string) => {
    setOpen(true);
    setActiveId(threadId);
  };
  const setRailOpen = (next: boolean) => {
    setOpen(next);
    if (next) return;
    setActiveId(null);
    setFocusRequest(null);
  };
  const start = () => {
    const next = buildCommentAnchorFromSelection(editor.state);
    const thread = next ? undefined : threadAt(editor.state, editor.state.selection.from);
    setOpen(true);
    setActiveId(thread ?? null);
    if (next) setPlace(next);
    setFocusRequest({ field: thread ? "answer" : "new" });
  };
  usePaneActions(editor, { startComment: canComment ? start : undefined, openComment: openThread });

  useEffect(() => {
    const scroller = scrollerRef.current;
    const leave = ({ target }: Event) => {
      if (target instanceof Element && !target.closest(MARK)) setActiveId(null);
    };
    scroller?.addEventListener("pointerdown", leave);
    return () => scroller?.removeEventListener("pointerdown", leave);
  }, [scrollerRef]);

  const shown = useRef<string>(undefined);
  const wanted = commentId && `${commentId} ${openedAt}`;
  const showWanted = useEffectEvent(() => {
    const thread = threads.find(({ messages }) => messages.some(({ id }) => id === commentId));
    if (!thread || !commentId || shown.current === wanted) return;
    shown.current = wanted;
    setOpen(true);
    select(thread.id, commentId);
  });
  useEffect(() => showWanted(), [wanted, threads]);

  const { data: candidates = [] } = useQuery({
    queryKey: ["document-mentions", documentId, mentionQuery],
    queryFn: async () => {
      const q = mentionQuery.trim();
      const endpoint = DOCUMENT_COMMENT.MENTION_CANDIDATES(documentId);
      const answer = await apiService.call(endpoint, { query: { limit: MENTIONS, ...(q && { q }) } });
      return answer.candidates.map(mentionCandidate);
    },
    placeholderData: keepPreviousData,
    // kept longer, it would keep the editor around it, too
    gcTime: 0,
    enabled: canComment && (isOpen || threads.length > 0),
  });
  const files = useMemo(() => commentFilesOf(documentId), [documentId]);

  return {
    ...rest,
    documentId,
    editor,
    threads,
    canComment,
    isOpen,
    setOpen: setRailOpen,
    activeId,
    select: (threadId: string) => select(threadId),
    highlightedId,
    /** What the comment is about that is being written; null for the whole document. */
    place,
    setPlace,
    focusRequest,
    /** The keyboard goes back to where the person was in the text. */
    returnToText() {
      editor.commands.setTextSelection(editor.state.selection.to);
      // the editor itself takes the keyboard only where one can write
      editor.view.dom.focus({ preventScroll: true });
    },
    /** What every field needs in which somebody writes a comment. */
    writing: { candidates, onMentionQuery: setMentionQuery, files },
    /** Adds a comment about `place`, or the whole document. */
    async create(comment: CreateCommentRequest, about: CommentPlace | null): Promise<void> {
      // others may have written around the words meanwhile
      const range = about && placeOfThread(editor.state, NEW_THREAD);
      const threadId = await create(
        range ? buildCommentAnchor(editor.state, range) : (about ?? WHOLE),
        comment,
      );
      setActiveId(threadId);
      if (about) setPlace(null);
    },
    /** Puts a thread whose words are gone to those that are selected. */
    async reanchor(threadId: string): Promise<void> {
      const next = buildCommentAnchorFromSelection(editor.state);
      if (!next) return;
      await move(threadId, next);
      await rest.reload();
    },
  };
}

const MENTIONS = 50;
const WHOLE: CommentPlace = { scope: "document", anchor: {}, selected_text: "" };

/*
 * Maps the shared comments object onto the props of `CommentCards`, so that both places of use
 * behave alike.
 */
import { type CommentedPlace, CommentCards } from "#src/sharing/commentCards.tsx";
import type { DocumentComments } from "./useDocumentComments.ts";

interface DocumentCardsProps {
  comments: DocumentComments;
  threads: readonly CommentedPlace[];
}

/** The same cards in the rail and below the text. */
export function DocumentCards({ comments, threads }: DocumentCardsProps) {
  // `work` and `writing` are spread last, so a prop of the same name in them would replace one
  // named before.
  const { documentId, activeId, highlightedId, canComment, select, reply, edit, work, writing } = comments;
  return (
    <CommentCards
      threads={threads}
      activeId={activeId}
      highlightedCommentId={highlightedId}
      isReadOnly={!canComment}
      draftKey={`kivdoc:${documentId}`}
      onSelect={select}
      onReply={reply}
      onEdit={edit}
      {...work}
      {...writing}
    />
  );
}

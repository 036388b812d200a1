/*
 * Holds the composer for new threads and the place they will be about. Focusing the empty field
 * turns the editor's selection into `place`; from then on the quote comes from there and no longer
 * follows the selection. Leaving the field empty clears the place again, while a started draft
 * keeps it.
 */
import { useEditorState } from "@tiptap/react";
import { X } from "lucide-react";
import { useEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import type { CreateCommentRequest } from "#protocol/api/comment.ts";
import { CommentComposer, type CommentComposerHandle } from "#src/sharing/commentComposer.tsx";
import { IconButton } from "#src/ui/button.tsx";
import { buildCommentAnchorFromSelection, quoteOf, rangeOf } from "./buildAnchor.ts";
import type { DocumentComments } from "./useDocumentComments.ts";

/** Begins a thread: about the words that are selected when somebody begins to write, else about the whole document. */
export function NewComment({ comments }: { comments: DocumentComments }) {
  const { t } = useTranslation("kivdoc");
  const { documentId, editor, place, setPlace, focusRequest, returnToText, create, writing } = comments;
  const box = useRef<HTMLDivElement>(null);
  const composer = useRef<CommentComposerHandle>(null);
  const selected = useEditorState({
    editor,
    // While a place is held this yields a constant, so selecting other text does not change the
    // quote.
    selector: () => (place ? "" : quoteOf(editor.state.doc, rangeOf(editor.state.selection))),
  });
  // The rail may be opened by the same request; the effect runs after mounting, when the
  // composer's ref is set.
  useEffect(() => {
    if (focusRequest?.field === "new") composer.current!.focus();
  }, [focusRequest]);
  const quote = place?.selected_text ?? selected;
  // The keyboard is handed back before `create` is awaited, so the person need not wait for the
  // request. `place` is the value from this render and still reaches `create` if the blur clears
  // the state meanwhile.
  const submit = async (comment: CreateCommentRequest) => {
    // on with the text, behind the words
    const hasKeyboard = box.current?.contains(document.activeElement);
    if (place && hasKeyboard) returnToText();
    await create(comment, place);
  };
  // Called from a timeout after blur, because during the event the next element does not have the
  // focus yet. Moving between the field and a button in the box therefore keeps the place.
  const leave = () => {
    // also when the whole window is left, the field keeps the keyboard
    if (!box.current?.contains(document.activeElement) && composer.current?.isEmpty()) setPlace(null);
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- its field has the keyboard
    <div
      ref={box}
      className="shrink-0 pt-2 pr-4 pb-4"
      onFocus={() =>
        !place && composer.current?.isEmpty() && setPlace(buildCommentAnchorFromSelection(editor.state))
      }
      onBlur={() => setTimeout(leave)}
    >
      {quote && (
        <div className="mb-2 flex items-start gap-1">
          <blockquote className="line-clamp-2 min-w-0 flex-1 border-l-2 border-warning-mark pl-2 text-sm text-muted">
            {quote}
          </blockquote>
          {place && (
            <IconButton
              size="small"
              label={t("comments.dropPlace", "改为评论全文")}
              onClick={() => {
                setPlace(null);
                // The selection is collapsed to its end, since without a place the quote is read
                // from it again and the words just dropped would reappear.
                editor.commands.setTextSelection(editor.state.selection.to);
                composer.current!.focus();
              }}
            >
              <X size={14} />
            </IconButton>
          )}
        </div>
      )}
      <CommentComposer
        ref={composer}
        isLow
        draftKey={`kivdoc:${documentId}`}
        placeholder={t("comments.new", "添加评论…")}
        onSubmit={submit}
        {...writing}
      />
    </div>
  );
}

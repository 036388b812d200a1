import { ArrowUp, X } from "lucide-react";
import { type RefObject, useEffect, useImperativeHandle, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { CommentRecord, CreateCommentRequest } from "#protocol/api/comment.ts";
import { newId } from "#protocol/ids.ts";
import { failureText } from "#src/services/failureText.ts";
import { ApiError } from "#src/services/api.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import type { CommentFiles } from "./commentFiles.ts";
import type { MentionCandidate } from "./mentionCandidate.ts";
import {
  type CommentDraft,
  canSubmitCommentComposer,
  NO_DRAFT,
  useCommentDraft,
} from "./comments/commentDraft.ts";
import { ChosenImages, ImageButton, useCommentImages } from "./comments/commentImages.tsx";
import { caretToEnd } from "#src/ui/editing.ts";
import { MentionField } from "./comments/mentionField.tsx";
import { mentionedIn, textOf, writtenBehind } from "./comments/segments.ts";
import { useUserCard } from "./comments/userCard.tsx";

export interface CommentComposerProps {
  ref?: RefObject<CommentComposerHandle | null>;
  /**
   * The name under which half-written words are kept on this computer: "record:ID". With another one it is another
   * composer: give it as `key`, too.
   */
  draftKey: string;
  /** Whoever can be mentioned; with `onMentionQuery` those who fit the words behind the "@". */
  candidates: readonly MentionCandidate[];
  /** Looks for people in places with more of them than `candidates` holds. */
  onMentionQuery?: ((query: string) => void) | undefined;
  placeholder?: string | undefined;
  /** Where pictures go with comments. */
  files?: CommentFiles | undefined;
  /** Whether the field has one line until somebody writes in it. */
  isLow?: boolean;
  /** The words with which the field begins, unless there are half-written ones. */
  initial?: CommentDraft | undefined;
  /** Leaves a comment that stands already as it is. */
  onCancel?: () => void;
  /** Refuses with the error when it couldn't be sent; the words stay in the field then. */
  onSubmit: (comment: CreateCommentRequest) => Promise<unknown>;
}

export interface CommentComposerHandle {
  /** Has what is written next answer this comment. */
  replyTo(comment: CommentRecord): void;
  focus(): void;
  isEmpty(): boolean;
}

/** The field for a new comment, with "@" for people. */
export function CommentComposer(props: CommentComposerProps) {
  const {
    ref,
    draftKey,
    candidates,
    onMentionQuery,
    files,
    isLow = false,
    initial,
    onCancel,
    onSubmit,
  } = props;
  const { t } = useTranslation("record");
  const { placeholder = t("comments.placeholder", "添加评论，输入 @ 提及成员") } = props;
  const [draft, changeDraft] = useCommentDraft(draftKey, initial);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState("");
  const field = useRef<HTMLDivElement>(null);
  const { showUser, card } = useUserCard();
  const { segments, replyTo, images = [] } = draft;
  const body = textOf(segments).trim();
  const { uploading, add: addImages } = useCommentImages({
    files,
    count: images.length,
    onUploaded: (image) => changeDraft((now) => ({ ...unsent(now), images: [...(now.images ?? []), image] })),
    onFailed: setError,
  });
  const canSend = canSubmitCommentComposer(draft) && uploading.length === 0;

  const answer = (comment: CommentRecord | null) => {
    changeDraft((now) => ({ ...unsent(now), replyTo: comment }));
    caretToEnd(field.current!);
  };
  useImperativeHandle(ref, () => ({
    replyTo: answer,
    focus: () => caretToEnd(field.current!),
    isEmpty: () => !canSubmitCommentComposer(draft) && uploading.length === 0,
  }));

  const isForEditing = initial !== undefined;
  useEffect(() => {
    if (isForEditing) caretToEnd(field.current!);
  }, [isForEditing]);

  const submit = async () => {
    if (!canSend || isBusy) return;
    const requestId = draft.requestId ?? newId();
    changeDraft((now) => ({ ...now, requestId }));
    setBusy(true);
    setError("");
    try {
      await onSubmit({
        body,
        mention_user_ids: mentionedIn(segments, candidates),
        client_request_id: requestId,
        ...(replyTo && { parent_id: replyTo.id }),
        ...(images.length > 0 && { attachment_ids: images.map(({ file_id }) => file_id) }),
      });
      changeDraft((now) => ({
        segments: writtenBehind(segments, now.segments),
        replyTo: now.replyTo?.id === replyTo?.id ? null : now.replyTo,
        images: now.images?.filter(({ file_id }) => !images.some((sent) => sent.file_id === file_id)) ?? [],
      }));
    } catch (failure) {
      const isLost = failure instanceof ApiError && failure.status === 0;
      setError(
        isLost
          ? t("comments.recoverableSubmitFailed")
          : failureText(failure, t("comments.createFailed", "发送评论失败")),
      );
    }
    setBusy(false);
  };

  const cancel = () => {
    changeDraft(() => NO_DRAFT);
    onCancel?.();
  };

  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- its field has the keyboard
    <div
      onKeyDown={(event) => {
        if (!onCancel || event.key !== "Escape" || event.defaultPrevented) return;
        event.preventDefault();
        cancel();
      }}
      className="group/composer rounded-sheet border border-line-strong bg-raised focus-within:border-muted/70"
    >
      {replyTo && (
        <div className="flex items-center gap-1 border-b border-line py-1 pr-1.5 pl-3 text-sm text-muted">
          <span className="min-w-0 flex-1 truncate">
            {t("comments.replyingTo", "回复")} {replyTo.author_name}
          </span>
          <IconButton size="small" label={t("comments.cancelReply", "取消回复")} onClick={() => answer(null)}>
            <X size={14} />
          </IconButton>
        </div>
      )}
      <MentionField
        ref={field}
        value={segments}
        onChange={(next) => changeDraft((now) => ({ ...unsent(now), segments: next }))}
        candidates={candidates}
        onMentionQuery={onMentionQuery}
        placeholder={placeholder}
        // what is written on a changed comment would go with its field
        isBusy={isBusy && isForEditing}
        onEnter={() => void submit()}
        onShowUser={showUser}
        onFiles={addImages}
        isLow={isLow}
      />
      <ChosenImages
        files={files}
        images={images}
        uploading={uploading}
        onRemove={(id) =>
          changeDraft((now) => ({
            ...unsent(now),
            images: now.images?.filter(({ file_id }) => file_id !== id) ?? [],
          }))
        }
      />
      <div
        className={cx(
          "flex items-end gap-1 px-1.5 pb-1.5",
          isLow && !canSend && !isBusy && !error && "not-group-focus-within/composer:hidden",
        )}
      >
        <p role="alert" className="min-w-0 flex-1 px-1.5 text-sm text-danger">
          {error}
        </p>
        {addImages && (
          <ImageButton
            onChoose={(chosen) => {
              addImages(chosen);
              field.current?.focus();
            }}
          />
        )}
        {onCancel && (
          <IconButton label={t("comments.cancelEdit", "取消编辑")} onClick={cancel}>
            <X size={16} />
          </IconButton>
        )}
        <IconButton
          label={t("comments.submit", "发送评论")}
          variant={canSend ? "primary" : "ghost"}
          className={canSend ? undefined : "bg-hover"}
          disabled={!canSend}
          loading={isBusy}
          onClick={() => {
            void submit();
            field.current?.focus();
          }}
        >
          <ArrowUp size={16} />
        </IconButton>
      </div>
      {card}
    </div>
  );
}

/** What is changed after a try is another comment. */
const unsent = ({ segments, replyTo, images = [] }: CommentDraft): CommentDraft => ({
  segments,
  replyTo,
  images,
});

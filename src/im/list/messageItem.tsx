/*
 * Puts together one message: where it was forwarded from, what it quotes, its body, the state of
 * an agent's answer, a failure to send, reactions, thread link and actions. A recalled message
 * takes another way and shows only a notice. Retrying and discarding go to the store, editing a
 * recalled text again goes through MessageHandlersContext. MessageMarks is separate, for use
 * beside the time.
 */
import { Forward, Pin, Reply } from "lucide-react";
import { use } from "react";
import { useTranslation } from "react-i18next";
import type { IMErrorCode } from "#protocol/api/im.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { labelled } from "#src/services/phrases.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { IMMessageActionBar } from "../actions/actionBar.tsx";
import { jumpToMessage } from "../actions/jump.ts";
import { buildIMPreviewText, type IMMessage } from "../model/messages.ts";
import { MessageHandlersContext } from "../panel/handlers.ts";
import { useIMStore } from "../useIMStore.ts";
import { IMAgentReplyStatus } from "./agentReplyStatus.tsx";
import { IMMessageBody, OWN_WORDS } from "./messageBody.tsx";
import { IMReactionBar } from "./reactionBar.tsx";
import { useRecalledWords } from "./recalled.ts";
import { ThreadLink } from "./threadLink.tsx";

interface MessageItemProps {
  message: IMMessage;
  /**
   * Puts the message on the right, and is needed for the button that edits a recalled text again.
   */
  isMine: boolean;
  /**
   * Without it there is neither a retry of an agent's answer nor editing again; resending a failed
   * message doesn't ask for it.
   */
  canWrite: boolean;
}

/** What a message says, with all that belongs to it. */
export function MessageItem({ message, isMine, canWrite }: MessageItemProps) {
  const { metadata, _failed } = message;
  const retryAgentReply = useIMStore((state) => state.retryAgentReply);
  // Stands after the store hook, since hooks have to run in the same order before and after a
  // message is recalled.
  if (message.is_deleted) return <Recalled message={message} isMine={isMine} canWrite={canWrite} />;
  // Only one's own bare words get the sheet here. With a file_id, the body puts the words on a
  // sheet of their own, and a second one around it would enclose the attachment, too.
  const hasBubble = isMine && message.content.trim() !== "" && !metadata.card && !metadata.file_id;
  // An id of 0 leaves the data attribute out. A message on its way is dimmed until it is
  // confirmed; a failed one is shown in full strength, with its failure below.
  return (
    <div
      data-message-id={message.id || undefined}
      className={cx("group/message relative flex max-w-full min-w-0 flex-col", isMine && "items-end")}
    >
      {metadata.forwarded_from && <ForwardedFrom {...metadata.forwarded_from} />}
      {message.reply_to_preview && <Quote message={message} />}
      <div
        className={cx(
          "max-w-full min-w-0",
          hasBubble && OWN_WORDS,
          message._optimistic && !_failed && "opacity-70",
        )}
      >
        <IMMessageBody message={message} isMine={isMine} />
      </div>
      <IMAgentReplyStatus
        message={message}
        onRetry={metadata.agent_can_retry && canWrite ? retryAgentReply : undefined}
      />
      {_failed && <Failure message={message} />}
      <IMReactionBar message={message} />
      <ThreadLink message={message} />
      <IMMessageActionBar message={message} />
    </div>
  );
}

/**
 * The button needs _recalledContent, the text kept from before the recall; where that is missing,
 * only the notice shows.
 */
function Recalled({ message, isMine, canWrite }: MessageItemProps) {
  const { t } = useTranslation("kivchat");
  const { onReEdit } = use(MessageHandlersContext);
  return (
    <p data-message-id={message.id} className="text-sm text-faint">
      {useRecalledWords(message)}
      {isMine && canWrite && message._recalledContent && (
        <Button variant="link" size="small" className="ml-2" onClick={() => onReEdit(message)}>
          {t("reEdit", "重新编辑")}
        </Button>
      )}
    </p>
  );
}

function ForwardedFrom({ original_sender_name: name }: { original_sender_name: string }) {
  const { t } = useTranslation("kivchat");
  return (
    <p className="mb-0.5 flex items-center gap-1 text-xs text-faint">
      <Forward size={12} aria-hidden />
      {t("forwardedFrom", "转发自 {{name}}", { name })}
    </p>
  );
}

/** The message that this one answers; a press leads there. */
function Quote({ message }: { message: IMMessage }) {
  const { t } = useTranslation("kivchat");
  // The preview is certain to exist, because MessageItem draws a quote only if there is one.
  const { reply_to_preview: quoted, reply_to_id: id, conversation_id } = message;
  const { sender_name: name, message_type, content, card, is_deleted } = quoted!;
  // Without the id of the quoted message the button is disabled, so the jump is never called
  // without one. A recalled original shows a notice in place of its words.
  return (
    <button
      type="button"
      disabled={!id}
      onClick={() => void jumpToMessage(conversation_id, id!)}
      className="mb-1 flex max-w-full items-center gap-1.5 rounded-control text-left text-sm text-muted enabled:hover:text-foreground"
    >
      <Reply size={12} aria-hidden className="shrink-0" />
      <span className="truncate">
        {is_deleted
          ? t("quotedMessageRecalled", "消息已撤回")
          : labelled(name, buildIMPreviewText(message_type, content, card))}
      </span>
    </button>
  );
}

/**
 * The satisfies clause has the compiler check that these are real error codes, while the declared
 * type lets any string be looked up. A code that isn't listed gives undefined.
 */
const REASONS: Partial<Record<string, TextKey>> = {
  BLOCKED: "kivchat:blockedByPeer",
  MESSAGE_TOO_LONG: "kivchat:messageTooLong",
} satisfies Partial<Record<IMErrorCode, TextKey>>;

function Failure({ message }: { message: IMMessage }) {
  // The first namespace is the default; the second is there for the label of the delete button.
  const { t } = useTranslation(["kivchat", "common"]);
  const retryFailedMessage = useIMStore((state) => state.retryFailedMessage);
  const discardFailedMessage = useIMStore((state) => state.discardFailedMessage);
  // A message without a code, or with one not listed above, gets the general words for a failed
  // sending.
  const reason = REASONS[message._failure ?? ""];
  // While a retry runs, its button shows that it is loading and changes its label; the message can
  // still be discarded.
  return (
    <p role="alert" className="mt-1 flex flex-wrap items-center gap-2 text-sm text-danger">
      {reason ? t(reason) : t("sendFailed", "发送失败")}
      <Button size="small" loading={message._retrying} onClick={() => void retryFailedMessage(message)}>
        {message._retrying ? t("retryingSend", "正在重新发送…") : t("retrySend", "重新发送")}
      </Button>
      <Button size="small" variant="ghost" onClick={() => discardFailedMessage(message)}>
        {t("common:delete", "删除")}
      </Button>
    </p>
  );
}

/** The marks beside the time of a message. */
export function MessageMarks({ message }: { message: IMMessage }) {
  // A recalled message keeps its pin but no longer says that it was edited.
  const { t } = useTranslation("kivchat");
  return (
    <>
      {message.is_pinned && <Pin size={11} role="img" aria-label={t("pinned", "已置顶")} />}
      {message.edited_at && !message.is_deleted && t("edited", "已编辑")}
    </>
  );
}

/*
 * Draws one message of a person, from its author row down to its words. The words and blocks come
 * apart in one step; blocks then go by kind to reference chips or to filled-in forms, and one that
 * neither test accepts isn't drawn. Plain words and the text of forms end in the same folding
 * bubble, whose open state lies in the kept choices, so it outlasts the bubble when the list takes
 * it off the screen. The editing form takes the place of the words while a guest edits, and is
 * loaded on demand, as are the answers of a preset.
 */
import { GraduationCap, Pencil } from "lucide-react";
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import type { ContentBlock } from "#protocol/agent/messages.ts";
import { subagentOf } from "#protocol/agent/subagents.ts";
import { FROM_WIDGET } from "#protocol/agent/widgets.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { useUserProfile, useUserProfileCache } from "#src/accounts/userProfileCache.ts";
import { contextRefFromBlock } from "#src/chat/runtime/contextReferences.ts";
import { extractConversationReference } from "#src/chat/runtime/conversationReference.ts";
import { expertOfBlock } from "#src/chat/runtime/experts.ts";
import { isPresetBlock, presetOfBlock, presetTitle, promptOfPreset } from "#src/chat/runtime/presets.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { Badge } from "#src/ui/badge.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { Chip } from "#src/ui/chips.tsx";
import { cx } from "#src/ui/className.ts";
import { CopyButton } from "#src/ui/copy.tsx";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { formatSmartTime } from "#src/ui/times.ts";
import { LONG_MESSAGE } from "../constants.ts";
import { messageKey, useKeptOpen } from "../kept.ts";
import { MessageAttachmentView } from "./messageAttachmentView.tsx";
import { ContextReferenceChip } from "./contextReferenceChip.tsx";
import { useGuestWords } from "./guestWords.ts";
import { ReplyQuotePreview } from "../replyQuotePreview.tsx";
import { QuestionActions } from "../rewind/turnActions.tsx";
import { ReplyButton, SHOWN_ON_HOVER } from "./messageFooter.tsx";

export interface UserMessageBubbleProps {
  message: ChatMessage;
  sessionId: string;
  tabScopeKey: string | null;
}

/** What a person asked, with everything that they gave along. */
export function UserMessageBubble({ message, sessionId, tabScopeKey }: UserMessageBubbleProps) {
  const { t } = useTranslation("chat");
  // A message without this field counts as one without attachments, so the sum of lengths below
  // works for both.
  const { attachments_json: attachments = [] } = message;
  const { words, blocks } = extractConversationReference(message);
  const references = blocks.filter((block) => contextRefFromBlock(block));
  // The place within this filtered list goes into the id of each form: the first one of message m1
  // gets "m1/0". So its fold is kept apart from that of the message's own words.
  const forms = blocks.filter(isPresetBlock);
  const author = useAuthor(message);
  const guest = useGuestWords(message, sessionId);
  // Undefined while the form is open already, and where there is no guest or it can't begin. The
  // author row takes undefined as the sign to leave out the pencil.
  const edit = guest?.canBegin && !guest.isEditing ? () => guest.setEditing(true) : undefined;
  return (
    <article aria-label={author.name} className="group/turn flex flex-col items-end gap-1.5 pl-12">
      {/* a subagent has its task from another agent */}
      {!subagentOf(sessionId) && (
        <UserMessageAuthor
          message={message}
          sessionId={sessionId}
          words={words}
          author={author}
          onEdit={edit}
        />
      )}
      {message.reply_to_preview && (
        <ReplyQuotePreview
          sessionId={sessionId}
          messageId={message.reply_to_message_id}
          preview={message.reply_to_preview}
          className="max-w-80"
        />
      )}
      {references.length + attachments.length > 0 && (
        <div className="flex max-w-full flex-wrap justify-end gap-1.5">
          {references.map((block, place) => (
            <ContextReferenceChip key={place} block={block} tabScopeKey={tabScopeKey} />
          ))}
          {attachments.map((attachment, place) => (
            <MessageAttachmentView
              key={attachment.file_id ?? place}
              attachment={attachment}
              message={{ id: message.id, sessionId }}
              tabScopeKey={tabScopeKey}
            />
          ))}
        </div>
      )}
      {forms.map((block, place) => (
        <ComposerPresetParams key={place} block={block} id={`${message.id}/${place}`} />
      ))}
      {guest?.isEditing ? (
        <LateParts>
          <SharedMessageEditForm
            message={message}
            sessionId={sessionId}
            shareId={guest.shareId}
            onCancel={() => guest.setEditing(false)}
          />
        </LateParts>
      ) : (
        words.trim() && <CollapsibleMessage id={message.id} text={words} />
      )}
      {typeof message.metadata?.["edited_at"] === "string" && (
        <span className="text-xs text-faint">{t("sharedMessageEdit.edited", "已编辑")}</span>
      )}
    </article>
  );
}

/** A message of the person; a long text shows its beginning. */
function CollapsibleMessage({ id, text, title }: { id: string; text: string; title?: string }) {
  const { t } = useTranslation("chat");
  // The fold is looked up by id and not held by this component alone, so a search hit or a jump
  // can open it from outside with openKept and the same key.
  const [isOpen, setOpen] = useKeptOpen(messageKey(id));
  const lines = text.split("\n").length;
  // Either limit is enough. 17 lines of 10 characters fold although they come to only 186 with
  // their line breaks; a single line of 2,000 characters stays whole, and one of 2,001 folds.
  const isLong = lines > LONG_MESSAGE.lines || text.length > LONG_MESSAGE.characters;
  // Folding cuts twice: the text is sliced to 2,000 characters, so that a huge paste doesn't reach
  // the page, and the style then shows eight lines of that. A text of 17 short lines thus shows 8,
  // though the slice leaves it whole.
  const isFolded = isLong && !isOpen;
  return (
    <div className="max-w-full rounded-dialog rounded-tr-[4px] bg-hover px-3 py-2">
      {title && <div className="mb-0.5 text-sm text-muted">{title}</div>}
      <p
        data-words={title ? undefined : id}
        dir="auto"
        className={cx("[overflow-wrap:anywhere] whitespace-pre-wrap", isFolded && "line-clamp-8")}
      >
        {isFolded ? text.slice(0, LONG_MESSAGE.characters) : text}
      </p>
      {isLong && (
        <Button
          size="small"
          variant="quiet"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
          className="mt-1 -ml-2"
        >
          {!isFolded
            ? t("message.collapse", "收起")
            : lines > LONG_MESSAGE.lines
              ? t("message.expandFull", "展开全文 ({{lines}} 行)", { lines })
              : t("message.expandLong", "展开全文")}
        </Button>
      )}
    </div>
  );
}

/** What the person has filled in, as the agent got it. */
function ComposerPresetParams({ block, id }: { block: ContentBlock; id: string }) {
  // The first namespace is the default one, so keys without a prefix are sought in composerPreset;
  // those of experts need their "context:" prefix.
  const { t } = useTranslation(["composerPreset", "context"]);
  // Experts are tested first and end here. One without an id has no name to show, so the chip says
  // that the expert has left.
  const expert = expertOfBlock(block);
  if (expert)
    return (
      <Chip
        icon={<GraduationCap aria-hidden />}
        label={expert.id ? expert.name : t("context:experts.left", "专家已离开")}
      />
    );
  // May find nothing. The block then still shows its prompt under a general title, and only a
  // block with neither preset nor prompt draws nothing.
  const preset = presetOfBlock(block);
  const title = preset ? presetTitle(preset) : t("blockCard.presetTitle", "提交的参数");
  // A prompt wins over the single answers: PresetAnswers is drawn, and its module needed, only
  // where there is none.
  const prompt = promptOfPreset(block);
  if (prompt) return <CollapsibleMessage id={id} title={title} text={prompt} />;
  return (
    preset && (
      <LateParts>
        <PresetAnswers preset={preset}>
          {(text) => <CollapsibleMessage id={id} title={title} text={text} />}
        </PresetAnswers>
      </LateParts>
    )
  );
}

/**
 * The module exports the form by name, so it is wrapped into an object with a default, the shape
 * that the import of PresetAnswers below has by itself.
 */
const SharedMessageEditForm = late(async () => {
  const { SharedMessageEditForm: Form } = await import("./sharedMessageEditForm.tsx");
  return { default: Form };
});
const PresetAnswers = late(() => import("./presetAnswers.tsx"));

/**
 * Finds out who wrote the message, from the cached profile first and from the message or the own
 * account while that is missing. The profile is asked for after drawing, so a first drawing may
 * show the fallback name and no avatar.
 */
function useAuthor(message: ChatMessage) {
  const own = useAuthStore((state) => state.user);
  // A message without a sender is taken as one's own.
  const userId = message.sender_user_id ?? own?.id;
  const profile = useUserProfile(userId);
  useEffect(() => {
    // Bound to the id, so that drawing again, as while text streams in, doesn't ask for the same
    // profile again.
    if (userId) useUserProfileCache.getState().ensureProfiles([userId]);
  }, [userId]);
  // The own account may lend its name only to own messages; otherwise a stranger whose profile is
  // missing would appear under the reader's name.
  const account = userId === own?.id ? own : undefined;
  // Empty strings are passed over as well as missing values: an empty nickname in the profile
  // gives way to the name sent with the message. If nothing is left the name is "", and the author
  // row then draws no avatar.
  const name =
    profile?.nickname || message.sender_display_name || account?.nickname || account?.username || "";
  return { name, userId, avatarUrl: profile?.avatar };
}

interface UserMessageAuthorProps {
  message: ChatMessage;
  sessionId: string;
  words: string;
  author: ReturnType<typeof useAuthor>;
  /** Changes the words in their place, where that can be done. */
  onEdit: (() => void) | undefined;
}

/**
 * The actions and the time share one span that follows SHOWN_ON_HOVER, while badge and name stay
 * outside it. Reply and copy need words, so a message of attachments alone, or of mere spaces, has
 * neither.
 */
function UserMessageAuthor({
  message,
  sessionId,
  words,
  author: { name, userId, avatarUrl },
  onEdit,
}: UserMessageAuthorProps) {
  // The language goes into the formatted time, which therefore changes with it.
  const { t, i18n } = useTranslation("chat");
  return (
    <div className="flex max-w-full items-center gap-2 text-sm text-muted">
      <span className={cx("flex shrink-0 items-center", SHOWN_ON_HOVER)}>
        <QuestionActions sessionId={sessionId} message={message} />
        {onEdit && (
          <IconButton size="small" label={t("common:edit", "编辑")} onClick={onEdit}>
            <Pencil size={14} />
          </IconButton>
        )}
        {words.trim() && (
          <>
            <ReplyButton sessionId={sessionId} messageId={message.id} text={words} />
            <CopyButton text={words} />
          </>
        )}
        <time dateTime={message.created_at} className="ml-1 text-xs text-faint tabular-nums">
          {formatSmartTime(message.created_at, i18n.language)}
        </time>
      </span>
      <AgentModeBadge {...message} />
      <span className="truncate">{name}</span>
      {name && <UserAvatar name={name} avatarUrl={avatarUrl} seed={userId} size={24} decorative />}
    </div>
  );
}

/**
 * Says in which mode the message was sent; the usual one needs no sign. Not all that stands here was typed by the
 * person.
 */
function AgentModeBadge({
  metadata,
  sender_user_id: senderId,
}: Pick<ChatMessage, "metadata" | "sender_user_id">) {
  // At most one badge shows, and the first match wins: a message sent from a widget in plan mode
  // names only the widget. An asker who is also the sender is skipped, and the mode gets its turn.
  const { t } = useTranslation("chat");
  if (metadata?.triggered_by === FROM_WIDGET)
    return (
      <Badge className="@max-[440px]/list:hidden">{t("widgetSendPrompt.badge", "来自 widget 点击")}</Badge>
    );
  // whose name stands beside it anyway
  if (metadata?.asker && metadata.asker.userId !== senderId)
    return <Badge>{t("asker.badge", "来自「{{name}}」", { name: metadata.asker.name })}</Badge>;
  // Compared with the three known modes before it becomes part of a translation key, so any other
  // value draws nothing instead of a raw key.
  const mode = metadata?.["agentMode"];
  return (
    (mode === "ask" || mode === "plan" || mode === "group") && <Badge>{t(`agentMode.${mode}.name`)}</Badge>
  );
}

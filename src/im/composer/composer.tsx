/*
 * Draws the writing area of one conversation and sends what stands in it as a new message or as a
 * change to an old one. The words, card, files and task live in the writing state that useWriting
 * reads, not in the component: typing and chips change it through changeWriting, and the fresh
 * state is drawn again. Enter and the send button run the same send, which chooses between
 * submitEdit, sendWriting and a question about card access first. Focus goes back to the field by
 * hand after tasks, menus and the emoji picker, because the keyboard may still be with them.
 */
import { ArrowUp, AtSign, FileText, Pencil, Reply, Smile, Table2, X } from "lucide-react";
import { type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { IM_LIMITS } from "#protocol/api/im.ts";
import { useDisplayNames } from "#src/accounts/userProfileCache.ts";
import { text } from "#src/bridge/values.ts";
import { AttachedChip } from "#src/chat/composer/attachmentChips.tsx";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { isFocusInUse, mayTakeFocus } from "#src/ui/focus.ts";
import { wasPointerUsedLast } from "#src/ui/lastInput.ts";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { toast } from "#src/ui/toast.tsx";
import { IMEmojiPicker } from "../emoji/emojiPicker.tsx";
import { COUNTED_BEFORE_LIMIT } from "../model/constants.ts";
import { useMembers } from "../model/members.ts";
import { summaryOf } from "../model/messages.ts";
import type { ComposerTask } from "../panel/handlers.ts";
import { useSteadyConversation } from "../useConversations.ts";
import { useIMStore } from "../useIMStore.ts";
import { AttachButtons } from "./attachButtons.tsx";
import { addPendingFiles } from "./files.ts";
import { canMentionAll, mentionsOf } from "./mentions.ts";
import { PendingFiles } from "./pendingFiles.tsx";
import { IMRichInput, type IMRichInputHandle } from "./richInput.tsx";
import { offerCardAccess } from "../pickers/offerCardAccess.ts";
import { sendWriting, submitEdit } from "./sendWriting.ts";
import { withTask } from "./task.ts";
import { useMentionEntries } from "./useMentionEntries.tsx";
import { changeWriting, leaveWriting, useWriting } from "./writing.ts";

export interface IMComposerProps {
  conversationId: string;
  /** What somebody has chosen to do with a message, for the field to take up. */
  task: ComposerTask | null;
  /** Called when the field has taken that up. */
  onTaskEnd: () => void;
}

/** Where people write to each other. */
export function IMComposer({ conversationId, task, onTaskEnd }: IMComposerProps) {
  const { t } = useTranslation(["kivchat", "record"]);
  // The conversation has to be in the store for as long as this is mounted; nothing below copes
  // with it being absent.
  const conversation = useSteadyConversation(conversationId)!;
  const members = useMembers(conversationId);
  const people = useMentionEntries(conversation);
  const writing = useWriting(conversationId);
  const { editing, card, files, isHeld } = writing;
  const input = useRef<IMRichInputHandle>(null);

  // The cleanup keeps the id it was made with, so on a switch from one conversation to another
  // leaveWriting gets the one that is left, before the new one takes the focus.
  useEffect(() => {
    // the arrow keys pass by here on their way to the next tab
    const isPassing = document.activeElement?.role === "tab" && !wasPointerUsedLast();
    if (!isPassing && !isFocusInUse()) input.current!.focus();
    return () => leaveWriting(conversationId);
  }, [conversationId]);
  // The task is merged into the writing before onTaskEnd is called, so it is already kept when the
  // owner hears of it. A task that stayed set would be merged again whenever onTaskEnd became a
  // new function.
  useEffect(() => {
    if (!task) return;
    changeWriting(conversationId, (now) => withTask(now, task));
    onTaskEnd();
    // the message to change isn't in the field yet
    requestAnimationFrame(() => writeOn(input));
  }, [conversationId, task, onTaskEnd]);

  // During an edit the field shows the edit's own text, while the unsent draft stays untouched in
  // writing.content and comes back afterwards.
  const content = editing ? editing.content : writing.content;
  const isTooLong = content.trim().length > IM_LIMITS.content;
  // Files already on their way belong to a sending that has begun, so they don't count as
  // something new to send. An edit carries neither card nor files.
  const hasMore = !editing && (card || files.some((file) => !file.isSending));
  // Blank words are enough if something goes with them: with "  " and one waiting file this is
  // true, with "  " and a file that is being sent it is false. A text of exactly the limit may
  // still go.
  const canSend = !isHeld && !isTooLong && (content.trim() !== "" || Boolean(hasMore));
  // Whether the words belong to the edit or to the draft is decided on the state at the moment of
  // the change, not on that of the last drawing.
  const write = (next: string) => {
    changeWriting(conversationId, (now) =>
      now.editing ? { editing: { ...now.editing, content: next } } : { content: next },
    );
    // Others are told of typing only for a new message that has words, not for an edit or for a
    // field that was just emptied.
    if (next && !editing) useIMStore.getState().tellTyping(conversationId);
  };
  const tellTooLong = () =>
    toast.warning(t("messageTooLongDetail", "最多 {{max}} 个字符", { max: IM_LIMITS.content }), {
      id: "im-message-too-long",
      title: t("messageTooLong", "消息过长"),
    });
  // The length comes first because canSend is false for a long text too, and the silent return
  // would then hide the reason.
  const send = () => {
    if (isTooLong) return tellTooLong();
    if (!canSend) return undefined;
    const mentions = mentionsOf(content, members, canMentionAll(conversation));
    // The edit goes before the card: a card that waits beside the draft has no part in a changed
    // message.
    if (editing) return void submitEdit(conversationId, mentions);
    if (!card) return void sendWriting(conversationId, mentions);
    // Nothing is sent until the question about access is answered. If the answer is no,
    // sendWriting isn't called, and words and card stay as they are.
    return void offerCardAccess(card, { conversationIds: [conversationId] }).then((isMeant) =>
      isMeant ? sendWriting(conversationId, mentions) : undefined,
    );
  };
  // An open edit is dropped first and a reply kept beside it is left alone. Escape calls this too,
  // with no task at all, when clearing replyTo changes nothing.
  const giveUpTask = () => changeWriting(conversationId, editing ? { editing: null } : { replyTo: null });

  return (
    <div className="mx-auto w-full max-w-190 px-5">
      <div
        data-im-composer
        className="rounded-sheet border border-line-strong bg-raised focus-within:border-muted/70"
      >
        <Task conversationId={conversationId} onGiveUp={giveUpTask} />
        {!editing && (card || files.length > 0) && (
          <ul className="flex flex-wrap gap-1.5 px-3 pt-2.5">
            {card && (
              <AttachedChip
                sign={card.type === "table" ? <Table2 size={14} /> : <FileText size={14} />}
                label={text(card["name"]) || t("resourceCardDocument", "文档")}
                onRemove={() => changeWriting(conversationId, { card: null })}
              />
            )}
            <PendingFiles conversationId={conversationId} files={files} progress={writing.progress} />
          </ul>
        )}
        <IMRichInput
          ref={input}
          value={content}
          onChange={write}
          people={people}
          placeholder={t("typeMessage", "输入消息…")}
          isBusy={isHeld && Boolean(editing)}
          onEnter={send}
          onEscape={giveUpTask}
          onFiles={(chosen) => addPendingFiles(conversationId, chosen)}
          onTooLong={tellTooLong}
        />
        <div className="flex items-center gap-0.5 px-1.5 pb-1.5">
          {!editing && <AttachButtons conversation={conversation} onChosen={() => writeOn(input)} />}
          {people.length > 0 && (
            <IconButton
              label={t("record:comments.mention", "提及成员")}
              onClick={() => input.current!.insert("@")}
            >
              <AtSign size={15} strokeWidth={1.75} />
            </IconButton>
          )}
          <EmojiButton onPick={(emoji) => input.current!.insert(emoji)} />
          <span className="flex-1" />
          <TextLength length={content.trim().length} />
          <IconButton
            label={t("sendMessage", "发送消息")}
            variant={canSend || isHeld ? "primary" : "ghost"}
            className={canSend || isHeld ? undefined : "bg-hover"}
            loading={isHeld}
            disabled={!canSend && !isHeld}
            onClick={() => {
              // The click has moved the keyboard to the button; the field takes it back at its
              // remembered caret, whether or not anything was sent.
              send();
              input.current!.focus();
            }}
          >
            <ArrowUp size={16} />
          </IconButton>
        </div>
      </div>
      <p role="status" className="h-4 truncate px-3 text-xs text-faint">
        <WhoIsTyping conversationId={conversationId} />
      </p>
    </div>
  );
}

/** Gives the keyboard to the field, once the menu or dialog in which something was chosen has gone. */
function writeOn(input: RefObject<IMRichInputHandle | null>): void {
  // Looks at once and then again while an overlay is open. When the looks are used up it goes on
  // regardless, so an overlay that stays can't keep this running. The composer may be gone by
  // then, hence the optional call.
  const look = (left: number) => {
    // one that fades away still hands the keyboard back to its button
    if (left > 0 && document.querySelector(OVERLAYS)) setTimeout(look, LOOK_MS, left - 1);
    else if (mayTakeFocus()) input.current?.focus();
  };
  look(LOOKS);
}

/**
 * The ending "dialog" matches both the dialog and alertdialog roles.
 */
const OVERLAYS = "[role$=dialog][data-state], [role=menu][data-state]";
const LOOK_MS = 50;
/**
 * With 50 ms between looks, 20 of them wait about one second at most.
 */
const LOOKS = 20;

/** Which message is answered or changed. */
function Task({ conversationId, onGiveUp }: { conversationId: string; onGiveUp: () => void }) {
  const { t } = useTranslation("kivchat");
  const { replyTo, editing } = useWriting(conversationId);
  // The stored message is preferred to the copy in replyTo, so a recall or a change shows here
  // while the answer is being written. If it isn't among the stored messages, the copy is used.
  const held = useIMStore(({ messages }) => messages[conversationId]?.find(({ id }) => id === replyTo?.id));
  if (editing)
    return (
      <TaskLine icon={<Pencil size={14} />} onGiveUp={onGiveUp} giveUp={t("cancelEdit", "取消编辑")}>
        {t("editingMessage", "正在编辑消息")}
      </TaskLine>
    );
  // An edit has returned above, so a reply that waits beside it isn't shown until the edit ends.
  if (!replyTo) return null;
  const name = replyTo.sender_name || t("you", "你");
  return (
    <TaskLine icon={<Reply size={14} />} onGiveUp={onGiveUp} giveUp={t("cancel", "取消")}>
      {t("replyingTo", "正在回复 {{name}}", { name })}
      <span className="ml-2 text-faint">
        {held?.is_deleted ? t("quotedMessageRecalled", "消息已撤回") : summaryOf(held ?? replyTo)}
      </span>
    </TaskLine>
  );
}

interface TaskLineProps {
  icon: ReactNode;
  /**
   * The label of the button that ends the task, already translated.
   */
  giveUp: string;
  onGiveUp: () => void;
  children: ReactNode;
}

const TaskLine = ({ icon, giveUp, onGiveUp, children }: TaskLineProps) => (
  <div className="flex items-center gap-2 border-b border-line py-1 pr-1.5 pl-3 text-sm text-muted">
    <span className="shrink-0">{icon}</span>
    <span className="min-w-0 flex-1 truncate">{children}</span>
    <IconButton size="small" label={giveUp} onClick={onGiveUp}>
      <X size={14} />
    </IconButton>
  </div>
);

/**
 * A chosen emoji isn't inserted at once, because the popover still has the keyboard. It waits in
 * picked until the popover closes, and is inserted in place of the usual return of focus to the
 * button.
 */
function EmojiButton({ onPick }: { onPick: (emoji: string) => void }) {
  const { t } = useTranslation("kivchat");
  const [isOpen, setOpen] = useState(false);
  const picked = useRef<string>(null);
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger>
        <IconButton label={t("insertEmoji", "插入表情")}>
          <Smile size={15} strokeWidth={1.75} />
        </IconButton>
      </PopoverTrigger>
      <PopoverContent
        side="top"
        aria-label={t("insertEmoji", "插入表情")}
        className="w-78 p-0"
        onCloseAutoFocus={(event) => {
          // Closed without a choice: the popover gives the focus back to its button as usual.
          if (!picked.current) return;
          // Without this the button would take the focus away from the field again after the
          // insertion.
          event.preventDefault();
          onPick(picked.current);
          // Otherwise the next closing without a choice would insert the same emoji once more.
          picked.current = null;
        }}
      >
        <IMEmojiPicker
          variant="full"
          onPick={(emoji) => {
            // Set before the popover is told to close, since the closing handler reads it.
            picked.current = emoji;
            setOpen(false);
          }}
        />
      </PopoverContent>
    </Popover>
  );
}

function TextLength({ length }: { length: number }) {
  const { i18n } = useTranslation();
  // The count appears only near the limit. Were the limit 1000 and the margin 100, a length of 900
  // would show nothing and 901 would show the count.
  if (length <= IM_LIMITS.content - COUNTED_BEFORE_LIMIT) return null;
  const format = (value: number) => value.toLocaleString(i18n.language);
  return (
    <span
      className={cx("px-1 text-xs tabular-nums", length > IM_LIMITS.content ? "text-danger" : "text-faint")}
    >
      {format(length)} / {format(IM_LIMITS.content)}
    </span>
  );
}

/**
 * One shared array for all reads. A new empty array from the selector each time would look like a
 * change in the store and cause drawing without end.
 */
const NOBODY: readonly string[] = [];

/**
 * Reads the store by itself, so that people who start and stop typing redraw this line and not the
 * whole composer.
 */
function WhoIsTyping({ conversationId }: { conversationId: string }) {
  const { t } = useTranslation("kivchat");
  const people = useIMStore((state) => state.typing[conversationId] ?? NOBODY);
  const names = useDisplayNames(people);
  if (people.length === 0) return null;
  return people.length === 1
    ? t("typing", "{{name}} 正在输入…", { name: names[people[0]!] ?? "" })
    : t("typingMultiple", "{{count}} 人正在输入…", { count: people.length });
}

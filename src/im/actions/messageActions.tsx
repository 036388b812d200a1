/*
 * Draws the toolbar of one message: reactions, reply, forward and asking an agent as buttons, and
 * the rest in a menu. allowedActions decides what appears. Pinning, reacting and simple recalls
 * run straight from here, while replying, editing and whatever needs a dialog go to the handlers
 * from the panel's context. An open picker or menu locks the list's scrolling and is reported to
 * the parent, so that the toolbar isn't taken away beneath it.
 */
import {
  Bot,
  Copy,
  Ellipsis,
  Forward,
  Pencil,
  Pin,
  PinOff,
  Reply,
  SmilePlus,
  ThumbsUp,
  Undo2,
} from "lucide-react";
import { use, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { copyText } from "#src/ui/copy.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { IMEmojiPicker } from "../emoji/emojiPicker.tsx";
import { LIKE } from "../emoji/emojis.ts";
import { useFileEntries } from "../files/fileEntries.tsx";
import { asWritten } from "../list/plain.ts";
import { ScrollLockContext } from "../list/scrollLock.tsx";
import { type IMMessage, plainContent } from "../model/messages.ts";
import { MessageHandlersContext } from "../panel/handlers.ts";
import { useConversation } from "../useConversations.ts";
import { useIMStore } from "../useIMStore.ts";
import { allowedActions, isLostWhenRecalled } from "./allowed.ts";
import { recallMessage, togglePin } from "./change.ts";
import { toggleReaction } from "./toggleReaction.ts";

interface MessageActionsProps {
  message: IMMessage;
  /** Whether somebody came here by the tab key. */
  takesFocus: boolean;
  /** Called when a menu or picker of the message opens, which then stays with it, or closes. */
  onOpenChange: (isOpen: boolean) => void;
}

export function MessageActions({ message, takesFocus, onOpenChange }: MessageActionsProps) {
  const { t } = useTranslation("kivchat");
  const { onReply, onEdit, onAsk } = use(MessageHandlersContext);
  const setScrollLocked = use(ScrollLockContext);
  // One value for both popups, so they can't be open at the same time.
  const [opened, setOpened] = useState<"emojis" | "menu" | null>(null);
  const bar = useRef<HTMLDivElement>(null);
  const conversation = useConversation(message.conversation_id);
  const ownId = useAuthStore((state) => state.user?.id);
  // Matches agents only, by their agent id; for a person's message sender is normally undefined,
  // which does no harm, as allowedActions asks for the owner only when an agent spoke. It is also
  // undefined until the members are loaded, and a signed-in owner then can't yet recall the
  // agent's words on that ground.
  const sender = useIMStore(({ conversationMembers }) =>
    conversationMembers[message.conversation_id]?.find(({ agent_id: id }) => id === message.sender_id),
  );

  const fileEntries = useFileEntries(message);

  // Focus goes to the first button drawn: the like where reacting is allowed, else whichever comes
  // next.
  useEffect(() => {
    if (takesFocus) bar.current!.querySelector("button")?.focus();
  }, [takesFocus]);
  // The cleanup releases the lock when the popup closes and also when the toolbar is unmounted
  // with it open, for instance because the message went away. Without it the list would stay
  // locked.
  useEffect(() => {
    if (!opened) return undefined;
    setScrollLocked(true);
    return () => setScrollLocked(false);
  }, [opened, setScrollLocked]);
  // Every opening and closing should pass through here, since the local state and the parent's
  // must change together.
  const open = (what: "emojis" | "menu", isOpen: boolean) => {
    setOpened(isOpen ? what : null);
    onOpenChange(isOpen);
  };

  // This return has to stay below all the hooks: React needs the same ones in the same order at
  // every render, whether the conversation is there or not.
  if (!conversation) return null;
  const can = allowedActions(message, conversation, sender, ownId);
  // Empty for a message that has only a file or a card, which then gets no entry for copying.
  const words = plainContent(message.content).trim();
  // What isn't allowed leaves a false value in the list, and the separator is always in it. That
  // is why the menu button further down is drawn only if something besides the separator remains.
  const more = [
    ...fileEntries,
    Boolean(words) && {
      label: t("copyText", "复制文字"),
      icon: <Copy />,
      // An agent's words always count as Markdown. A person's do so only if asWritten returns them
      // unchanged.
      onSelect: () =>
        void copyText(words, {
          // letters and documents would lose signs that people mean as such
          isMarkdown: message.sender_type === "agent" || asWritten(words) === words,
          done: t("copyTextSuccess", "已复制"),
          failed: t("copyTextFailed", "复制失败"),
        }),
    },
    can.canPin && {
      label: message.is_pinned ? t("unpin", "取消置顶") : t("pinMessage", "置顶"),
      icon: message.is_pinned ? <PinOff /> : <Pin />,
      // togglePin reports its own failures, so its promise can be dropped here. The message passed
      // also carries the state that decides between pinning and unpinning.
      onSelect: () => void togglePin(message),
    },
    can.canEdit && {
      label: t("editMessage", "编辑"),
      icon: <Pencil />,
      onSelect: () => onEdit(message),
    },
    "separator" as const,
    can.canRecall && {
      label: t("recallMessage", "撤回"),
      icon: <Undo2 />,
      danger: true,
      // One's own text is recalled at once, as it could be typed again. A file of one's own, or a
      // message recalled by a group's admin from somebody else, first goes to the confirmation
      // that onAsk opens. So do the words of one's own agent, because their sender_id is the
      // agent's and not the person's.
      onSelect: () =>
        isLostWhenRecalled(message, ownId) ? onAsk({ kind: "recall", message }) : void recallMessage(message),
    },
  ];
  return (
    <div
      ref={bar}
      role="toolbar"
      aria-label={t("messageActionsMore", "更多")}
      className="flex gap-0.5 rounded-card border border-line bg-raised p-0.5 shadow-floating"
    >
      {can.canReact && (
        <>
          <IconButton
            size="small"
            label={t("quickReactionLike", "赞")}
            onClick={() => void toggleReaction(message, LIKE)}
          >
            <ThumbsUp size={14} />
          </IconButton>
          <Popover open={opened === "emojis"} onOpenChange={(isOpen) => open("emojis", isOpen)}>
            <PopoverTrigger>
              <IconButton size="small" label={t("addReaction", "添加表情回应")} pressed={opened === "emojis"}>
                <SmilePlus size={14} />
              </IconButton>
            </PopoverTrigger>
            <PopoverContent
              side="top"
              align="end"
              aria-label={t("addReaction", "添加表情回应")}
              data-im-scroll-lock-exempt
              className="w-62 p-1"
              onPointerLeave={() => open("emojis", false)}
            >
              <IMEmojiPicker
                onPick={(emoji) => {
                  // Closing comes first and doesn't wait for the reaction, so the scroll lock is
                  // released even if the request is slow or fails.
                  open("emojis", false);
                  void toggleReaction(message, emoji);
                }}
              />
            </PopoverContent>
          </Popover>
        </>
      )}
      {can.canReply && (
        <IconButton size="small" label={t("reply", "回复")} onClick={() => onReply(message)}>
          <Reply size={14} />
        </IconButton>
      )}
      {can.canForward && (
        <IconButton
          size="small"
          label={t("forward", "转发")}
          onClick={() => onAsk({ kind: "forward", message })}
        >
          <Forward size={14} />
        </IconButton>
      )}
      {can.canAskAgent && (
        <IconButton
          size="small"
          label={t("createAgentTaskFromMessage", "询问 Agent")}
          onClick={() => onAsk({ kind: "askAgent", message })}
        >
          <Bot size={14} />
        </IconButton>
      )}
      {more.some((entry) => entry && entry !== "separator") && (
        <Menu modal={false} open={opened === "menu"} onOpenChange={(isOpen) => open("menu", isOpen)}>
          <MenuTrigger>
            <IconButton size="small" label={t("messageActionsMore", "更多")} pressed={opened === "menu"}>
              <Ellipsis size={14} />
            </IconButton>
          </MenuTrigger>
          <MenuContent align="end" data-im-scroll-lock-exempt>
            <MenuEntries entries={more} />
          </MenuContent>
        </Menu>
      )}
    </div>
  );
}

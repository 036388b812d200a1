/*
 * Draws a conversation as a row of two lines. ConversationRow collects the name, the open and
 * unread state and the menu entries, and passes finished pieces to ConversationRowBox, which
 * handles layout, focus and presses without knowing about conversations. ConversationFace chooses
 * the picture and Preview the last words, each reading the caches or stores it needs.
 */
import { BellOff } from "lucide-react";
import { memo, type ReactNode, useId, useState } from "react";
import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { useAvatar, useDisplayName } from "#src/accounts/userProfileCache.ts";
import { labelled } from "#src/services/phrases.ts";
import { Badge } from "#src/ui/badge.tsx";
import { cx } from "#src/ui/className.ts";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";
import { MoreMenu } from "#src/ui/moreMenu.tsx";
import { IMTime } from "../list/time.tsx";
import { type IMConversation, isGroup, isMentioned } from "../model/conversations.ts";
import { buildIMPreviewText } from "../model/messages.ts";
import { IMAvatar } from "../people/avatar.tsx";
import { useConversationName } from "../useConversations.ts";
import { useIMStore } from "../useIMStore.ts";
import { useConversationEntries } from "./conversationMenu.tsx";

/**
 * The virtual list places its rows by this number, so it has to match the h-12 of
 * ConversationRowBox, which is 48 pixels at the usual root font size. A change to one needs the
 * other.
 */
export const CONVERSATION_ROW_PX = 48;

/** A conversation with its last words. */
export const ConversationRow = memo(function ConversationRow({
  conversation,
  isStop,
}: {
  /**
   * The row is memoized and compares this by identity: a change shows only if the conversation
   * arrives as a new object.
   */
  conversation: IMConversation;
  /** Whether the row is the stop for the tab key; the arrows lead to the others. */
  isStop?: boolean;
}) {
  const { t } = useTranslation("kivchat");
  const { id, unread_count: unread, is_muted: isMuted, last_message_at: time } = conversation;
  const name = useConversationName(conversation);
  // The current conversation stays set while the sidebar shows another view, so the row counts as
  // open only in the inbox.
  const isOpen = useIMStore((state) => state.currentConversationId === id && state.imSidebarView === "inbox");
  const entries = useConversationEntries(conversation);
  // Where the right click happened; null means that the context menu is closed.
  const [menuAt, setMenuAt] = useState<{ x: number; y: number } | null>(null);
  // A muted conversation never looks unread: it gets no bold name and no count, just the bell,
  // though a mention still shows. The time gives way to the button for more on hover or while its
  // menu is open. That button is hidden with sr-only rather than removed, so the keyboard can
  // still reach it.
  return (
    <ConversationRowBox
      id={id}
      isStop={isStop}
      face={<ConversationFace conversation={conversation} name={name} />}
      name={name}
      isActive={isOpen}
      isUnread={unread > 0 && !isMuted}
      onClick={() => useIMStore.getState().setCurrentConversation(id)}
      onMenu={setMenuAt}
      time={
        <>
          <span className="group-hover/row:hidden group-has-[[data-state=open]]/row:hidden">
            {time && <IMTime iso={time} format="conversation" />}
          </span>
          <MoreMenu
            size="small"
            label={t("messageActionsMore", "更多")}
            tabIndex={isStop === false ? -1 : undefined}
            className="relative z-1 -my-1 -mr-1 not-group-hover/row:sr-only focus-visible:not-sr-only data-[state=open]:not-sr-only"
            entries={entries}
          />
          <ContextMenu open={menuAt !== null} anchorPosition={menuAt} onClose={() => setMenuAt(null)}>
            <ContextMenuEntries entries={entries} />
          </ContextMenu>
        </>
      }
      preview={<Preview conversation={conversation} />}
      mark={
        <>
          {isMentioned(conversation) && (
            <span className="text-xs font-semibold text-primary" title={t("mentionMe", "提到我的")}>
              @
            </span>
          )}
          {isMuted && (
            <BellOff size={14} role="img" aria-label={t("mute", "免打扰")} className="text-faint" />
          )}
          {unread > 0 && !isMuted && (
            <>
              <span className="sr-only">{t("unread", "未读")}</span>
              <Badge tone="count">{unread > MOST_COUNTED ? `${MOST_COUNTED}+` : unread}</Badge>
            </>
          )}
        </>
      }
    />
  );
});

/**
 * The highest count written out: 99 shows as 99, and 100 as 99+.
 */
const MOST_COUNTED = 99;

interface ConversationRowBoxProps {
  id: string;
  /**
   * Only an explicit false takes the row out of the tab order; left undefined, the button keeps
   * its natural place, which suits rows used outside a list with arrow keys.
   */
  isStop?: boolean | undefined;
  face: ReactNode;
  name: string;
  time?: ReactNode;
  preview: ReactNode;
  mark?: ReactNode;
  isActive?: boolean;
  isUnread?: boolean;
  /** What a press does, where that isn't plain. */
  title?: string | undefined;
  disabled?: boolean;
  onClick: () => void;
  /**
   * Gets the pointer's place in the viewport, as clientX and clientY give it.
   */
  onMenu?: (place: { x: number; y: number }) => void;
}

/** A row with a face: two lines. */
export function ConversationRowBox({
  id,
  isStop,
  face,
  name,
  time,
  preview,
  mark,
  isActive = false,
  isUnread = false,
  title,
  disabled = false,
  onClick,
  onMenu,
}: ConversationRowBoxProps) {
  // Ties the second line to the button as its description, so a screen reader gets the preview
  // with the name. A title, when given, takes over that part.
  const secondLineId = useId();
  // The name button's ::after covers the whole row, so a press anywhere counts as a press on it.
  // This relies on the outer div being the nearest positioned ancestor. Other controls in the row
  // must be raised above that surface, as the button for more is with z-1; they can't sit inside
  // the name button, since HTML forbids buttons within buttons.
  return (
    <div
      // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the menu of the whole row
      onContextMenu={(event) => {
        // Without a handler the event is left alone and the browser's own menu may open.
        if (!onMenu) return;
        event.preventDefault();
        onMenu({ x: event.clientX, y: event.clientY });
      }}
      className={cx(
        "group/row relative flex h-12 items-center gap-2 rounded-card px-2 select-none",
        isActive ? "bg-surface shadow-raised" : !disabled && "hover:bg-hover",
      )}
    >
      {face}
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-2">
          <button
            type="button"
            data-row={id}
            tabIndex={isStop === false ? -1 : undefined}
            aria-current={isActive || undefined}
            aria-describedby={title ? undefined : secondLineId}
            title={title}
            disabled={disabled}
            onClick={onClick}
            // the whole row is its surface
            className={cx(
              "min-w-0 flex-1 truncate text-left outline-none after:absolute after:inset-0 after:rounded-card focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-ring",
              (isActive || isUnread) && "font-semibold",
            )}
          >
            {name}
          </button>
          <span className="shrink-0 text-xs text-faint tabular-nums">{time}</span>
        </div>
        <div id={secondLineId} className="flex items-center gap-1.5 text-sm text-muted">
          <span className="min-w-0 flex-1 truncate">{preview}</span>
          {mark}
        </div>
      </div>
    </div>
  );
}

function ConversationFace({ conversation, name }: { conversation: IMConversation; name: string }) {
  const { dm_peer_user_id: peerId, avatar_url: picture, id, faces } = conversation;
  // Read before the early return below, because hooks must run in the same order on each render.
  const peerPicture = useAvatar(peerId);
  // Two faces need at least two ids and no picture of the conversation's own. Otherwise that
  // picture comes first, then the peer's.
  if (!picture && faces.length > 1) return <TwoFaces ids={faces} />;
  return (
    <IMAvatar
      name={name}
      seed={peerId ?? id}
      imageUrl={picture || peerPicture}
      group={isGroup(conversation)}
      className="self-center"
    />
  );
}

/**
 * Expects at least two ids, which the caller has checked; further ones are ignored. The second
 * face overlaps the first, and its ring takes the colour of the row's background, which differs
 * when the row is open.
 */
function TwoFaces({ ids }: { ids: readonly string[] }) {
  return (
    <span aria-hidden className="relative size-8 shrink-0">
      <Face id={ids[0]!} className="absolute" />
      <Face
        id={ids[1]!}
        className="absolute top-3 left-3 ring-2 ring-background group-has-aria-current/row:ring-surface"
      />
    </span>
  );
}

/**
 * A component of its own so that the name and avatar hooks run once for each id.
 */
function Face({ id, className }: { id: string; className: string }) {
  return (
    <IMAvatar name={useDisplayName(id)} seed={id} imageUrl={useAvatar(id)} size={20} className={className} />
  );
}

/** The last words of a conversation; in groups with whoever said them. */
function Preview({ conversation }: { conversation: IMConversation }) {
  const { t } = useTranslation("kivchat");
  const {
    last_message_type: type,
    last_message_card: card,
    last_message_preview: preview,
    last_message_sender_id: senderId,
    last_message_sender_name: sender,
  } = conversation;
  // The selector yields a yes or no, so other changes to the user don't render the preview again.
  const isOwn = useAuthStore((state) => state.user?.id === senderId);
  // The reference decides whether there is a last message at all, not the preview text, which may
  // be empty for a message that exists.
  if (!conversation.last_message_reference) return t("previewNoMessages", "暂无消息");
  const words = buildIMPreviewText(type, preview, card) || t("resourceCard", "[资源]");
  // The person's own messages are marked in any conversation, others' only in groups. A sender
  // "Given Family" becomes "Given"; a blank name gives an empty string, and the words then stand
  // alone.
  const who = isOwn ? t("you", "你") : isGroup(conversation) && firstNameOf(sender);
  return who ? labelled(who, words) : words;
}

/** The first name of a person: there is little room. Names in Chinese are one word. */
const firstNameOf = (name: string) => name.trim().split(/\s+/)[0] ?? "";

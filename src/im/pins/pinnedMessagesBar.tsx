/*
 * Shows the pinned messages of a conversation as a bar, with the first in view. usePinnedMessages
 * supplies the list, and without any the bar isn't drawn. With one message, pressing the bar jumps
 * to it and the unpin button sits beside it; with several, the press opens or closes a list in
 * which each row has its own jump and unpin. Unpinning goes through useUnpin, which lets one run
 * at a time.
 */
import { ChevronDown, Pin, PinOff } from "lucide-react";
import { useId, useState } from "react";
import { useTranslation } from "react-i18next";
import { labelled } from "#src/services/phrases.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { togglePin } from "../actions/change.ts";
import { jumpToMessage } from "../actions/jump.ts";
import { getIMMessageKey, type IMMessage } from "../model/messages.ts";
import { pinnedMessageSummary } from "./summary.ts";
import { usePinnedMessages } from "./usePinnedMessages.ts";

/** The pinned messages above the others: one is a press away, several open as a list. */
export function PinnedMessagesBar({
  conversationId,
  canManage,
}: {
  conversationId: string;
  canManage: boolean;
}) {
  const { t } = useTranslation("kivchat");
  // Ties the bar's button to the list through aria-controls, which is set just while the list is
  // drawn, as the id exists only then.
  const listId = useId();
  const pinned = usePinnedMessages(conversationId);
  // Counts only together with hasSeveral: once a single message is left, the list is gone whatever
  // this says.
  const [isExpanded, setExpanded] = useState(false);
  const { unpin, unpinning } = useUnpin();
  const [first] = pinned;
  // Has to stay below the hooks, since React needs the same hooks in the same order on every draw,
  // with pins or without.
  if (!first) return null;
  const hasSeveral = pinned.length > 1;
  // The list lies over the messages, so it is closed before the jump. The bar's own button comes
  // here too when there is just one message.
  const jump = (message: IMMessage) => {
    setExpanded(false);
    void jumpToMessage(conversationId, message.id);
  };
  // Gives false to those who can't manage pins, which React draws as nothing. The class lets rows
  // of the list hide the button until hover or keyboard focus, while in the bar it is always
  // visible.
  const unpinButton = (message: IMMessage, className?: string) =>
    canManage && (
      <IconButton
        size="small"
        label={t("unpin", "取消置顶")}
        disabled={unpinning === message.id}
        onClick={() => void unpin(message)}
        className={className}
      >
        <PinOff size={14} />
      </IconButton>
    );
  return (
    <div className="relative shrink-0 border-b border-line text-sm">
      <div className="flex h-8 items-center pr-3">
        <button
          type="button"
          aria-expanded={hasSeveral ? isExpanded : undefined}
          aria-controls={hasSeveral && isExpanded ? listId : undefined}
          onClick={() => (hasSeveral ? setExpanded(!isExpanded) : jump(first))}
          className="flex h-full min-w-0 flex-1 items-center gap-2 pl-5 text-left -outline-offset-2 hover:bg-hover"
        >
          <Pin size={14} aria-hidden className="shrink-0 text-muted" />
          <span className="shrink-0 font-semibold">{t("pinnedMessages", "置顶")}</span>
          <span className="min-w-0 flex-1 truncate">
            {first.sender_name
              ? labelled(first.sender_name, pinnedMessageSummary(first, t))
              : pinnedMessageSummary(first, t)}
          </span>
          {hasSeveral && (
            <span className="flex shrink-0 items-center gap-1.5 text-muted tabular-nums">
              {pinned.length}
              <ChevronDown
                size={14}
                aria-hidden
                className={cx("transition-transform", isExpanded && "rotate-180")}
              />
            </span>
          )}
        </button>
        {!hasSeveral && unpinButton(first)}
      </div>
      {hasSeveral && isExpanded && (
        <ul
          id={listId}
          className="absolute inset-x-0 top-full z-(--layer-panel) max-h-48 overflow-y-auto border-b border-line bg-raised py-1 shadow-floating"
        >
          {pinned.map((message) => (
            <li
              key={getIMMessageKey(message)}
              className="group/pin flex h-7 items-center pr-3 hover:bg-hover"
            >
              <button
                type="button"
                onClick={() => jump(message)}
                className="flex h-full min-w-0 flex-1 items-center gap-2 pl-5 text-left -outline-offset-2"
              >
                <Pin size={14} aria-hidden className="shrink-0 text-muted" />
                <span className="max-w-40 shrink-0 truncate text-muted">
                  {message.sender_name || message.sender_id.slice(0, 8)}
                </span>
                <span className="min-w-0 flex-1 truncate">{pinnedMessageSummary(message, t)}</span>
              </button>
              {unpinButton(message, "opacity-0 group-hover/pin:opacity-100 focus-visible:opacity-100")}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

/** Unpins messages one after another. */
function useUnpin() {
  // The id of the message being unpinned, or null when none is. It is state and not a ref because
  // the button of that message is disabled by it.
  const [unpinning, setUnpinning] = useState<number | null>(null);
  async function unpin(message: IMMessage): Promise<void> {
    // Only the button of the message under way is disabled, so a press on another row can still
    // arrive here. It is dropped, not queued. The test is against null, so an id of 0 would count
    // as busy too.
    if (unpinning !== null) return;
    setUnpinning(message.id);
    await togglePin(message);
    // Opens the way for the next one; until then every call to unpin returns at once.
    setUnpinning(null);
  }
  return { unpin, unpinning };
}

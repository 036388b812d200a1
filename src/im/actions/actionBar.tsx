import { useCallback, useState } from "react";
import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { cx } from "#src/ui/className.ts";
import type { IMMessage } from "../model/messages.ts";
import { MessageActions } from "./messageActions.tsx";

/** The width that the bar takes, in pixels. */
const WIDTH = 170;

/**
 * What can be done with a message: beside one's own, else over its upper edge. It is there while the pointer is on the
 * message or the keyboard in it: a conversation has hundreds of them.
 */
export function IMMessageActionBar({ message }: { message: IMMessage }) {
  const { t } = useTranslation("kivchat");
  const [isNear, setNear] = useState(false);
  const [hasKeyboard, setKeyboard] = useState(false);
  const [isOpen, setOpen] = useState(false);
  const [isBeside, setBeside] = useState(false);
  const follow = useCallback((place: HTMLElement | null) => {
    const row = place?.parentElement;
    if (!row) return undefined;
    const come = () => {
      const list = row.closest("[role=log]");
      const room = list ? row.getBoundingClientRect().left - list.getBoundingClientRect().left : 0;
      setBeside(room > WIDTH);
    };
    const listeners = {
      focusin: come,
      pointerenter() {
        come();
        setNear(true);
      },
      pointerleave: () => setNear(false),
    };
    // a hundred rows a second come and go: a signal for each would cost more than drawing it
    for (const [type, listener] of Object.entries(listeners)) row.addEventListener(type, listener);
    return () => {
      for (const [type, listener] of Object.entries(listeners)) row.removeEventListener(type, listener);
    };
  }, []);
  /** Notes whether the keyboard is in the bar: whoever has chosen an emoji by the mouse is done here. */
  const showToKeyboard = (focused: Element) => setKeyboard(focused.matches(":focus-visible"));
  const isMine = useAuthStore((state) => state.user?.id === message.sender_id);
  if (message.is_deleted || message.id <= 0) return null;
  const isShown = isNear || hasKeyboard || isOpen;
  return (
    <div
      ref={follow}
      data-im-message-action-bar
      // the list leads the keyboard here, and a dialog that was opened from here leads it back
      tabIndex={-1}
      onFocus={({ currentTarget, target }) => target === currentTarget && showToKeyboard(target)}
      className={cx("absolute z-1", isBeside && isMine ? "top-0 right-full pr-1" : "right-0 -top-6")}
      onBlur={({ currentTarget, relatedTarget }) => {
        if (!currentTarget.contains(relatedTarget)) setKeyboard(false);
      }}
    >
      {isShown ? (
        <MessageActions message={message} takesFocus={hasKeyboard} onOpenChange={setOpen} />
      ) : (
        <button
          type="button"
          tabIndex={-1}
          className="sr-only"
          onFocus={({ target }) => showToKeyboard(target)}
        >
          {t("messageActionsMore", "更多")}
        </button>
      )}
    </div>
  );
}

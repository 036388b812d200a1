import { type KeyboardEvent as ReactKeyboardEvent, useEffect, useRef, useState } from "react";
import { typedKey } from "../ime.ts";
import { isWriting, opensUnasked } from "../lastInput.ts";

/**
 * Dialogs also open by themselves: an agent closes a tab, somebody else has changed something. Whoever is writing then
 * neither loses letters to them nor answers them by the next blank.
 */

/** How soon after something opens a key was still meant for what the person was at before. */
const UNREAD_MS = 500;
const LOOK_MS = 100;
const FIELDS = "input, textarea, [contenteditable]";
const ANSWERS = ["Enter", " ", "Escape"];

/** Whether it shows by now: one that opens while somebody writes waits until they pause. */
export function useInPause(isOpen: boolean): boolean {
  const [{ wasOpen, isWaiting }, setState] = useState({ wasOpen: false, isWaiting: false });
  const waits = wasOpen === isOpen ? isWaiting : isOpen && isWriting();
  if (wasOpen !== isOpen) setState({ wasOpen: isOpen, isWaiting: waits });
  useEffect(() => {
    if (!waits) return;
    const timer = setInterval(() => {
      if (!isWriting()) setState({ wasOpen: true, isWaiting: false });
    }, LOOK_MS);
    return () => clearInterval(timer);
  }, [waits]);
  return isOpen && !waits;
}

/**
 * Gives the keyboard to a dialog itself, as `onOpenAutoFocus`, where the first control would take a key that wasn't
 * meant for it.
 */
export function focusBox(event: Event): void {
  event.preventDefault();
  (event.currentTarget as HTMLElement).focus();
}

/** Keeps keys from a dialog's box that can't have been meant for it. */
export function useUnreadKeys(focusFirst?: (event: Event) => void) {
  const unreadUntil = useRef(0);
  const isUnread = () => performance.now() < unreadUntil.current;
  return {
    isUnread,
    onOpenAutoFocus(event: Event) {
      const isUnasked = opensUnasked();
      unreadUntil.current = isUnasked ? performance.now() + UNREAD_MS : 0;
      const box = event.currentTarget as HTMLElement;
      if (isUnasked && !box.querySelector(FIELDS)) focusBox(event);
      else focusFirst?.(event);
    },
    onKeyDownCapture(event: ReactKeyboardEvent) {
      const key = typedKey(event) ?? "";
      const isLetter = key === " " && (event.target as Element).matches(FIELDS);
      if (!isUnread() || !ANSWERS.includes(key) || isLetter) return;
      event.preventDefault();
      event.stopPropagation();
    },
  };
}

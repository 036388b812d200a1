import { type FocusEvent, type KeyboardEvent, type RefObject, useRef } from "react";

const ACTIONS = "[data-im-message-action-bar]";

/**
 * What can be done with messages is one stop for the tab key, however many there are: it leads to the lowest message in
 * sight, and the arrows from there to the others. Goes on the list, and on a button behind it.
 */
export function useMessageKeys(box: RefObject<HTMLElement | null>) {
  const entry = useRef<HTMLButtonElement>(null);
  const actions = () => [...box.current!.querySelectorAll<HTMLElement>(ACTIONS)];
  /** Lets the tab key into the list, or not: whoever leaves a message with it isn't led back. */
  const openEntry = (isOpen: boolean) => {
    if (entry.current) entry.current.tabIndex = isOpen ? 0 : -1;
  };
  return {
    list: {
      onKeyDown(event: KeyboardEvent) {
        const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
        const from = step && (event.target as Element).closest<HTMLElement>(ACTIONS);
        if (!from) return;
        event.preventDefault();
        const all = actions();
        all[all.indexOf(from) + step]?.focus();
      },
      onFocus: ({ target }: FocusEvent) => openEntry(target === box.current),
      onBlur({ relatedTarget }: FocusEvent) {
        if (!box.current?.contains(relatedTarget)) openEntry(true);
      },
    },
    entry: {
      ref: entry,
      onFocus() {
        const { bottom } = box.current!.getBoundingClientRect();
        actions()
          .findLast((one) => one.parentElement!.getBoundingClientRect().top < bottom)
          ?.focus();
      },
    },
  };
}

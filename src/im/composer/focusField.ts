import { mayTakeFocus } from "#src/ui/focus.ts";

/**
 * Gives the keyboard to the field, for whoever has just made a conversation by a dialog, or whose place has gone: now
 * they write.
 */
export function focusField(): void {
  if (mayTakeFocus())
    document.querySelector<HTMLElement>("[data-im-composer] [contenteditable=true]")?.focus();
}

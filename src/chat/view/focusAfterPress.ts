import { isFocusLost } from "#src/ui/focus.ts";

/**
 * Gives the keyboard to a field that a choice has opened: whoever pressed the choice can write at once. Whoever chooses
 * by keyboard goes on among the choices, and finds the field at the next stop.
 */
export function focusAfterPress(field: HTMLElement | null): void {
  const active = document.activeElement;
  const wasPressedHere =
    field?.closest("li, [role=group]")?.contains(active) && !active?.matches(":focus-visible");
  if (isFocusLost() || wasPressedHere) field?.focus();
}

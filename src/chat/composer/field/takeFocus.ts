import { isFocusInUse } from "#src/ui/focus.ts";

/**
 * A `ref` by which a field begins with the keyboard, behind what stands in it, unless somebody types elsewhere or has a
 * menu or dialog open.
 */
export function takeFocus(field: HTMLTextAreaElement | null): void {
  if (!field || isFocusInUse()) return;
  field.focus();
  field.setSelectionRange(field.value.length, field.value.length);
}

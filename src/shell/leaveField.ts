/**
 * Fields save what stands in them when they are left. One that goes away under the keyboard's hands, with its tab or
 * the whole window, is told of it first. The keyboard stays there, in case the window does.
 */
export function leaveField(): void {
  const field = document.activeElement;
  if (field?.matches("input, textarea")) field.dispatchEvent(new FocusEvent("focusout", { bubbles: true }));
}

/** Leaves the field in which the person types when the window closes, ahead of those who ask what is unsaved. */
export const leaveFieldAtClosing = (): void =>
  window.addEventListener("beforeunload", leaveField, { capture: true });

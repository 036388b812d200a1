/** Fields save what stands in them when they are left: a window that closes tells the one that has the keyboard. */
export function leaveFieldAtClosing(): void {
  // ahead of those who ask what is unsaved
  window.addEventListener(
    "beforeunload",
    () => {
      const field = document.activeElement;
      // the keyboard stays there, in case the window does
      if (field?.matches("input, textarea"))
        field.dispatchEvent(new FocusEvent("focusout", { bubbles: true }));
    },
    { capture: true },
  );
}

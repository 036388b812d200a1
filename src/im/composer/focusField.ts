/** For whoever has just opened a conversation by a dialog, and now writes. */
export const focusField = (): void =>
  document.querySelector<HTMLElement>("[data-im-composer] [contenteditable=true]")?.focus();

/** For whoever has just made a conversation by a dialog, or whose place has gone: now they write. */
export const focusField = (): void =>
  document.querySelector<HTMLElement>("[data-im-composer] [contenteditable=true]")?.focus();

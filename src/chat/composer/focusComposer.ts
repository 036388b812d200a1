/** The person's next words go there; null for a new task. */
export function focusComposer(sessionId: string | null): void {
  const selector = `[data-chat-input-textarea="true"][data-session-id="${CSS.escape(sessionId ?? "")}"]`;
  document.querySelector<HTMLTextAreaElement>(selector)?.focus();
}

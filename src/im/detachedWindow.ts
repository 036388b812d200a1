/** Whether this page is the window that shows conversations alone. */
export function isDetachedIMWindow(): boolean {
  try {
    return new URLSearchParams(window.location.search).get("mode") === "im-detached";
  } catch {
    return false;
  }
}

/** The conversation with which the window was opened; after a reload it shows what it showed last. */
export function takeFirstConversation(): string | null {
  const address = new URL(window.location.href);
  const conversationId = address.searchParams.get("conversation");
  address.searchParams.delete("conversation");
  window.history.replaceState(null, "", address);
  return conversationId;
}

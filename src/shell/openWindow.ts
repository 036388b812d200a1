import { norvane } from "#src/bridge/host.ts";

/** Another window: an ordinary one, or one that shows conversations alone. */
export async function openWindow(kind: "main" | "im-detached", conversationId = ""): Promise<void> {
  const opened = await norvane()?.desktop?.openWindow?.(kind, conversationId);
  if (opened?.success) return;
  // the pages are open in some browser
  const query = new URLSearchParams({ mode: kind, conversation: conversationId });
  window.open(kind === "main" ? "/" : `/?${query}`, "_blank", "popup");
}

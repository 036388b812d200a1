import type { MessageItem } from "./messageController.ts";

/**
 * Also shows a message through the operating system, for a person who went on in another window while the work
 * took its time. One with the same key takes the place of the one before.
 */
export async function showSystemNotice({
  key,
  content,
  description,
}: Pick<MessageItem, "key" | "content" | "description">): Promise<void> {
  if (typeof content !== "string" || !("Notification" in globalThis)) return;
  // asked for while the person is still here, or it would come too late
  const permission =
    Notification.permission === "default" ? await Notification.requestPermission() : Notification.permission;
  if (permission !== "granted" || document.hasFocus()) return;
  const body = typeof description === "string" ? description : undefined;
  const notice = new Notification(content, { body, tag: key });
  notice.addEventListener("click", () => {
    window.focus();
    notice.close();
  });
}

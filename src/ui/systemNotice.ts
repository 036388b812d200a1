import type { MessageItem } from "./message/messageController.ts";

interface SystemNotice extends Pick<MessageItem, "key" | "content" | "description"> {
  /** Called when the person presses the notice, which brings the window to the front. */
  onOpen?: () => void;
}

/**
 * Shows a message through the operating system, for a person who went on in another program while the work took its
 * time. One with the same key takes the place of the one before, whichever window it came from.
 */
export async function showSystemNotice({ key, content, description, onOpen }: SystemNotice): Promise<void> {
  if (typeof content !== "string" || !("Notification" in globalThis)) return;
  // asked for while the person is still here, or it would come too late
  const permission =
    Notification.permission === "default" ? await Notification.requestPermission() : Notification.permission;
  if (permission !== "granted" || document.hasFocus() || (await isInOtherWindow())) return;
  const body = typeof description === "string" ? description : undefined;
  const notice = new Notification(content, { body, tag: key });
  notice.addEventListener("click", () => {
    window.focus();
    onOpen?.();
    notice.close();
  });
}

const FOCUS = "norvane:focus";

/** Lets the other windows know while the person is in this one. Called once a window. */
export function announceFocus(): void {
  const hold = () => {
    if (!document.hasFocus()) return;
    const left = new Promise<void>((resolve) => {
      window.addEventListener("blur", () => resolve(), { once: true });
    });
    // a window that closes or crashes lets go by itself
    void navigator.locks?.request(FOCUS, { mode: "shared" }, () => left);
  };
  window.addEventListener("focus", hold);
  hold();
}

async function isInOtherWindow(): Promise<boolean> {
  const { held = [] } = (await navigator.locks?.query()) ?? {};
  return held.some(({ name }) => name === FOCUS);
}

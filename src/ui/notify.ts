import type { ConfirmOptions, OverlayMessage, OverlayToast } from "#protocol/host/overlay.ts";
import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { message as messages } from "./toast.tsx";

const log = createLogger("notify");

/**
 * Messages for the overlay, which lies above every pane. Those of a window's first moments wait for it. Once it has gone,
 * messages are dropped and questions are asked by the page itself.
 */
export const notify = {
  toast: (options: OverlayToast) => push({ type: "toast", ...options }),

  /** Resolves when the person has answered, however long that takes, or `settled` for them. */
  async confirm(options: ConfirmOptions, settled?: Promise<boolean>): Promise<boolean> {
    const overlay = norvane()?.overlay;
    if (!overlay?.onConfirmResult) await overlay?.whenReady?.();
    const { push: send, onConfirmResult } = overlay ?? {};
    if (!send || !onConfirmResult) return confirmOnPage(options);

    const requestId = newRequestId();
    return new Promise((resolve, reject) => {
      const endSubscription = onConfirmResult((result) => {
        if (result.requestId !== requestId) return;
        endSubscription();
        resolve(result.confirmed);
      });
      send({ type: "confirm", requestId, ...options }).catch((error) => {
        endSubscription();
        reject(error);
      });
      void settled?.then((confirmed) => push({ type: "confirm-settled", requestId, confirmed }));
    });
  },

  push,
};

function push(message: OverlayMessage): void {
  norvane()
    ?.overlay?.push?.(message)
    .catch((error) => log.warn(`the overlay did not take "${message.type}":`, error));
}

function confirmOnPage({ title, description }: ConfirmOptions): boolean {
  return window.confirm([title, description].filter(Boolean).join("\n\n"));
}

function newRequestId(): string {
  if (typeof crypto?.randomUUID === "function") return crypto.randomUUID();
  return `confirm-${Date.now()}-${Math.random().toString(36).slice(2, 9).padEnd(7, "0")}`;
}

// they speak of the user's affairs, and their buttons lead there
registerResetAction("messages", "reset", () => {
  messages.destroy();
  push({ type: "toast-control", action: "destroy-all" });
});

import { randomUUID } from "node:crypto";
import type { ExitRequest, ExitResponse } from "#protocol/host/desktop.ts";
import type { ConnectedPages } from "../bridge/connectedPages.ts";

/** Asks the windows whether all of them may close, before that happens from elsewhere than by their own crosses. */
export function createExitGuard(pages: Pick<ConnectedPages, "emitTo" | "listeningTo">) {
  const waiting = new Map<string, (mayEnd: boolean) => void>();

  return {
    /**
     * Asks one window after the other, as each may ask its person. It takes as long as they think about it; a window
     * that is closed meanwhile has nothing to lose any more.
     */
    async mayEnd(): Promise<boolean> {
      const windows = pages.listeningTo("exitGuard:onRequest");
      for (const [place, window] of windows.entries()) {
        const requestId = randomUUID();
        const answered = Promise.withResolvers<boolean>();
        const gone = () => answered.resolve(true);
        if (window.signal.aborted) continue;
        window.signal.addEventListener("abort", gone);
        waiting.set(requestId, answered.resolve);
        pages.emitTo(window, "exitGuard:onRequest", {
          requestId,
          reason: "app-quit",
          speaksForAll: place === 0,
        } satisfies ExitRequest);
        const mayEnd = await answered.promise;
        waiting.delete(requestId);
        window.signal.removeEventListener("abort", gone);
        if (!mayEnd) return false;
      }
      return true;
    },

    answer: ({ requestId, choice }: ExitResponse) => waiting.get(requestId)?.(choice === "continue"),
  };
}

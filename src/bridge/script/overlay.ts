import type { ConfirmResult, OverlayMessage, OverlayOperations } from "#protocol/host/overlay.ts";
import { createListeners } from "./listeners.ts";

/**
 * Main page and overlay are one window: the overlay is a frame laid over the page. Their messages meet here,
 * on the main page, without a way through the host.
 */
interface OverlayMeeting {
  pushed: ReturnType<typeof createListeners<OverlayMessage>>;
  results: ReturnType<typeof createListeners<ConfirmResult>>;
  /** The overlay listens, or has gone. */
  setReady(isReady: boolean): void;
}

declare global {
  interface Window {
    __norvaneOverlayMeeting?: OverlayMeeting;
  }
}

export function createOverlay(page: Window): Partial<OverlayOperations> {
  const main = mainPageOf(page);
  return main ? overlaySide(page, main) : mainSide(page);
}

/** How many messages wait for the overlay: more than it could show. */
const MAX_EARLY = 20;
/**
 * How long the overlay may take: it comes right after the first screen, and without it, questions are asked in another
 * way.
 */
const OVERDUE_MS = 10_000;

/**
 * The main page's side. `onConfirmResult` exists only while an overlay listens, so that a question is asked in
 * another way; messages of the first moments wait for it.
 */
function mainSide(page: Window): Partial<OverlayOperations> {
  const pushed = createListeners<OverlayMessage>("overlay");
  const results = createListeners<ConfirmResult>("overlay");
  const unanswered = new Set<string>();
  let early: OverlayMessage[] = [];
  let endWaiting: () => void;
  const ready = new Promise<void>((resolve) => (endWaiting = resolve));
  /**
   * Settles when the overlay is overdue, counted from the first question on: the next one doesn't wait as long again.
   */
  let overdue: Promise<void> | undefined;
  const operations: Partial<OverlayOperations> = {
    whenReady() {
      overdue ??= new Promise((resolve) => setTimeout(resolve, OVERDUE_MS));
      return Promise.race([ready, overdue]);
    },
    push: async (message) => void (early = [...early, message].slice(-MAX_EARLY)),
  };

  results.add(({ requestId }) => unanswered.delete(requestId));
  page.__norvaneOverlayMeeting = {
    pushed,
    results,
    setReady(isReady) {
      if (!isReady) {
        delete operations.push;
        delete operations.onConfirmResult;
        declineUnanswered();
        return;
      }
      operations.onConfirmResult = results.add;
      operations.push = async (message) => {
        if (message.type === "confirm") unanswered.add(message.requestId);
        // as it is: both pages are of one origin, and the function of a button could not be copied
        pushed.tell(message);
      };
      for (const message of early.splice(0)) pushed.tell(message);
      endWaiting();
    },
  };
  return operations;

  /** A question whose dialog went away with the overlay counts as declined. */
  function declineUnanswered() {
    for (const requestId of unanswered) {
      results.tell({ type: "confirm-result", requestId, confirmed: false });
    }
  }
}

function overlaySide(page: Window, meeting: OverlayMeeting): Partial<OverlayOperations> {
  page.addEventListener("pagehide", () => meeting.setReady(false));
  return {
    subscribePush: meeting.pushed.add,
    notifyReady: async () => meeting.setReady(true),
    sendConfirmResult: async (result) => meeting.results.tell(result),
  };
}

function mainPageOf(page: Window): OverlayMeeting | undefined {
  if (page.parent === page) return undefined;
  try {
    return page.parent.__norvaneOverlayMeeting;
  } catch {
    return undefined; // a frame of another origin
  }
}

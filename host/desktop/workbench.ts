import { randomUUID } from "node:crypto";
import type {
  WorkbenchAction,
  WorkbenchOperations,
  WorkbenchRequest,
  WorkbenchResult,
} from "#protocol/host/workbench.ts";
import type { ConnectedPages, Page } from "../bridge/connectedPages.ts";

/**
 * How long to wait: as long as the window itself may take, and as a person may think who is asked about unsaved work.
 */
const PATIENCE_MS = { window: 10_000, person: 60_000 };
const ASKS_PERSON: WorkbenchAction["action"][] = ["close", "closeSession"];

/** Has a window do something with its tabs: the one that shows the conversation, else the one that was used last. */
export function createWorkbench(pages: Pick<ConnectedPages, "emitTo">) {
  /** The windows in use, the last used one at the end, with the conversation that each shows. */
  const windows = new Map<Page, string | null>();
  const waiting = new Map<string, (result: WorkbenchResult) => void>();

  return {
    operationsFor: (window: Page): Omit<WorkbenchOperations, "onRequest"> => ({
      async use(sessionId) {
        if (!windows.has(window)) window.signal.addEventListener("abort", () => windows.delete(window));
        windows.delete(window);
        windows.set(window, sessionId);
      },
      answer: async (requestId, result) => waiting.get(requestId)?.(result),
    }),

    /** The window that somebody used last; nothing before one has shown the tasks. */
    lastUsed: (): Page | undefined => [...windows.keys()].at(-1),

    async ask(
      place: { sessionId: string; spaceId: string },
      action: WorkbenchAction,
    ): Promise<WorkbenchResult> {
      const inUse = [...windows].toReversed();
      const [window] = inUse.find(([, shown]) => shown === place.sessionId) ?? inUse[0] ?? [];
      if (!window) return refusal("no_window", "No window of Norvane is open.");
      const requestId = randomUUID();
      const answered = Promise.withResolvers<WorkbenchResult>();
      waiting.set(requestId, answered.resolve);
      const gone = () => answered.resolve(refusal("no_window", "The window was closed."));
      window.signal.addEventListener("abort", gone);
      const impatience = setTimeout(
        () => answered.resolve(refusal("timeout", "The window did not answer in time.")),
        ASKS_PERSON.includes(action.action) ? PATIENCE_MS.person : PATIENCE_MS.window,
      );
      pages.emitTo(window, "workbench:onRequest", {
        requestId,
        ...place,
        ...action,
      } satisfies WorkbenchRequest);
      try {
        return await answered.promise;
      } finally {
        clearTimeout(impatience);
        window.signal.removeEventListener("abort", gone);
        waiting.delete(requestId);
      }
    },
  };
}

export type Workbench = ReturnType<typeof createWorkbench>;

const refusal = (code: string, error: string): WorkbenchResult => ({ success: false, code, error });

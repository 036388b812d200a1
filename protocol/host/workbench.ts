import type { Unsubscribe } from "./envelope.ts";

/** What agents do with the tabs of a window, by its hand. */
export interface WorkbenchOperations {
  /** The window is used now, and shows this conversation. */
  use(sessionId: string | null): Promise<void>;
  answer(requestId: string, result: WorkbenchResult): Promise<void>;
  onRequest(listener: (request: WorkbenchRequest) => void): Unsubscribe;
}

export type WorkbenchRequest = { requestId: string; sessionId: string; spaceId: string } & WorkbenchAction;

export type WorkbenchAction =
  | { action: "list" }
  | ({ action: "open" } & WorkbenchOpening)
  | { action: "close"; tab: string }
  | {
      action: "arrange";
      how: TabArrangement;
      tab: string;
      beside?: string | undefined;
      side?: TabSide | undefined;
    }
  /** The tabs of a browser session, which goes. */
  | { action: "closeSession"; name: string };

/** What to open: one of the first three. */
interface WorkbenchOpening {
  link?: string | undefined;
  app?: string | undefined;
  terminal?: { cwd?: string | undefined } | undefined;
  beside?: string | undefined;
  /** A browser session by its name, for web pages. */
  session?: string | undefined;
}

export const TAB_ARRANGEMENTS = ["show", "ungroup", "assign", "split", "move", "dock"] as const;
export type TabArrangement = (typeof TAB_ARRANGEMENTS)[number];
export const TAB_SIDES = ["left", "right", "top", "bottom"] as const;
export type TabSide = (typeof TAB_SIDES)[number];

export type WorkbenchResult =
  | { success: true; data: Record<string, unknown> }
  | { success: false; error: string; code?: string };

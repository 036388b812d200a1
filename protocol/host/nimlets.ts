import type { NimletCall, NimletWord } from "../nimlets/calls.ts";
import type { Unsubscribe } from "./envelope.ts";

/** Nimlets' scripts in the web pages of tabs. Which ones work where, the host asks the backend by itself. */
export interface NimletOperations {
  /** Something about the person's Nimlets has changed: what was switched off leaves the pages at once. */
  refresh(): Promise<void>;
  /** Sends a word to the script of this installation in the page of a tab; without one, wherever it works. */
  tell(word: { instanceId: string; viewId?: string; word: NimletWord }): Promise<void>;
  onCall(listener: (call: PageScriptCall) => void): Unsubscribe;
}

export interface PageScriptCall {
  instanceId: string;
  viewId: string;
  /** The workspace in which the script is installed. */
  spaceId: string | undefined;
  /** The call that the page makes; null when the page has just begun. */
  call: NimletCall | null;
  url: string;
}

import { COLLAB_MESSAGE, type ForceCloseMessage } from "#protocol/collab.ts";
import { getCloseCodeMessage, getCloseCodeName } from "../collabCloseCodes.ts";
import type { StatelessMessage } from "./listeners.ts";

/** Reads a message of the server; nothing when the text is none. */
export function parseMessage(text: string): StatelessMessage | undefined {
  try {
    const message: unknown = JSON.parse(text);
    return typeof message === "object" && message !== null ? (message as StatelessMessage) : undefined;
  } catch {
    return undefined;
  }
}

/** What the server would have said, where only a close code arrived. */
export function closeMessage(code: number, message = getCloseCodeMessage(code)): ForceCloseMessage {
  const reason = getCloseCodeName(code);
  return { type: COLLAB_MESSAGE.FORCE_CLOSE, reason, code, message, timestamp: new Date().toISOString() };
}

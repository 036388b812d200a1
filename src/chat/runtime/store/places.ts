import { isRecord } from "#src/bridge/values.ts";
import { noteFullStorage, PERSIST_KEYS } from "#src/services/persist.ts";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import type { SessionsSlice } from "./sessions.ts";

/** Which conversation or new task each space shows. */
type Places = Pick<SessionsSlice, "currentSessionIdBySpaceId" | "draftSessionBySpaceId">;

/**
 * Two windows stand at different conversations, and each comes back to its own. A new one begins where somebody was
 * last, so this is written at once, whatever else goes on.
 */
export function keepPlaces({ currentSessionIdBySpaceId, draftSessionBySpaceId }: Places): void {
  const places: Places = { currentSessionIdBySpaceId, draftSessionBySpaceId };
  keepInWindow(PERSIST_KEYS.chatPlaces, places);
  try {
    localStorage.setItem(PERSIST_KEYS.chatPlaces, JSON.stringify(places));
  } catch {
    noteFullStorage();
  }
}

export function readPlaces(): Partial<Places> {
  const places = readFromWindow(PERSIST_KEYS.chatPlaces) ?? readLatest();
  return isPlaces(places) ? places : {};
}

function readLatest(): unknown {
  try {
    return JSON.parse(localStorage.getItem(PERSIST_KEYS.chatPlaces) ?? "null");
  } catch {
    return undefined;
  }
}

function isPlaces(value: unknown): value is Places {
  return (
    isRecord(value) &&
    isRecord(value["currentSessionIdBySpaceId"]) &&
    isRecord(value["draftSessionBySpaceId"])
  );
}

/*
 * Collects the session folders on disk by user, asks the backend in one request per user which of
 * them still stand, and removes the rest once they have lain unused long enough. When the request
 * fails, that user's folders all stay.
 */
import { existsSync } from "node:fs";
import { glob, rm, stat } from "node:fs/promises";
import { join, sep } from "node:path";
import { CHAT } from "#protocol/api/chat.ts";
import type { OwnRequests } from "../../requests/ownRequests.ts";
import { KEEP_DELETED_MS } from "./constants.ts";
import { MESSAGES, UNSENT } from "./record.ts";

interface Cleaning {
  accounts: string;
  requests: Pick<OwnRequests, "call">;
  now: () => number;
}

/**
 * Conversations that their owner has deleted, on whichever device, go from this disk as well. Of somebody who isn't
 * signed in, nobody knows.
 */
export async function removeDeleted({ accounts, requests, now }: Cleaning): Promise<void> {
  const foldersOf = new Map<string, Map<string, string>>();
  for await (const path of glob(join("*", "*", "sessions", "*"), { cwd: accounts })) {
    // A path such as `ada/o/sessions/s` gives the user `ada` and the session `s`.
    const [userId = "", , , sessionId = ""] = path.split(sep);
    const folders = foldersOf.get(userId) ?? new Map();
    foldersOf.set(userId, folders.set(sessionId, join(accounts, path)));
  }
  for (const [userId, folders] of foldersOf) {
    const standing = await requests
      .call(userId, CHAT.STANDING, { method: "POST", body: { session_ids: [...folders.keys()] } })
      .catch(() => null);
    if (!standing) continue;
    // What is left in the map is what the backend no longer names.
    for (const sessionId of standing.session_ids) folders.delete(sessionId);
    for (const folder of folders.values()) if (await isOver(folder)) await rm(folder, { recursive: true });
  }

  async function isOver(folder: string): Promise<boolean> {
    // its messages have gone when their person signed out
    const lastUse = await stat(join(folder, MESSAGES)).catch(() => stat(folder).catch(() => null));
    // Any doubt keeps the folder: when no time can be read, or while the marker says that the
    // backend lacks something.
    return lastUse !== null && lastUse.mtimeMs < now() - KEEP_DELETED_MS && !existsSync(join(folder, UNSENT));
  }
}

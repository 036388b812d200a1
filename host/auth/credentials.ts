import { rm } from "node:fs/promises";
import type { StoredUser } from "#protocol/host/auth.ts";
import { readJson, writePrivately } from "../core/files.ts";
import { createQueues } from "../core/queue.ts";

export interface Credentials {
  accessToken: string;
  refreshToken: string;
  user: StoredUser | null;
}

type Retirement = "replaced" | "signed-out";
const MAX_RETIRED = 50;

/**
 * The account's tokens, on disk for this user alone, or in memory when the session is not to be remembered. It
 * knows which access tokens no longer count: several windows write here, each from what it read some time ago.
 */
export function createCredentials(file: string) {
  let held: Promise<Credentials | null> | undefined;
  const enqueue = createQueues();
  const retired = new Map<string, Retirement>();
  let isRemembered = true;

  const read = () => (held ??= readJson<Credentials>(file));

  return {
    read,
    whyRetired: (accessToken: string) => retired.get(accessToken),

    /** Runs one change after the other, so that each decides on what the last one left. */
    exclusively: <Result>(change: () => Promise<Result>) => enqueue(file, change),

    /** What counts from now on, whatever is on disk. */
    async hold(next: Credentials | null) {
      const before = await read();
      held = Promise.resolve(next);
      if (before && before.accessToken !== next?.accessToken) retire(before.accessToken, "replaced");
      // a window of the last account may still be saving its user: that must not name the next one's tokens
      const isEnded = !next || (before?.user && next.user && before.user.id !== next.user.id);
      if (isEnded) for (const token of retired.keys()) retire(token, "signed-out");
    },

    /** What the next start finds. Whether the session is remembered holds until it ends, or a new one says. */
    async persist(next: Credentials | null, remember = isRemembered) {
      await (next && remember ? writePrivately(file, next) : rm(file, { force: true }));
      isRemembered = next === null || remember;
    },
  };

  function retire(accessToken: string, why: Retirement) {
    retired.set(accessToken, why);
    const [oldest] = retired.keys();
    if (retired.size > MAX_RETIRED && oldest !== undefined) retired.delete(oldest);
  }
}

export type CredentialStore = ReturnType<typeof createCredentials>;

/*
 * Lets several views of a document share one connection, held in a map by key. The first acquire
 * opens the entry, and later ones add a lease to it. When the last lease goes, a timer starts that
 * closes the entry unless somebody has acquired it again or the provider must stay open. Provider
 * events go out to the current holders, while a renewed token goes straight to the provider.
 */
import { apiService } from "#src/services/api.ts";
import { delay, latestOnly } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { setDocumentCloser } from "../collabCopies.ts";
import { describeCollabService, reportCollabService } from "../collabServices.ts";
import { RELEASE_DELAY_MS, TOKEN_RETRY_MS } from "./constants.ts";
import { CollabProvider } from "./provider.ts";
import type { CollabProviderOptions } from "./state.ts";

const log = createLogger("CollabProvider");

/** One holder's share of a connection that several views of a document use together. */
export interface CollabLease {
  provider: CollabProvider;
  /** Keeps the holder's callbacks and token current. */
  update(options: CollabProviderOptions): void;
  release(): void;
}

interface SharedCollabEntry {
  provider: CollabProvider;
  /**
   * Keyed by an object unique to the lease, so two views passing the same options still count as
   * two.
   */
  leases: Map<object, CollabProviderOptions>;
  releaseTimer: ReturnType<typeof setTimeout> | undefined;
  serverUrl: string;
  documentName: string;
  userId: string;
  /** The newest token that anybody handed on. */
  token: string;
  endings: (() => void)[];
}

const entries = new Map<string, SharedCollabEntry>();

export function acquireSharedCollabProvider(key: string, options: CollabProviderOptions): CollabLease {
  const entry = entries.get(key) ?? open(key, options);
  // Checked before the timer is stopped or a lease added, so a refused caller leaves the entry as
  // it was.
  requireSameDocument(key, entry, options);
  clearTimeout(entry.releaseTimer);
  const holder = {};
  entry.leases.set(holder, options);

  return {
    provider: entry.provider,
    update(next) {
      const before = entry.leases.get(holder);
      // After release an update does nothing; storing its options would bring the lease back and
      // hold the connection open.
      if (!before) return;
      requireSameDocument(key, entry, next);
      entry.leases.set(holder, next);
      // a holder that only draws again may still have the token with which it came
      if (next.token && next.token !== before.token) handToken(entry, next.token);
    },
    release() {
      // Deleting succeeds once per lease, so a repeated release cannot start the closing again.
      if (entry.leases.delete(holder) && entry.leases.size === 0) closeSoon(key, entry);
    },
  };
}

function open(key: string, options: CollabProviderOptions): SharedCollabEntry {
  const { serverUrl, documentName, user, token } = options;
  // Reads the leases at the time of the event, so holders who joined later or changed their
  // callbacks are reached. It uses the entry declared below and must not run before that is
  // assigned.
  const tellHolders = (tell: (holder: CollabProviderOptions) => void) => entry.leases.forEach(tell);
  const renewals = latestOnly();
  const provider = new CollabProvider({
    ...options,
    // These callbacks come after the spread options and replace those of the first holder, who
    // would otherwise be the only one told.
    onTokenRefreshRequired() {
      void renewToken(entry, renewals.start());
      tellHolders((holder) => holder.onTokenRefreshRequired?.());
    },
    onServerShutdown: () => tellHolders((holder) => holder.onServerShutdown?.()),
    onStoreFailed: (message) => tellHolders((holder) => holder.onStoreFailed?.(message)),
  });
  const entry: SharedCollabEntry = {
    provider,
    leases: new Map(),
    releaseTimer: undefined,
    serverUrl,
    documentName,
    userId: user.id,
    token,
    endings: [
      renewals.cancel,
      provider.subscribe((state) => reportCollabService(key, describeCollabService(state))),
      whenBackOnline(() => provider.reconnect()),
    ],
  };
  entries.set(key, entry);
  // Connecting comes last, when the entry its callbacks rely on is in place.
  provider.connect();
  return entry;
}

/** Views come and go together, as when a tab is moved: the connection outlives the moment in between. */
function closeSoon(key: string, entry: SharedCollabEntry): void {
  clearTimeout(entry.releaseTimer);
  entry.releaseTimer = setTimeout(() => {
    if (entry.leases.size > 0 || entries.get(key) !== entry) return;
    // Waits another full delay and asks again, for as long as the provider has to stay open.
    if (entry.provider.mustStayOpen()) closeSoon(key, entry);
    else void close(key, entry);
  }, RELEASE_DELAY_MS);
}

function close(key: string, entry: SharedCollabEntry): Promise<void> {
  clearTimeout(entry.releaseTimer);
  // Removed before the disconnect finishes, so an acquire in the meantime opens a new entry
  // instead of joining one that is ending.
  entries.delete(key);
  // The state subscription ends before null is reported; otherwise a state change during the
  // disconnect could report the service again.
  for (const end of entry.endings) end();
  reportCollabService(key, null);
  return entry.provider.disconnect();
}

// Closes every entry at once, whatever leases or unsent edits remain. The map is copied first
// because closing deletes from it.
setDocumentCloser(() => Promise.all([...entries].map(([key, entry]) => close(key, entry))));

function handToken(entry: SharedCollabEntry, token: string): void {
  // Remembered so that a later renewal can tell whether the current token is one the provider
  // already has.
  entry.token = token;
  entry.provider.updateToken(token);
}

/** Goes on trying while the way to the backend is down. Refused credentials end in a sign-out, which closes all. */
async function renewToken(entry: SharedCollabEntry, isLatest: () => boolean): Promise<void> {
  while (isLatest()) {
    try {
      const current = await apiService.ensureAccessToken();
      // If the current token differs from the entry's, it was renewed elsewhere and is used as it
      // is. If they are equal, the server has just asked to replace that very token, so a refresh
      // is forced.
      const token = current === entry.token ? await apiService.refreshAccessTokenWithLock() : current;
      // Asked again because a newer renewal or the closing may have come during the wait.
      if (token && isLatest()) handToken(entry, token);
      return;
    } catch (error) {
      log.warn(`no renewed token for ${entry.documentName} yet:`, error);
      await delay(TOKEN_RETRY_MS);
    }
  }
}

/** A key that stands for two documents would mix their contents. */
function requireSameDocument(key: string, entry: SharedCollabEntry, options: CollabProviderOptions): void {
  const { serverUrl, documentName, user } = options;
  // The token is left out of the comparison, since it changes while the document stays the same.
  const isSame =
    entry.serverUrl === serverUrl && entry.documentName === documentName && entry.userId === user.id;
  if (!isSame) throw new Error(`"${key}" is open for another document, server or user`);
}

function whenBackOnline(react: () => void): () => void {
  window.addEventListener("online", react);
  return () => window.removeEventListener("online", react);
}

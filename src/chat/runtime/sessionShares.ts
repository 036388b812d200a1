/*
 * Keeps the shares and continuations in the store level with the server. Two loaders of the same
 * make gather the ids asked for, read them in batches, write the outcome into the store and only
 * then wake the callers, who take their answer from there. A loader sends one request at a time,
 * and asks again when an answer is behind the wanted version or the server is busy. Events from
 * the gateway and a reconnect start further reads, but only for entries that the store already
 * holds.
 */
import {
  type ReadObject,
  SESSION_CONTINUATION,
  SESSION_SHARE,
  type SessionContinuationDetail,
  type SessionShareDetail,
  SHARE_LIMITS,
} from "#protocol/api/sessionShare.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import type { ById } from "#src/services/byId.ts";
import { delay } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { type ShareEntry, useSessionShareStore, withEntry } from "./useSessionShareStore.ts";

/** Shares of tasks, and tasks handed over, as cards, lists and panes of this window know them. */

const log = createLogger("SessionShares");
/**
 * Counts answers that were behind and busy replies together: the third one ends the attempt.
 */
const MOST_TRIES = 3;
/**
 * Multiplied by the tries so far: 100 ms after the first answer that was behind, 200 ms after the
 * second.
 */
const BEHIND_MS = 100;

type Versioned = { id: string; version: number };

/**
 * One object is shared by all callers who wait for the same read.
 */
interface Wanted {
  /** What somebody has heard of: an answer behind it is asked for again. */
  version: number;
  tries: number;
  /**
   * Only ever resolved, also after a failure; how it went is read from the entry in the store.
   */
  settled: PromiseWithResolvers<void>;
}

/** Brings details level with the server: those asked for in one moment, such as the cards on a screen, by one request. */
function createLoader<Detail extends Versioned>(
  read: (ids: string[]) => Promise<ReadObject<Detail>[]>,
  entries: () => ById<ShareEntry<Detail>>,
  write: (change: (entries: ById<ShareEntry<Detail>>) => ById<ShareEntry<Detail>>) => void,
  take: (detail: Detail) => void,
) {
  // An id moves from `wanted` to `asked` when its request goes out, and back if it must be asked
  // again.
  const wanted = new Map<string, Wanted>();
  const asked = new Map<string, Wanted>();
  let isRunning = false;

  const mark = (id: string, change: Partial<ShareEntry<Detail>>) =>
    write((held) => withEntry(held, id, change));

  /** Reads a share at this version or a later one; null when it can't be had. Never fails. */
  async function load(id: string, version = 0): Promise<Detail | null> {
    if (!id) return null;
    const underWay = asked.get(id);
    // A request under way serves only if it looks for this version or a later one. With version 2
    // under way, a call for 3 queues a new want, while a call for 1 shares the old.
    const rides = underWay && underWay.version >= version;
    const want = rides ? underWay : (wanted.get(id) ?? newWant());
    // Raising a want that still waits in line is harmless to its earlier callers: whoever asked
    // for 2 is also content with 5.
    want.version = Math.max(want.version, version);
    if (!rides) wanted.set(id, want);
    mark(id, { loadState: "loading" });
    if (!isRunning) void run();
    await want.settled.promise;
    const { detail = null, loadState } = entries()[id] ?? {};
    return detail && loadState === "loaded" && detail.version >= version ? detail : null;
  }

  async function run() {
    isRunning = true;
    // Lets the other callers of this moment add their ids before the first batch is cut.
    await delay(0);
    while (wanted.size > 0) {
      // Ids over the limit stay in `wanted` for the next round, as do those added during a
      // request.
      const batch = [...wanted].slice(0, SHARE_LIMITS.read);
      for (const [id, want] of batch) {
        wanted.delete(id);
        asked.set(id, want);
      }
      const wait = await ask(batch);
      // Holds up the whole loader, also ids that had nothing to do with the delay.
      if (wait > 0) await delay(wait);
    }
    isRunning = false;
  }

  /** Answers how long to wait before the next request. */
  async function ask(batch: [string, Wanted][]): Promise<number> {
    // Taken before the request, so that an answer arriving after a change of account is not
    // written into the store.
    const isSameAccount = watchAccount();
    try {
      const answers = await read(batch.map(([id]) => id));
      if (!isSameAccount()) return 0;
      const found = new Map(answers.map((answer) => [answer.object_id, answer]));
      let wait = 0;
      for (const [id, want] of batch) {
        const { ok, detail } = found.get(id) ?? {};
        if (!ok || !detail) mark(id, { loadState: "error", accessDenied: true });
        else if (detail.version >= want.version) take(detail);
        else if (again(id, want)) wait = Math.max(wait, BEHIND_MS * want.tries);
        else mark(id, { loadState: "error", accessDenied: false });
      }
      return wait;
    } catch (error) {
      // Stays 0 unless the server answered 429 and named a time; any other failure is final for
      // the batch.
      const seconds = (error instanceof ApiError && error.status === 429 && error.retryAfter) || 0;
      if (!isSameAccount()) return 0;
      for (const [id, want] of batch)
        if (!seconds || !again(id, want)) mark(id, { loadState: "error", accessDenied: false });
      if (!seconds) log.warn("shared tasks could not be read", batch.length, error);
      return seconds * 1_000;
    } finally {
      for (const [id, want] of batch) {
        asked.delete(id);
        // A want that `again` has put back keeps its callers waiting. The others are released,
        // even when a newer want for the same id is in line.
        if (wanted.get(id) !== want) want.settled.resolve();
      }
    }
  }

  function again(id: string, want: Wanted): boolean {
    if (++want.tries >= MOST_TRIES) return false;
    const newer = wanted.get(id);
    if (newer) {
      // Merges both wants into one request. If 2 was asked for and 3 has queued meanwhile, the
      // next request looks for 3, and its end also releases those who waited for the newer want.
      want.version = Math.max(want.version, newer.version);
      void want.settled.promise.then(newer.settled.resolve);
    }
    wanted.set(id, want);
    return true;
  }

  return load;
}

const newWant = (): Wanted => ({ version: 0, tries: 0, settled: Promise.withResolvers<void>() });

const { getState: shares, setState } = useSessionShareStore;

export const loadSessionShare = createLoader<SessionShareDetail>(
  (ids) => apiService.call(SESSION_SHARE.READ, { body: { ids } }),
  () => shares().sessionShares,
  (change) => setState((state) => ({ sessionShares: change(state.sessionShares) })),
  (detail) => shares().noteSessionShare(detail),
);

export const loadSessionContinuation = createLoader<SessionContinuationDetail>(
  (ids) => apiService.call(SESSION_CONTINUATION.READ, { body: { ids } }),
  () => shares().sessionContinuations,
  (change) => setState((state) => ({ sessionContinuations: change(state.sessionContinuations) })),
  (detail) => shares().setSessionContinuation(detail),
);

/** Takes over a share that a dialog or card has just changed, so that it shows everywhere in this window. */
export function setSessionShare(detail: SessionShareDetail): void {
  shares().noteSessionShare(detail);
  shares().bumpSessionShareListVersion(detail.conversation_id);
}

/** Called once, when the window starts. */
export function followSessionShares(): void {
  getGateway().on("session.collaboration.changed", ({ object_id, version, conversation_id }) => {
    shares().bumpSessionShareListVersion(conversation_id);
    // Passing the version makes the loader ask again if the server's answer is still behind the
    // event.
    if (shares().sessionShares[object_id]) void loadSessionShare(object_id, version);
  });
  getGateway().on("session.continuation.changed", ({ object_id, version }) => {
    if (shares().sessionContinuations[object_id]) void loadSessionContinuation(object_id, version);
  });
  // No version is known here, so whatever the server answers first is enough.
  registerResetAction("session-shares", "reconnected", async () => {
    const { sessionShares, sessionContinuations } = shares();
    await Promise.all([
      ...Object.keys(sessionShares).map((id) => loadSessionShare(id)),
      ...Object.keys(sessionContinuations).map((id) => loadSessionContinuation(id)),
    ]);
  });
}

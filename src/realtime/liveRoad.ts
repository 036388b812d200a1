import type { Doc } from "yjs";
import type { TextKey } from "#src/locales/textKey.ts";
import { getApiAccessToken } from "#src/services/apiAdapter.ts";
import { createLogger } from "#src/services/log.ts";
import { dropCopiesOnServer, readCopyOf } from "./collabCopies.ts";
import {
  acquireSharedCollabProvider,
  type CopyContent,
  followDisconnectLimit,
  holdsUnsentEdits,
} from "./collabDocument.ts";
import type { CollabProvider, CollabProviderOptions, CollabProviderState } from "./collabProvider.ts";
import { reportCollabFallback } from "./collabServices.ts";
import { CollabStatus } from "./collabStatus.ts";
import { allConfirmed, hasToGiveWay, isLevelWith, isOnline, statusAfterClose } from "./liveDocument.ts";
import { takeLeft } from "./takeLeft.ts";
import { watchWaitingEdits } from "./waitingCopies.ts";

/** What an editor does at the turns of its document's connection. */
export interface LiveTurns {
  /** Called when there is something to show in the document. */
  show(shared: Doc, provider: CollabProvider): void;
  /** The connection is back; what others did meanwhile comes next. */
  beforeMerge(shared: Doc): void;
  /** Called when both sides are level again: sends what was left. */
  sendLeft(): Promise<void>;
  /** The server has all that it takes. `isRefused`: this person may only read by now, and it takes none of their edits. */
  afterMerge(shared: Doc, isRefused: boolean): void;
  /** Keeps what they did before they heard of it. Then the document begins anew, as the server has it. */
  keepRefused(): Promise<void>;
  /** The connection stays closed though the server answers. `hadLeft`: other windows have left edits that it lacks. */
  giveWay(hadLeft: boolean): void;
  follow(state: CollabProviderState): void;
}

const log = createLogger("Collab");

/**
 * A document that everybody edits at once, over a connection that comes back by itself. `begin` gets what an earlier window
 * has left on this computer.
 */
export async function openLiveRoad(
  options: Omit<CollabProviderOptions, "token"> & {
    /** What is said of the connection's state while edits go the other way. */
    fallbackText?: TextKey;
  },
  begin: (copy: CopyContent | undefined) => LiveTurns,
) {
  const { documentName, user, fallbackText = null } = options;
  const key = `${documentName}@${user.id}`;
  const [token, copy] = await Promise.all([
    getApiAccessToken(),
    // before the connection adds to it what others have done
    readCopyOf(documentName, user.id).catch(() => undefined),
  ]);
  const turns = begin(copy);
  let [wasOnline, wasLevel, isAwayTooLong, isKeeping] = [false, false, false, false];
  let [isGivingWay, hasEnded] = [false, false];
  /** Whether edits go the other way. */
  let isAside = false;
  const lease = acquireSharedCollabProvider(key, { ...options, token: token ?? "" });
  const { provider } = lease;
  const waiting = watchWaitingEdits(documentName, () => !isAside && provider.hasUnsyncedEdits());

  function follow() {
    const state = provider.getState();
    const isThere = isOnline(state.status);
    if (isThere && !wasOnline) {
      turns.beforeMerge(state.ydoc);
      void takeLeft(documentName, user.id, state.ydoc, provider.sendAsMade);
    }
    wasOnline = isThere;
    if (!isAside) followDocument(state);
    waiting.follow(!isAside && state.status === CollabStatus.SYNCED);
    turns.follow(state);
  }

  function followDocument(state: CollabProviderState) {
    if (hasToGiveWay(state, isAwayTooLong)) return void giveWay();
    const { status, ydoc, hasCachedContent } = state;
    const isLevel = isLevelWith(status);
    if (hasCachedContent || isLevel) turns.show(ydoc, provider);
    if (isLevel && !wasLevel)
      turns.sendLeft().catch((error: unknown) => log.warn("edits wait on this computer:", error));
    wasLevel = isLevel;
    const isRefused = status === CollabStatus.EDITS_REFUSED;
    if (isRefused) void beginAnew();
    if (isRefused || (isLevel && !provider.hasUnsyncedEdits())) turns.afterMerge(ydoc, isRefused);
  }

  /** The copy ends with this road: what other windows have left in it goes along. */
  async function giveWay(): Promise<void> {
    if (isGivingWay || isAside) return;
    isGivingWay = true;
    const { ydoc } = provider.getState();
    const left = await takeLeft(documentName, user.id, ydoc);
    isGivingWay = false;
    if (hasEnded) return;
    if (left) turns.show(ydoc, provider);
    turns.giveWay(left !== undefined || (copy !== undefined && holdsUnsentEdits(copy)));
  }

  async function beginAnew(): Promise<void> {
    if (isKeeping) return;
    isKeeping = true;
    try {
      await turns.keepRefused();
      await provider.forceReconnect();
    } catch (error) {
      log.warn("refused edits wait on this computer:", error);
    }
    isKeeping = false;
  }

  const endings = [
    provider.subscribe(follow),
    followDisconnectLimit(provider, (isOver) => {
      isAwayTooLong = isOver;
      follow();
    }),
    lease.release,
  ];
  return {
    provider,
    follow,
    giveWay,
    /** Pauses the editing: from now on it only tells how the connection is doing. */
    pause() {
      isAside = true;
      reportCollabFallback(key, fallbackText);
    },
    resume() {
      isAside = false;
      reportCollabFallback(key, null);
      follow();
    },
    /** Drops what only this window knows: it has gone another way. */
    startOver: () => void provider.forceReconnect(),
    settled: () => allConfirmed(provider),
    retry() {
      if (provider.getState().status === CollabStatus.FORCE_CLOSED) provider.reload();
      else provider.recoverConnection("manual");
    },
    end() {
      hasEnded = true;
      const { forceCloseMessage } = provider.getState();
      reportCollabFallback(key, null);
      waiting.end();
      for (const end of endings) end();
      // nobody keeps on their computer what they may no longer read
      if (forceCloseMessage && statusAfterClose(forceCloseMessage.code) === "denied")
        void dropCopiesOnServer((name) => name === documentName);
    },
  };
}

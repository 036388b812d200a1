import type { Doc } from "yjs";
import { sharedName } from "#protocol/collab.ts";
import type { SlidePage } from "#protocol/slides/model.ts";
import { ownCollabUser } from "#src/accounts/collabUser.ts";
import { readCopyOf } from "#src/realtime/collabCopies.ts";
import {
  acquireSharedCollabProvider,
  followDisconnectLimit,
  holdsUnsentEdits,
} from "#src/realtime/collabDocument.ts";
import type { CollabProviderState } from "#src/realtime/collabProvider.ts";
import { CollabStatus } from "#src/realtime/collabStatus.tsx";
import { allConfirmed, hasToGiveWay, isLevelWith, isOnline } from "#src/realtime/liveDocument.ts";
import { getApiAccessToken } from "#src/services/apiAdapter.ts";
import { COLLAB_WS_URLS } from "#src/services/apiConfig.ts";
import { createLogger } from "#src/services/log.ts";
import { sendLeftPages } from "./leftPages.ts";
import { lostSince, watchOfflineWords } from "./offlineWords.ts";

interface Owner {
  /** There are pages in it. */
  showDocument(document: Doc): void;
  /** The connection stays closed though the server answers. */
  giveWay(): void;
  /** The server has all that the panes show. */
  confirmed(): void;
  /** Pages with words that didn't last. */
  keepLost(pages: readonly SlidePage[]): void;
  /** This person may only read by now: keeps what they did before they heard of it. */
  keepRefused(): Promise<void>;
  follow(state: CollabProviderState): void;
}

export type LiveRoad = Awaited<ReturnType<typeof takeLiveRoad>>;

const log = createLogger("KivSlide");
/** Looking through the copy of a large deck takes a while, and people want to see the pages first. */
const LOOK_BACK_MS = 2_000;

/** A deck that everybody edits at once, over a connection that comes back by itself. */
export async function takeLiveRoad(projectId: string, organizationId: string, owner: Owner) {
  const user = ownCollabUser();
  const documentName = sharedName(organizationId, "slide", projectId);
  const [token, copy] = await Promise.all([
    getApiAccessToken(),
    // before the connection adds to it what others have done
    readCopyOf(documentName, user.id).catch(() => undefined),
  ]);
  const words = watchOfflineWords();
  /** What an earlier window has left is looked through once. */
  let lookBack: (() => void) | undefined;
  let hasLookedBack = false;
  let lookingBack: ReturnType<typeof setTimeout> | undefined;
  let [wasOnline, wasLevel, isAwayTooLong, isKeeping] = [false, false, false, false];
  /** While the pages go the other way. */
  let isAside = false;

  const lease = acquireSharedCollabProvider(`${documentName}@${user.id}`, {
    serverUrl: COLLAB_WS_URLS.slide,
    documentName,
    token: token ?? "",
    user,
  });
  const { provider } = lease;

  function follow() {
    const state = provider.getState();
    const isThere = isOnline(state.status);
    if (isThere && !wasOnline) words.beforeMerge(state.ydoc);
    wasOnline = isThere;
    if (!isAside) followDeck(state);
    owner.follow(state);
  }

  function followDeck(state: CollabProviderState) {
    if (hasToGiveWay(state, isAwayTooLong)) return owner.giveWay();
    const { status, ydoc, hasCachedContent } = state;
    const isLevel = isLevelWith(status);
    if (hasCachedContent || isLevel) owner.showDocument(ydoc);
    if (isLevel && !wasLevel)
      sendLeftPages(projectId).catch((error: unknown) => log.warn("pages wait on this computer:", error));
    wasLevel = isLevel;
    if (status === CollabStatus.EDITS_REFUSED) void startAnew();
    else if (isLevel && !provider.hasUnsyncedEdits()) {
      owner.confirmed();
      tellLost(words.afterMerge(ydoc));
      if (copy && !hasLookedBack) {
        lookBack = () => {
          lookBack = undefined;
          tellLost(lostSince(copy, ydoc));
        };
        lookingBack = setTimeout(() => lookBack?.(), LOOK_BACK_MS);
      }
      hasLookedBack = true;
    }
  }

  function tellLost(pages: readonly SlidePage[]) {
    if (pages.length > 0) owner.keepLost(pages);
  }

  async function startAnew(): Promise<void> {
    if (isKeeping) return;
    isKeeping = true;
    try {
      await owner.keepRefused();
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
    /** An earlier window has left edits here that the server lacks. */
    hadUnsentEdits: () => copy !== undefined && holdsUnsentEdits(copy),
    /** From now on it only tells how the connection is doing. */
    pause: () => void (isAside = true),
    /** Drops what only this window knows: it has gone another way. */
    startOver: () => void provider.forceReconnect(),
    resume() {
      isAside = false;
      follow();
    },
    settled: () => allConfirmed(provider),
    retry() {
      if (provider.getState().status === CollabStatus.FORCE_CLOSED) provider.reload();
      else provider.recoverConnection("manual");
    },
    end() {
      clearTimeout(lookingBack);
      lookBack?.();
      for (const end of endings) end();
    },
  };
}

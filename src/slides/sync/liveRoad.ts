import type { Doc } from "yjs";
import { sharedName } from "#protocol/collab.ts";
import type { SlidePage } from "#protocol/slides/model.ts";
import { ownCollabUser } from "#src/accounts/collabUser.ts";
import type { CopyContent } from "#src/realtime/collabDocument.ts";
import type { CollabProviderState } from "#src/realtime/collabProvider.ts";
import { openLiveRoad } from "#src/realtime/liveRoad.ts";
import { COLLAB_WS_URLS } from "#src/services/apiConfig.ts";
import { joinWords } from "./joinWords.ts";
import { sendLeftPages } from "./leftPages.ts";
import { lostSince, watchOfflineWords } from "./offlineWords.ts";

interface Owner {
  /** Shows the document, once there are pages in it. */
  showDocument(document: Doc): void;
  /** The connection stays closed though the server answers. `hadLeft`: other windows have left pages that it lacks. */
  giveWay(hadLeft: boolean): void;
  /** The server has all that the panes show. */
  confirmed(): void;
  /** Keeps pages with words that didn't last. */
  keepLost(pages: readonly SlidePage[]): void;
  /** Keeps what this person did before they heard that they may only read. */
  keepRefused(): Promise<void>;
  follow(state: CollabProviderState): void;
}

export type LiveRoad = Awaited<ReturnType<typeof takeLiveRoad>>;

/** Looking through the copy of a large deck takes a while, and people want to see the pages first. */
const LOOK_BACK_MS = 2_000;

/** A deck that everybody edits at once. */
export async function takeLiveRoad(projectId: string, organizationId: string, owner: Owner) {
  const words = watchOfflineWords();
  const tellLost = (pages: readonly SlidePage[]) => {
    if (pages.length > 0) owner.keepLost(pages);
  };
  let watched: Doc | undefined;
  let endWatching = () => {};
  /** What an earlier window has left is looked through once. */
  let left: CopyContent | undefined;
  let lookBack: (() => void) | undefined;
  let lookingBack: ReturnType<typeof setTimeout> | undefined;

  const options = {
    serverUrl: COLLAB_WS_URLS.slide,
    documentName: sharedName(organizationId, "slide", projectId),
    user: ownCollabUser(),
    fallbackText: "common:ws.serviceCollabSlideFallback" as const,
  };
  const road = await openLiveRoad(options, (copy) => {
    left = copy;
    return {
      giveWay: owner.giveWay,
      follow: owner.follow,
      show(shared) {
        owner.showDocument(shared);
        if (shared === watched) return;
        watched = shared;
        endWatching();
        endWatching = joinWords(shared, () => left, owner.keepLost);
      },
      beforeMerge: words.beforeMerge,
      sendLeft: () => sendLeftPages(projectId),
      afterMerge(shared, isRefused) {
        if (!isRefused) owner.confirmed();
        tellLost(words.afterMerge(shared));
        if (!left || lookBack) return;
        const copy = left;
        lookBack = () => {
          lookBack = left = undefined;
          tellLost(lostSince(copy, shared));
        };
        lookingBack = setTimeout(() => lookBack?.(), LOOK_BACK_MS);
      },
      keepRefused: owner.keepRefused,
    };
  });
  return {
    ...road,
    end() {
      clearTimeout(lookingBack);
      lookBack?.();
      endWatching();
      road.end();
    },
  };
}

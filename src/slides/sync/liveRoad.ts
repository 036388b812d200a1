import type { Doc } from "yjs";
import { sharedName } from "#protocol/collab.ts";
import { ownCollabUser } from "#src/accounts/collabUser.ts";
import { acquireSharedCollabProvider } from "#src/realtime/collabDocument.ts";
import type { CollabProviderState } from "#src/realtime/collabProvider.ts";
import { CollabStatus } from "#src/realtime/collabStatus.tsx";
import { allConfirmed, isLevelWith } from "#src/realtime/liveDocument.ts";
import { getApiAccessToken } from "#src/services/apiAdapter.ts";
import { COLLAB_WS_URLS } from "#src/services/apiConfig.ts";

interface Owner {
  /** There are pages in it. */
  showDocument(document: Doc): void;
  follow(state: CollabProviderState): void;
}

export type LiveRoad = Awaited<ReturnType<typeof takeLiveRoad>>;

/** A deck that everybody edits at once, over a connection that comes back by itself. */
export async function takeLiveRoad(projectId: string, organizationId: string, owner: Owner) {
  const user = ownCollabUser();
  const documentName = sharedName(organizationId, "slide", projectId);
  const token = await getApiAccessToken();

  const lease = acquireSharedCollabProvider(`${documentName}@${user.id}`, {
    serverUrl: COLLAB_WS_URLS.slide,
    documentName,
    token: token ?? "",
    user,
  });
  const { provider } = lease;

  function follow() {
    const state = provider.getState();
    if (state.hasCachedContent || isLevelWith(state.status)) owner.showDocument(state.ydoc);
    owner.follow(state);
  }

  const endings = [provider.subscribe(follow), lease.release];
  return {
    provider,
    follow,
    settled: () => allConfirmed(provider),
    retry() {
      if (provider.getState().status === CollabStatus.FORCE_CLOSED) provider.reload();
      else provider.recoverConnection("manual");
    },
    end() {
      for (const end of endings) end();
    },
  };
}

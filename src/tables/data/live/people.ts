import type { AccountUser } from "#protocol/api/auth.ts";
import { collabUserOf } from "#src/accounts/collabUser.ts";
import type { CollabPeer, CollabProvider } from "#src/realtime/collabProvider.ts";
import type { OwnPlace, PeerCursor } from "../types.ts";

/** People who move through a table change their place with each key. */
const PEOPLE_MS = 150;

/** Who in this window looks at a table: a pane and a document share its connection. */
const attending = new WeakMap<CollabProvider, Set<object>>();

/** Whether this window has had the table open by this connection before. */
export const isKnownHere = (provider: CollabProvider): boolean => attending.has(provider);

/** Shows the person to the others who have the table open, and `tell`s where these are. */
export function meetPeople(
  provider: CollabProvider,
  user: AccountUser,
  tell: (people: readonly PeerCursor[]) => void,
) {
  const identity = {};
  const here = attending.get(provider) ?? new Set();
  attending.set(provider, here);
  let timer: ReturnType<typeof setTimeout> | undefined;
  const tellNow = () => {
    timer = undefined;
    // the person's own other windows show nobody
    tell(provider.getPeers().flatMap((peer) => (peer.user.id === user.id ? [] : cursorOf(peer))));
  };
  const stop = provider.subscribeAwareness(() => {
    timer ??= setTimeout(tellNow, PEOPLE_MS);
  });
  return {
    showPlace: (place: OwnPlace | null) => provider.setAwarenessField("cursor", place),
    /**
     * Notes whether somebody looks at the table here. Once nobody does any more, the others don't see the person
     * either.
     */
    attend(isThere: boolean) {
      if (isThere) here.add(identity);
      else here.delete(identity);
      provider.setAwarenessField("user", here.size > 0 ? collabUserOf(user) : null);
    },
    end() {
      stop();
      clearTimeout(timer);
      here.delete(identity);
      tell([]);
    },
  };
}

function cursorOf({ user, clientId, cursor }: CollabPeer): PeerCursor {
  const { recordId = null, fieldId = null, isEditing = false } = (cursor ?? {}) as Partial<OwnPlace>;
  const { id: userId, name, color, avatar } = user;
  return { clientId, userId, name, color, avatarUrl: avatar ?? null, recordId, fieldId, isEditing };
}

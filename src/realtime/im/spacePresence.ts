import type { PresenceResult } from "centrifuge";
import { create } from "zustand";

type Counts = Readonly<Record<string, number>>;

interface SpacePresenceState {
  /** How many connections each user has, by space and user. More than none is online. */
  connectionsBySpace: Readonly<Record<string, Counts>>;
  addSpaceConnection(spaceId: string, userId: string): void;
  removeSpaceConnection(spaceId: string, userId: string): void;
  /** The server's whole list takes the place of what was counted. */
  setSpacePresenceBulk(spaceId: string, clients: PresenceResult["clients"]): void;
  reset(): void;
}

/** Who of a space's members is there. */
export const useSpacePresenceStore = create<SpacePresenceState>()((set) => {
  const change = (spaceId: string, count: (counts: Counts) => Counts) =>
    set(({ connectionsBySpace }) => ({
      connectionsBySpace: { ...connectionsBySpace, [spaceId]: count(connectionsBySpace[spaceId] ?? {}) },
    }));
  const add = (counts: Counts, userId: string) => ({ ...counts, [userId]: (counts[userId] ?? 0) + 1 });

  return {
    connectionsBySpace: {},
    addSpaceConnection: (spaceId, userId) => change(spaceId, (counts) => add(counts, userId)),
    removeSpaceConnection: (spaceId, userId) =>
      change(spaceId, ({ [userId]: count = 0, ...others }) =>
        count > 1 ? { ...others, [userId]: count - 1 } : others,
      ),
    setSpacePresenceBulk: (spaceId, clients) =>
      change(spaceId, () =>
        Object.values(clients)
          .map(({ user }) => user)
          .filter(Boolean)
          .reduce(add, {}),
      ),
    reset: () =>
      set(({ connectionsBySpace }) =>
        Object.keys(connectionsBySpace).length > 0 ? { connectionsBySpace: {} } : {},
      ),
  };
});

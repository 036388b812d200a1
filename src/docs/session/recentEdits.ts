import {
  type ID,
  type Transaction,
  XmlText,
  createDeleteSet,
  getState,
  isDeleted,
  mergeDeleteSets,
} from "yjs";

/** How long it takes until everybody has heard of what the server has. */
const ON_THE_WAY_MS = 10_000;

const begin = () => ({
  since: performance.now(),
  /** How many letters and other parts this person had written before. */
  clock: Infinity,
  deleted: createDeleteSet(),
  moved: createDeleteSet(),
  rewritten: createDeleteSet(),
});

/** What this person has written in and deleted lately, or the server doesn't have yet: others may not know of it. */
export function recentEdits(isOnTheWay: () => boolean) {
  let [now, before] = [begin(), begin()];
  const turn = () => {
    const age = performance.now() - now.since;
    if (age < ON_THE_WAY_MS || isOnTheWay()) return;
    [now, before] = [begin(), age < 2 * ON_THE_WAY_MS ? now : begin()];
  };
  return {
    note({ changed, deleteSet, beforeState, doc }: Transaction) {
      turn();
      now.clock = Math.min(now.clock, beforeState.get(doc.clientID) ?? 0);
      if (deleteSet.clients.size === 0) return;
      const isTyping = [...(changed.keys() as Iterable<unknown>)].every((type) => type instanceof XmlText);
      const kind = isTyping ? "deleted" : "moved";
      now[kind] = mergeDeleteSets([now[kind], deleteSet]);
      if (isTyping) return;
      const clock = beforeState.get(doc.clientID) ?? 0;
      const written = createDeleteSet();
      written.clients.set(doc.clientID, [{ clock, len: getState(doc.store, doc.clientID) - clock }]);
      now.rewritten = mergeDeleteSets([now.rewritten, written]);
    },
    /** Whether a letter is one that this person has written lately. */
    wasWritten(clock: number): boolean {
      turn();
      return clock >= Math.min(before.clock, now.clock);
    },
    wasDeleted: (id: ID) => isDeleted(now.deleted, id) || isDeleted(before.deleted, id),
    /** Whether a letter stands in a line that this person has written anew. */
    wasRewritten: (id: ID) => isDeleted(now.rewritten, id) || isDeleted(before.rewritten, id),
    /** Whether lines were rewritten with this letter, so that it may stand elsewhere now. */
    wasMoved: (id: ID) => isDeleted(now.moved, id) || isDeleted(before.moved, id),
  };
}

export type RecentEdits = ReturnType<typeof recentEdits>;

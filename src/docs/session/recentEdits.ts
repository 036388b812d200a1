import { type Transaction, XmlText, createDeleteSet, mergeDeleteSets } from "yjs";
import type { Letters } from "#protocol/docs/movedLetters.ts";

/** How long it takes until everybody has heard of what the server has. */
const ON_THE_WAY_MS = 10_000;

const begin = () => ({
  since: performance.now(),
  /** How many letters and other parts this person had written before. */
  clock: Infinity,
});

/** What this person has written lately, or the server doesn't have yet, and what they have deleted in lines. */
export function recentEdits(isOnTheWay: () => boolean) {
  let [now, before] = [begin(), begin()];
  let deleted = [createDeleteSet()];
  const turn = () => {
    const age = performance.now() - now.since;
    if (age < ON_THE_WAY_MS || isOnTheWay()) return;
    [now, before] = [begin(), age < 2 * ON_THE_WAY_MS ? now : begin()];
  };
  return {
    note({ changed, deleteSet, beforeState, doc }: Transaction) {
      turn();
      now.clock = Math.min(now.clock, beforeState.get(doc.clientID) ?? 0);
      const isTyping = [...(changed.keys() as Iterable<unknown>)].every((type) => type instanceof XmlText);
      if (isTyping && deleteSet.clients.size > 0) deleted.push(deleteSet);
    },
    /** Whether a letter is one that this person has written lately: others may not know of it. */
    wasWritten(clock: number): boolean {
      turn();
      return clock >= Math.min(before.clock, now.clock);
    },
    /** Whether this person has deleted one of these letters, and not just written its line anew. */
    wasDeleted({ id: { client, clock }, length }: Letters): boolean {
      if (deleted.length > 1) deleted = [mergeDeleteSets(deleted)];
      const parts = deleted[0]!.clients.get(client) ?? [];
      return parts.some((part) => part.clock < clock + length && part.clock + part.len > clock);
    },
  };
}

export type RecentEdits = ReturnType<typeof recentEdits>;

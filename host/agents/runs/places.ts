import { MAX_SUBAGENTS_AT_WORK } from "./constants.ts";

/** Which subagents of a conversation are at work, and which ones wait for a place, in their order. */
export interface Places {
  atWork: readonly string[];
  waiting: readonly string[];
}

export const NOBODY: Places = { atWork: [], waiting: [] };

/**
 * Gives a subagent a place, or has it wait: those that have been at work before come before those that haven't begun.
 */
export const takePlace = ({ atWork, waiting }: Places, id: string, { isBack = false } = {}): Places =>
  filled({ atWork, waiting: isBack ? [id, ...waiting] : [...waiting, id] });

/**
 * Frees the place of a subagent that has ended or waits for others: if it kept its place, those could wait for it in
 * turn.
 */
export const leavePlace = ({ atWork, waiting }: Places, id: string): Places =>
  filled({
    atWork: atWork.filter((other) => other !== id),
    waiting: waiting.filter((other) => other !== id),
  });

function filled({ atWork, waiting }: Places): Places {
  const free = Math.max(0, MAX_SUBAGENTS_AT_WORK - atWork.length);
  return { atWork: [...atWork, ...waiting.slice(0, free)], waiting: waiting.slice(free) };
}

/** Calls in those who wait, as soon as there is a place. */
export function createPlaces() {
  const calledIn = new Map<string, () => void>();
  let places = NOBODY;

  function change(next: Places) {
    places = next;
    for (const id of places.atWork) {
      calledIn.get(id)?.();
      calledIn.delete(id);
    }
  }

  return {
    /** Nothing when a subagent may work at once; else settles when it may. */
    enter(id: string, isBack: boolean): Promise<void> | undefined {
      const called = Promise.withResolvers<void>();
      calledIn.set(id, called.resolve);
      change(takePlace(places, id, { isBack }));
      return places.waiting.includes(id) ? called.promise : undefined;
    },
    leave(id: string) {
      calledIn.delete(id);
      change(leavePlace(places, id));
    },
    /** A subagent's place among those who wait, from 1. */
    positionOf: (id: string) => places.waiting.indexOf(id) + 1,
  };
}

import { MAX_SUBAGENTS_AT_WORK } from "./constants.ts";

/** Which subagents of a conversation are at work, and which ones wait for a place, in their order. */
export interface Places {
  atWork: readonly string[];
  waiting: readonly string[];
}

export const NOBODY: Places = { atWork: [], waiting: [] };

/** Whoever has been at work before comes before those who haven't begun. */
export const takePlace = ({ atWork, waiting }: Places, id: string, { isBack = false } = {}): Places =>
  filled({ atWork, waiting: isBack ? [id, ...waiting] : [...waiting, id] });

/** It has ended, or waits for others: if it kept its place, those could wait for it in turn. */
export const leavePlace = ({ atWork, waiting }: Places, id: string): Places =>
  filled({
    atWork: atWork.filter((other) => other !== id),
    waiting: waiting.filter((other) => other !== id),
  });

function filled({ atWork, waiting }: Places): Places {
  const free = Math.max(0, MAX_SUBAGENTS_AT_WORK - atWork.length);
  return { atWork: [...atWork, ...waiting.slice(0, free)], waiting: waiting.slice(free) };
}

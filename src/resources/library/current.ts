import { useState } from "react";
import type { Entry } from "./entries.ts";

/** How far other changes may have moved an entry within which it is looked for. */
const REACH = 200;

interface Current {
  at: number;
  id: string | undefined;
}

/**
 * The entry at which the keyboard is, by its place. It stays that one while others come, go and change their order, so
 * that a key never means its neighbour.
 */
export function useCurrent(entryAt: (at: number) => Entry | undefined) {
  const [current, setCurrent] = useState<Current>({ at: -1, id: undefined });
  const set = (at: number) => setCurrent({ at, id: entryAt(at)?.id });
  return [placeNow(current, entryAt), set] as const;
}

/**
 * The place of the entry that has the keyboard. Of one that has gone, it is the place where the next one stands by now.
 */
export function placeNow({ at, id }: Current, entryAt: (at: number) => { id: string } | undefined): number {
  if (id === undefined || entryAt(at)?.id === id) return at;
  for (let step = 1; step <= REACH; step++)
    for (const place of [at + step, at - step]) if (place >= 0 && entryAt(place)?.id === id) return place;
  return at;
}

const MOST = 10;

/** Items with those that were visited last first, then the others as they stand. */
export function recentFirst<Item extends { id: string }>(
  items: readonly Item[],
  /** The latest at the end. */
  visited: readonly string[],
): Item[] {
  const byId = new Map(items.map((item) => [item.id, item]));
  const ids = new Set([...visited.toReversed(), ...byId.keys()]);
  return [...ids].flatMap((id) => byId.get(id) ?? []).slice(0, MOST);
}

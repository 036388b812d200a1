/** State that a store keeps by space. A map without the entries in question comes back as it was. */
export type PerSpace<Value> = Readonly<Record<string, Value>>;

export function withoutSpace<Value>(map: PerSpace<Value>, spaceId: string): PerSpace<Value> {
  return Object.hasOwn(map, spaceId) ? keepSpaces(map, (id) => id !== spaceId) : map;
}

export function keepSpaces<Value>(
  map: PerSpace<Value>,
  isKept: (spaceId: string) => boolean,
): PerSpace<Value> {
  const kept = Object.entries(map).filter(([id]) => isKept(id));
  return kept.length === Object.keys(map).length ? map : Object.fromEntries(kept);
}

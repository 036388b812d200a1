/** What a store keeps by id. Whoever takes out what isn't there gets the same map back: nothing has changed. */
export type ById<Value> = Readonly<Record<string, Value>>;

export function without<Value>(map: ById<Value>, id: string): ById<Value> {
  return Object.hasOwn(map, id) ? keepEntries(map, (other) => other !== id) : map;
}

export function keepEntries<Value>(
  map: ById<Value>,
  isKept: (id: string, value: Value) => boolean,
): ById<Value> {
  const entries = Object.entries(map);
  const kept = entries.filter(([id, value]) => isKept(id, value));
  return kept.length === entries.length ? map : Object.fromEntries(kept);
}

/** Counts one more for the id. */
export function raised(counts: ById<number>, id: string): ById<number> {
  return { ...counts, [id]: (counts[id] ?? 0) + 1 };
}

export const mapValues = <Key extends string, Value, Result>(
  map: Readonly<Record<Key, Value>>,
  change: (value: Value) => Result,
) =>
  Object.fromEntries(Object.entries<Value>(map).map(([key, value]) => [key, change(value)])) as Record<
    Key,
    Result
  >;

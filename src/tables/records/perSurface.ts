import { useSyncExternalStore } from "react";
import type { TableSurface } from "#src/tables/data/types.ts";

/** What is open over each surface: whoever has the surface can open it, wherever it is drawn. */
export function perSurface<Value>(none: Value) {
  const values = new WeakMap<TableSurface, Value>();
  const listeners = new Set<() => void>();
  const subscribe = (listener: () => void) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  };
  const read = (surface: TableSurface): Value => values.get(surface) ?? none;
  return {
    read,
    write(surface: TableSurface, value: Value): void {
      values.set(surface, value);
      for (const listener of listeners) listener();
    },
    useValue: (surface: TableSurface): Value => useSyncExternalStore(subscribe, () => read(surface)),
  };
}

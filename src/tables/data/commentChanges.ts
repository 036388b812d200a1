import type { TableSession } from "#src/tables/data/types.ts";

/** Who shows comments of a table, or their number, hears here which record has got others; null: any may have. */
type Listener = (recordId: string | null) => void;

const listeners = new WeakMap<TableSession, Set<Listener>>();

export function followComments(session: TableSession, listener: Listener): () => void {
  const own = listeners.get(session) ?? new Set();
  listeners.set(session, own.add(listener));
  return () => own.delete(listener);
}

export function tellComments(session: TableSession, recordId: string | null): void {
  for (const listener of listeners.get(session) ?? []) listener(recordId);
}

import { tableFailure } from "../failures.ts";

/** Tables into which somebody imports right now, or of which a half import is still being taken back. */
const busy = new Set<string>();

/** Reserves a table for one import at a time. Answers what ends that. */
export function reserveTable(tableId: string): () => void {
  if (busy.has(tableId)) throw tableFailure("IMPORT_RUNNING");
  busy.add(tableId);
  return () => void busy.delete(tableId);
}

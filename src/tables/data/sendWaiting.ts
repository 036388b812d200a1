import { delay } from "#src/services/flow.ts";
import { openTable } from "./session.ts";

/**
 * How long a table's connection is waited for: it comes a moment after the table, and says then which edits didn't
 * last.
 */
const UNTIL_LEVEL_MS = 15_000;

/** Brings what somebody did in a table to the server, though they have closed its tab since. */
export async function sendWaitingTable(tableId: string): Promise<void> {
  // it lives on for a while, and shows nobody there
  openTable(tableId).release();
  await delay(UNTIL_LEVEL_MS);
}

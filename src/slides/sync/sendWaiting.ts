import { statusOnceOpened, type WaitingResource } from "#src/realtime/waitingCopies.ts";
import { findDeck, openDeck } from "./session.ts";

const SENDING_MS = 60_000;

/** Brings what somebody did in a deck to the server, though they have closed its tab since. */
export async function sendWaitingDeck({ id, organizationId }: WaitingResource): Promise<void> {
  const pane = `waiting/${id}`;
  const release = openDeck(pane, id, organizationId);
  try {
    const { session } = findDeck(pane)!;
    const status = await statusOnceOpened(session.store, ({ project }) => project !== null);
    if (status === "ready") await session.settled(SENDING_MS);
  } finally {
    release();
  }
}

import { statusOnceOpened, type WaitingResource } from "#src/realtime/waitingCopies.ts";
import { dropUnusedPictures, reuploadOfflineImages } from "../blocks/images/addImages.ts";
import { pruneOfflineDrafts } from "./offlineDrafts.ts";
import { findOpenDocument, openDocument } from "./session.ts";

const SENDING_MS = 60_000;

/** Brings what somebody wrote in a document to the server, though they have closed its tab since. */
export async function sendWaitingDocument({ id, organizationId }: WaitingResource): Promise<void> {
  if (findOpenDocument(id)) return;
  const { session, release } = openDocument(id, { organizationId });
  try {
    const status = await statusOnceOpened(session.store, ({ document }) => document !== null);
    // it has gone, or isn't theirs any more
    if (status === "gone" || status === "denied") await pruneOfflineDrafts([id]);
    if (status !== "ready") return;
    await session.settled(SENDING_MS);
    if ((await reuploadOfflineImages(session.scope)) > 0) await session.settled(SENDING_MS);
    await dropUnusedPictures(session.scope);
  } finally {
    release();
  }
}

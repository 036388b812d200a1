import { withTimeout } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { dropUnusedPictures, reuploadOfflineImages } from "../blocks/images/addImages.ts";
import { pruneOfflineDraft } from "./offlineDrafts.ts";
import { type DocumentSession, type DocumentState, findOpenDocument, openDocument } from "./session.ts";

const log = createLogger("KivDoc");

/** One that can't be opened now has its turn at the next start. */
const OPENING_MS = 20_000;
const SENDING_MS = 60_000;

/** Brings what somebody wrote in a document to the server, though they have closed its tab since. */
export async function sendWaitingDocument(documentId: string, organizationId: string): Promise<void> {
  if (findOpenDocument(documentId)) return;
  const { session, release } = openDocument(documentId, { organizationId });
  try {
    const status = await withTimeout(opened(session), OPENING_MS, "failed");
    // it has gone, or isn't theirs any more
    if (status === "gone" || status === "denied") await pruneOfflineDraft(documentId);
    if (status !== "ready") return;
    await session.settled(SENDING_MS);
    if ((await reuploadOfflineImages(session.scope)) > 0) await session.settled(SENDING_MS);
    await dropUnusedPictures(session.scope);
  } catch (error) {
    log.info("it goes on waiting on this computer:", error);
  } finally {
    release();
  }
}

async function opened({ store }: DocumentSession): Promise<DocumentState["status"]> {
  const { promise, resolve } = Promise.withResolvers<DocumentState["status"]>();
  const follow = () => {
    const { status, document } = store.getState();
    if (status !== "loading" && (status !== "ready" || document)) resolve(status);
  };
  const end = store.subscribe(follow);
  follow();
  return promise.finally(end);
}

import { applyUpdate, type Doc, snapshot, snapshotContainsUpdate } from "yjs";
import { createLogger } from "#src/services/log.ts";
import { type CopyContent, holdsUnsentEdits } from "./collab/cache.ts";
import { readCopyOf } from "./collabCopies.ts";

const log = createLogger("Collab");

/**
 * Brings into a document that is open here what another window wrote without a connection and left on this computer when
 * it ended: nobody else may open the document soon. Answers that, or nothing when the document had it all.
 */
export async function takeLeft(
  documentName: string,
  userId: string,
  shared: Doc,
  sendAsMade: (edit: Uint8Array) => void = () => {},
): Promise<CopyContent | undefined> {
  try {
    const copy = await readCopyOf(documentName, userId);
    if (!copy || !holdsUnsentEdits(copy)) return undefined;
    const left = { ...copy, known: snapshot(shared) };
    if (!holdsUnsentEdits(left)) return undefined;
    for (const update of left.updates) {
      if (!snapshotContainsUpdate(copy.known, update)) sendAsMade(update);
      applyUpdate(shared, update, left);
    }
    return left;
  } catch (error) {
    log.warn("what another window has left can't be read:", error);
    return undefined;
  }
}

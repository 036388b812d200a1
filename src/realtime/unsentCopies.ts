/*
 * Finds the locally kept documents of one type whose edits have not all reached the server. It
 * goes through the names of the signed-in person's copies, reads those of the right type and
 * returns each with its size and a way to delete it.
 */
import { readSharedName } from "#protocol/collab.ts";
import { accounts } from "#src/services/accountsPort.ts";
import type { UnsentWork } from "#src/services/unsentWork.ts";
import { type CopyContent, holdsUnsentEdits } from "./collab/cache.ts";
import { dropCopy, listCopiedDocuments, readCopyOf } from "./collabCopies.ts";

export interface UnsentCopy extends Omit<UnsentWork, "label"> {
  copy: CopyContent;
}

/** The copies on this computer, of one type of resources, with edits of this person that the server lacks. */
export async function listUnsentCopies(type: "doc" | "table" | "slide"): Promise<UnsentCopy[]> {
  const userId = accounts().userId();
  if (!userId) return [];
  const found: UnsentCopy[] = [];
  for (const documentName of await listCopiedDocuments(userId)) {
    const named = readSharedName(documentName);
    const copy = named?.type === type ? await readCopyOf(documentName, userId) : undefined;
    if (!copy || !holdsUnsentEdits(copy)) continue;
    // `named` is certainly there, since a copy is read only when its type has matched.
    found.push({
      id: named!.id,
      copy,
      bytes: copy.updates.reduce((sum, { length }) => sum + length, 0),
      metadata: {},
      // Deletes for the person who was signed in when the list was made, even if that has changed
      // since.
      clear: () => dropCopy(documentName, userId),
    });
  }
  return found;
}

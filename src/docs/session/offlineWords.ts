import { type Doc, Doc as SharedDocument, applyUpdate } from "yjs";
import { type DocumentNode, SHARED_BODY } from "#protocol/docs/nodes.ts";
import { type CopyContent, holdsUnsentEdits } from "#src/realtime/collabDocument.ts";
import { type Known, knownIn, unsentBlocks } from "./unsentBlocks.ts";

/**
 * Finds the blocks in which this person wrote while the server was away, and which somebody else had deleted by then.
 * `copy` is what an earlier window left on this computer.
 */
export function watchOfflineWords(copy: CopyContent | undefined) {
  let known: Known | undefined;
  let written: DocumentNode[] = [];
  let left = copy;
  return {
    /** The connection is back; what others did meanwhile comes next. */
    beforeMerge(shared: Doc) {
      if (known) written.push(...unsentBlocks(shared, known));
    },
    /** Both sides have everything. */
    afterMerge(shared: Doc): DocumentNode[] {
      known = knownIn(shared);
      if (left) written.push(...writtenIn(left));
      left = undefined;
      if (written.length === 0) return [];
      const there = new Set(
        shared
          .getXmlFragment(SHARED_BODY)
          .toArray()
          .map((block) => ("getAttribute" in block ? block.getAttribute("blockId") : undefined)),
      );
      const lost = written.filter(
        ({ attrs }) => attrs?.["blockId"] && !there.has(attrs["blockId"] as string),
      );
      written = [];
      return lost;
    },
  };
}

function writtenIn(copy: CopyContent): DocumentNode[] {
  if (!holdsUnsentEdits(copy)) return [];
  const document = new SharedDocument();
  for (const update of copy.updates) applyUpdate(document, update);
  return unsentBlocks(document, copy.known.sv);
}

import { setImmediate as nextTurn } from "node:timers/promises";
import { Doc, applyUpdate, encodeStateAsUpdate } from "yjs";
import { type DocumentNode, EMPTY_DOCUMENT } from "#protocol/docs/nodes.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { inSlices } from "../../core/slices.ts";
import { keepBefore } from "../../versions/keep.ts";
import { placeOf } from "../catalog/records.ts";
import { findDocument } from "../schema.ts";
import type { BlockChange, writeNew as WriteNew } from "./applyBlocks.ts";
import { bodyOf, idOf, nameOf, readBody } from "./body.ts";
import { fitText } from "./fit.ts";
import { settle } from "./settle.ts";

/** Who writes beside the editors: an agent, an import, the history, or a window whose connection stays closed. */
type WriteOrigin = "agent" | "import" | "version" | "save";

/** The origin of such a transaction in the shared document. */
export interface DocumentWrite {
  who: Actor;
  origin: WriteOrigin;
  changes: readonly BlockChange[];
}

/**
 * The one way to write into a document from outside. Only the blocks that differ change, so that nobody loses what they
 * type meanwhile. Whoever changes what stands there gives a function, which gets the text as it is at that moment; what
 * it throws leaves all as it was. The caller has asked whether `who` may write.
 */
export async function writeBlocks(
  backend: Backend,
  documentId: string,
  content: DocumentNode | ((now: DocumentNode) => DocumentNode),
  { who, origin }: Pick<DocumentWrite, "who" | "origin">,
): Promise<{ changed: string[] }> {
  const { db, collaboration } = backend;
  const document = findDocument(db, documentId);
  if (!document) throw failure("NOT_FOUND");
  const name = nameOf(document);
  const texts = collaboration.documents("docs");
  // ProseMirror takes a while to load, and most backends only pass on what editors write
  const { applyBlocks, writeNew } = await import("./applyBlocks.ts");

  // whoever asks has read a long text until now: others go first
  await nextTurn();
  const write: DocumentWrite = { who, origin, changes: [] };
  const isNew = typeof content !== "function" && texts.read(name, isEmpty);
  const prepared = isNew ? await prepare(content, writeNew) : null;
  await texts.change(
    name,
    (shared) => {
      if (prepared && isEmpty(shared)) {
        applyUpdate(shared, prepared);
        write.changes = readBody(shared).content!.map(asNew);
        return;
      }
      // at this very moment: somebody may have typed until now
      if (origin !== "save") keepBefore(backend, placeOf(document), who.run);
      const now = readBody(shared);
      const next = typeof content === "function" ? content(now) : content;
      write.changes = applyBlocks(shared, now, fitText(now, next));
    },
    write,
  );
  // others may go on before lists and search are brought up to date
  await nextTurn();
  settle(backend, documentId, write);
  return { changed: write.changes.map(({ id }) => id) };
}

const isEmpty = (shared: Doc) => bodyOf(shared).length === 0;

/** A whole new text is written beside the document first, so that a long one holds nobody up. */
async function prepare(content: DocumentNode, writeNew: typeof WriteNew): Promise<Uint8Array> {
  const draft = new Doc();
  await inSlices(writeNew(draft, fitText(EMPTY_DOCUMENT, content)));
  return encodeStateAsUpdate(draft);
}

const asNew = (block: DocumentNode, index: number, blocks: readonly DocumentNode[]): BlockChange => ({
  id: idOf(block),
  before: null,
  after: block,
  behind: index > 0 ? idOf(blocks[index - 1]!) : null,
});

import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { normalizeForEditor } from "#protocol/docs/normalize.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { documentFailure } from "../failures.ts";
import { findDocument } from "../schema.ts";
import type { BlockChange } from "./applyBlocks.ts";
import { nameOf, readBody } from "./body.ts";
import { settle } from "./settle.ts";

/** Who writes beside the editors: an agent, an import, the history, or a window whose connection stays closed. */
export type WriteOrigin = "agent" | "import" | "version" | "save";

/** The origin of such a transaction in the shared document. */
export interface DocumentWrite {
  who: Actor;
  origin: WriteOrigin;
  changes: readonly BlockChange[];
}

const MAX_BYTES = 8 * 1024 * 1024;
const MAX_BLOCKS = 20_000;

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
  const document = findDocument(backend.db, documentId);
  if (!document) throw failure("NOT_FOUND");
  // ProseMirror takes a while to load, and most backends only pass on what editors write
  const { applyBlocks } = await import("./applyBlocks.ts");

  const write: DocumentWrite = { who, origin, changes: [] };
  await backend.collaboration.documents("docs").change(
    nameOf(document),
    (shared) => {
      const wanted = typeof content === "function" ? content(readBody(shared)) : content;
      const next = normalizeForEditor(wanted);
      requireBudget(next);
      write.changes = applyBlocks(shared, next);
    },
    write,
  );
  settle(backend, documentId, write);
  return { changed: write.changes.map(({ id }) => id) };
}

/** More than this no window could open. */
function requireBudget(document: DocumentNode) {
  const isTooLarge =
    (document.content?.length ?? 0) > MAX_BLOCKS || Buffer.byteLength(JSON.stringify(document)) > MAX_BYTES;
  if (isTooLarge) throw documentFailure("CONTENT_TOO_LARGE");
}

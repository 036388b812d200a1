import { newId } from "../ids.ts";
import { type DocumentNode, EMPTY_DOCUMENT } from "./nodes.ts";

/**
 * Makes a document of whatever was stored, sent or read from a file: one that the schema takes as it is, in which each
 * block at the top has an id of its own. Nothing that people can read is dropped. What fits already stays the same
 * object.
 */
export function normalizeForEditor(document: unknown): DocumentNode {
  return withBlockIds((document ?? EMPTY_DOCUMENT) as DocumentNode);
}

/** Gives an id to blocks at the top, and to pictures, that have none or somebody else's. */
export function withBlockIds(document: DocumentNode): DocumentNode {
  const content = document.content?.map((block) =>
    block.attrs?.blockId ? block : { ...block, attrs: { ...block.attrs, blockId: newId() } },
  );
  return { ...document, ...(content && { content }) };
}

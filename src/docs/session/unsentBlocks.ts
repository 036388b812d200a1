import { yXmlFragmentToProsemirrorJSON } from "@tiptap/y-tiptap";
import {
  type AbstractType,
  ContentType,
  type Doc,
  type Item,
  decodeStateVector,
  encodeStateVector,
} from "yjs";
import { type DocumentNode, SHARED_BODY } from "#protocol/docs/nodes.ts";

/** How much of everybody's edits a document holds, by client. */
export type Known = ReadonlyMap<number, number>;

export const knownIn = (document: Doc): Known => decodeStateVector(encodeStateVector(document));

/**
 * The blocks in which something was written that the server doesn't know yet. If somebody else has deleted one of them
 * meanwhile, merging drops what was written there without a word.
 */
export function unsentBlocks(document: Doc, known: Known): DocumentNode[] {
  const body = document.getXmlFragment(SHARED_BODY);
  const isUnsent = body.toArray().map((block) => isNewer(block as AbstractType<unknown>, known));
  if (!isUnsent.includes(true)) return [];
  const { content = [] } = yXmlFragmentToProsemirrorJSON(body) as DocumentNode;
  return content.filter((_block, place) => isUnsent[place]);
}

function isNewer(part: AbstractType<unknown>, known: Known): boolean {
  for (let item: Item | null = part._start; item; item = item.right) {
    if (item.deleted) continue;
    const { client, clock } = item.id;
    if (clock + item.length > (known.get(client) ?? 0)) return true;
    if (item.content instanceof ContentType && isNewer(item.content.type, known)) return true;
  }
  return false;
}

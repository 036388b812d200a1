import { type Transaction, XmlElement, XmlFragment } from "yjs";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import type { Backend } from "../../core/backend.ts";
import type { Database } from "../../core/database.ts";
import { ApiFailure } from "../../core/failure.ts";
import { FILE_CONTEXT } from "../schema.ts";
import { measurePicture } from "./pictures.ts";

/** Which attribute of which block names something else. */
const NAMED = { image: "fileId", htmlBlock: "fileId", kivdataBlock: "tableId" } as const;
const isNaming = (name: string): name is keyof typeof NAMED => name in NAMED;

/**
 * Somebody has put in pictures, pages or tables: the document takes the files that are theirs, and remembers whose
 * right to the tables counts for its readers.
 */
export function takeIn(backend: Backend, documentId: string, userId: string, transaction: Transaction) {
  for (const element of namingIn(transaction)) {
    const name = element.nodeName as keyof typeof NAMED;
    const id: unknown = element.getAttribute(NAMED[name]);
    if (typeof id !== "string" || !id) continue;
    if (name === "kivdataBlock")
      backend.db.run`INSERT OR IGNORE INTO document_tables (document_id, table_id, added_by)
        VALUES (${documentId}, ${id}, ${userId})`;
    else takeFile(backend, documentId, userId, id);
  }
}

/** Somebody else's file stays theirs: it is as if it weren't there. */
export function takeFile(backend: Backend, documentId: string, userId: string, fileId: string) {
  try {
    const { content_type } = backend.storage.claim(fileId, userId, FILE_CONTEXT, documentId);
    if (content_type.startsWith("image/"))
      backend.db.afterCommit(() => void measurePicture(backend, documentId, fileId));
  } catch (error) {
    if (!(error instanceof ApiFailure)) throw error;
  }
}

/** Those that no block shows any more. */
export function forgetTables(db: Database, documentId: string, document: DocumentNode) {
  const known = db.all<{ table_id: string }>`SELECT table_id FROM document_tables
    WHERE document_id = ${documentId}`;
  if (known.length === 0) return;
  const shown = new Set(tablesIn(document));
  for (const { table_id } of known)
    if (!shown.has(table_id))
      db.run`DELETE FROM document_tables WHERE document_id = ${documentId} AND table_id = ${table_id}`;
}

function* tablesIn({ type, attrs, content = [] }: DocumentNode): Generator<unknown> {
  if (type === "kivdataBlock") yield attrs?.[NAMED.kivdataBlock];
  for (const child of content) yield* tablesIn(child);
}

/** Blocks that the edit has added, or in which it has named something else. */
function* namingIn({ changed, beforeState }: Transaction): Generator<XmlElement> {
  for (const [part, keys] of changed) {
    if (!(part instanceof XmlFragment)) continue;
    if (part instanceof XmlElement && isNaming(part.nodeName) && keys.has(NAMED[part.nodeName])) yield part;
    // null stands for what is in it
    if (!keys.has(null)) continue;
    for (const child of part.toArray()) {
      const { client, clock } = child._item!.id;
      if (clock >= (beforeState.get(client) ?? 0)) yield* namingBelow(child);
    }
  }
}

function* namingBelow(part: unknown): Generator<XmlElement> {
  if (!(part instanceof XmlElement)) return;
  if (isNaming(part.nodeName)) yield part;
  for (const child of part.toArray()) yield* namingBelow(child);
}

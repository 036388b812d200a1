import { type Transaction, XmlElement, XmlFragment } from "yjs";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import type { Backend } from "../../core/backend.ts";
import type { Database } from "../../core/database.ts";
import { ApiFailure } from "../../core/failure.ts";
import { FILE_CONTEXT, findDocument } from "../schema.ts";
import { bodyOf, nameOf } from "./body.ts";
import { measurePicture } from "./pictures.ts";

/** Which attribute of which block names something else. */
const NAMED = { image: "fileId", htmlBlock: "fileId", kivdataBlock: "tableId" } as const;
const isNaming = (name: string): name is keyof typeof NAMED => name in NAMED;

/**
 * Somebody has put in pictures, pages or tables: the document takes the files that are theirs, and remembers whose
 * right to the tables counts for its readers.
 */
export function takeIn(backend: Backend, documentId: string, userId: string, transaction: Transaction) {
  const ofOthers = new Set<string>();
  for (const element of namingIn(transaction)) {
    const name = element.nodeName as keyof typeof NAMED;
    const id: unknown = element.getAttribute(NAMED[name]);
    if (typeof id !== "string" || !id) continue;
    if (name === "kivdataBlock")
      backend.db.run`INSERT OR IGNORE INTO document_tables (document_id, table_id, added_by)
        VALUES (${documentId}, ${id}, ${userId})`;
    else if (!takeFile(backend, documentId, userId, id)) ofOthers.add(id);
  }
  for (const id of ofOthers) backend.db.afterCommit(() => void copyFile(backend, documentId, userId, id));
}

/** Takes a file into a document; false for one that is somebody else's, or another document's. */
export function takeFile(backend: Backend, documentId: string, userId: string, fileId: string): boolean {
  try {
    const { content_type } = backend.storage.claim(fileId, userId, FILE_CONTEXT, documentId);
    if (content_type.startsWith("image/"))
      backend.db.afterCommit(() => void measurePicture(backend, documentId, fileId));
    return true;
  } catch (error) {
    if (!(error instanceof ApiFailure)) throw error;
    return false;
  }
}

/** Words were copied from another document with their pictures. What this person can't read is as if it weren't there. */
async function copyFile(backend: Backend, documentId: string, userId: string, fileId: string) {
  const document = findDocument(backend.db, documentId);
  if (!document) return;
  try {
    const { file_id: own, content_type } = await backend.storage.copy(
      fileId,
      userId,
      FILE_CONTEXT,
      documentId,
      document.organization_id,
    );
    if (content_type.startsWith("image/")) await measurePicture(backend, documentId, own);
    await backend.collaboration.documents("docs").change(nameOf(document), (shared) => {
      for (const block of bodyOf(shared).toArray())
        for (const element of namingBelow(block))
          if (element.getAttribute("fileId") === fileId) element.setAttribute("fileId", own);
    });
  } catch (error) {
    if (!(error instanceof ApiFailure)) console.error(`[backend] file ${fileId} can't be copied:`, error);
  }
}

/** Forgets tables that no block shows any more. */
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

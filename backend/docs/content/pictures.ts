import type { Backend } from "../../core/backend.ts";
import { FILE_CONTEXT } from "../schema.ts";
import { pictureSize } from "./pictureSize.ts";

/** Remembers how large a picture is, so that windows keep its place free. */
export async function measurePicture({ db, storage }: Backend, documentId: string, fileId: string) {
  if (db.get`SELECT 1 FROM document_pictures WHERE document_id = ${documentId} AND file_id = ${fileId}`)
    return;
  try {
    const content = await storage.contentOf(fileId, FILE_CONTEXT, documentId);
    const size = content && pictureSize(content);
    // it may have been deleted meanwhile
    db.run`INSERT OR IGNORE INTO document_pictures (document_id, file_id, width, height)
      SELECT id, ${fileId}, ${size?.width ?? null}, ${size?.height ?? null} FROM documents WHERE id = ${documentId}`;
  } catch (error) {
    console.warn(`[backend] the size of picture ${fileId} can't be read:`, error);
  }
}

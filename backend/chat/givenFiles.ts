import type { StoredMessage } from "#protocol/agent/messages.ts";
import type { Backend } from "../core/backend.ts";
import { ApiFailure } from "../core/failure.ts";

/** What the storage calls the owner of such a file: each has its own, as several conversations may name it. */
const FILE_CONTEXT = "chat";
/** The context that composers name with their uploads. */
const UPLOAD_CONTEXT = "message";

export const GIVEN_FILES = `CREATE TABLE chat_files (
    session_id TEXT NOT NULL REFERENCES chat_sessions (id) ON DELETE CASCADE,
    file_id TEXT NOT NULL,
    PRIMARY KEY (session_id, file_id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX chat_files_by_file ON chat_files (file_id);
  INSERT OR IGNORE INTO chat_files SELECT session_id, attachment.value ->> 'file_id'
    FROM chat_messages, json_each(message, '$.attachments_json') AS attachment
    WHERE message LIKE '%"attachments_json"%' AND attachment.value ->> 'file_id' IS NOT NULL;
  UPDATE files SET context_type = '${FILE_CONTEXT}', context_id = id, claimed_at = created_at
    WHERE context_type = '${UPLOAD_CONTEXT}' AND claimed_at IS NULL AND confirmed_at IS NOT NULL AND EXISTS (
      SELECT 1 FROM chat_files JOIN chat_sessions ON chat_sessions.id = session_id
      WHERE file_id = files.id AND chat_sessions.user_id = files.user_id);`;

/**
 * Files that people give to their agents have an address that anybody can open. It ends with the last conversation that
 * names them.
 */
export function keepGivenFiles(
  { db, storage }: Pick<Backend, "db" | "storage">,
  userId: string,
  sessionId: string,
  { attachments_json = [] }: StoredMessage,
) {
  for (const { file_id: fileId } of attachments_json) {
    if (!fileId) continue;
    const isGiven = db.get`SELECT 1 FROM files
      WHERE id = ${fileId} AND context_type IN (${UPLOAD_CONTEXT}, ${FILE_CONTEXT})`;
    if (!isGiven) continue;
    try {
      storage.claim(fileId, userId, FILE_CONTEXT, fileId);
      db.run`INSERT OR IGNORE INTO chat_files (session_id, file_id) VALUES (${sessionId}, ${fileId})`;
    } catch (error) {
      // a colleague's who writes there, too, stays theirs
      if (!(error instanceof ApiFailure)) throw error;
    }
  }
}

/** A fork names the same files. */
export const shareGivenFiles = ({ db }: Pick<Backend, "db">, from: string, to: string) =>
  db.run`INSERT OR IGNORE INTO chat_files SELECT ${to}, file_id FROM chat_files WHERE session_id = ${from}`;

/** Conversations have been deleted: what only these had goes with them. */
export function dropGivenFiles({ db, storage }: Pick<Backend, "db" | "storage">) {
  const left = db.all<{ id: string }>`SELECT id FROM files WHERE context_type = ${FILE_CONTEXT}
    AND claimed_at IS NOT NULL AND NOT EXISTS (SELECT 1 FROM chat_files WHERE file_id = files.id)`;
  for (const { id } of left) storage.drop(FILE_CONTEXT, id);
}
